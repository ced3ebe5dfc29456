#pragma once

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"

#include <functional>
#include <vector>

class QComboBox;
class QLineEdit;

namespace orvedo::ui {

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
    const char* caption; // a city beside its postcode has none
    std::string& value;
    const char* help = "";
    FieldKind kind = FieldKind::text;
};

// The fields of a customer, vendor or company, in columns of a form and tied to a record.
class PartyFields final : public QObject {
public:
    // German VAT ids get the missing country when that is the record's.
    PartyFields(const std::string& country_code, std::function<void()> on_typed, QObject* parent = nullptr);

    // Groups with the same least width of their captions share the left edge of their fields.
    void add(FormColumn* column, const std::vector<PartyFieldRow>& rows, int caption_width = 104);
    // For fields that no row of a table describes.
    FormBinding& binding() { return binding_; }

    void show_record();

private:
    QWidget* make_field(const PartyFieldRow& row);
    template <class Widget>
    Widget* bound(Widget* widget, const PartyFieldRow& row);
    QComboBox* make_legal_form(const PartyFieldRow& row);
    QLineEdit* make_text(const PartyFieldRow& row);
    QLineEdit* make_vat_field(const PartyFieldRow& row);

    const std::string& country_code_;
    FormBinding binding_;
    std::vector<QLineEdit*> texts_;
};

}
