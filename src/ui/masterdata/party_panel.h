#pragma once

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"

#include <functional>

class QBoxLayout;
class QComboBox;
class QLineEdit;

namespace orvedo::ui {

class EndpointSchemeBox;

// How many groups of fields stand side by side on a page of that width.
int layout_columns(int width);

struct PanelAction {
    const char* name;
    const char* symbol;
    const char* description;
    Tone tone;
    std::function<void()> run;
};

enum class FieldKind {
    text,
    number,
    country,
    id_scheme,
    endpoint_scheme,
    legal_form,
    vat_id,
    postcode,
    city
};

struct PartyFieldRow {
    const char* name;
    const char* caption; // the city stands beside its postcode and has none
    std::string& value;
    const char* help = "";
    FieldKind kind = FieldKind::text;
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
    FormBinding& binding() { return binding_; }

    void show_record();
    void set_open(bool open);
    bool is_open() const { return is_open_; }
    void arrange(int columns);

signals:
    void opened();

protected:
    bool event(QEvent* event) override;

private:
    void arrange_lists();
    void add_fields(FormColumn* column, const std::vector<PartyFieldRow>& rows);
    QWidget* make_field(const PartyFieldRow& row);
    QComboBox* make_choices(const PartyFieldRow& row, std::vector<QString> entries);
    QLineEdit* make_vat_field(const PartyFieldRow& row);

    struct SchemeField {
        EndpointSchemeBox* box;
        const std::string& code;
    };

    const std::string& country_code_;
    FormBinding binding_;
    std::vector<SchemeField> schemes_;
    bool is_open_ = false;
    QPushButton* arrow_;
    QBoxLayout* lists_;
    std::vector<QWidget*> list_boxes_;
    QWidget* form_;
    QGridLayout* grid_;
    std::vector<QWidget*> sections_;
};

}
