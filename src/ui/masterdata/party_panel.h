#pragma once

#include "ui/widgets/dialogs/party_fields.h"

#include <functional>

class QBoxLayout;
class QComboBox;

namespace orvedo::ui {

// How many groups of fields stand side by side on a page of that width.
int layout_columns(int width);

struct PanelAction {
    const char* name;
    const char* symbol;
    const char* description;
    Tone tone;
    std::function<void()> run;
    const char* label = ""; // beside the symbol, for the one that matters most: saving, which Ctrl+S does too
};

// One half of the tab: the lists of stored records with their buttons, and below them the form, in groups of
// fields that can be folded away as a whole.
class PartyPanel final : public QFrame {
    Q_OBJECT

public:
    PartyPanel(const char* name, const QString& title, const std::string& country_code,
        std::function<void()> on_typed, QWidget* parent = nullptr);

    // Stored records to choose from, and what can be done with them. `beside` stands right of the buttons.
    QComboBox* add_list(const char* name, const QString& caption, const std::vector<PanelAction>& actions,
        QWidget* beside = nullptr);
    FormColumn* add_section(const QString& title, const std::vector<PartyFieldRow>& rows);
    // More fields below the others, under a heading of their own.
    void add_group(FormColumn* column, const QString& heading, const std::vector<PartyFieldRow>& rows);
    // For fields that no row of a table describes.
    FormBinding& binding() { return fields_.binding(); }

    void show_record();
    void set_open(bool open);
    void enter(); // unfolds it, with the cursor in its first field
    bool is_open() const { return is_open_; }
    void arrange(int columns);

signals:
    void opened();

protected:
    bool event(QEvent* event) override;

private:
    void arrange_lists();

    PartyFields fields_;
    bool is_open_ = false;
    QPushButton* arrow_;
    QBoxLayout* lists_;
    std::vector<QWidget*> list_boxes_;
    QWidget* form_;
    QGridLayout* grid_;
    std::vector<QWidget*> sections_;
};

}
