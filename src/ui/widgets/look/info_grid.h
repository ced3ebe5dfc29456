#pragma once

#include "ui/widgets/look/info_line.h"

#include <QWidget>
#include <span>

class QGridLayout;

namespace orvedo::ui {

// What is known of a selected record: muted captions, values beside them that wrap and can be copied.
class InfoGrid final : public QWidget {
public:
    explicit InfoGrid(QWidget* parent = nullptr);

    // The value with the caption `stressed` stands out.
    void show_lines(std::span<const InfoLine> lines, std::string_view stressed = {});
    void show_lines(std::initializer_list<InfoLine> lines)
    {
        show_lines(std::span(lines.begin(), lines.size()));
    }

private:
    QGridLayout* grid_;
};

}
