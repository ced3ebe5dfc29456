#pragma once

#include "ui/widgets/look/controls.h"

#include <string>
#include <vector>

namespace orvedo::ui {

// The "?" in the head of a section: what its fields mean.
QPushButton* make_section_help(const QString& title, const std::vector<std::string>& field_names);

// A section that folds by the triangle left of its title.
class FoldingCard : public Card {
public:
    explicit FoldingCard(const QString& title, bool open = false);
    void set_open(bool open);
    bool is_open() const { return is_open_; }

private:
    QPushButton* arrow_;
    bool is_open_ = true;
};

}
