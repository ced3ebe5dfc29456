#pragma once

#include "einvoice/model/finding.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/marked_field.h"

#include <vector>

class QLineEdit;
class QVBoxLayout;

namespace orvedo::ui {

class DateField;

struct FieldSpec {
    const char* name; // of the widget
    const char* caption; // " *" at its end marks a required field
    const char* term; // "BT-27", whose findings show at the field
    const char* example = "";
    bool stays_editable = false; // in a final invoice
};

// The fields of the e-invoice form. Each is bound to the form's record and has a mark that shows what the
// checks say about its term.
class MarkedFields final {
public:
    explicit MarkedFields(std::function<void()> on_change) : binding_(std::move(on_change)) { }

    QLineEdit* add_text(FormColumn* column, const FieldSpec& spec, std::string& value);
    DateField* add_date(FormColumn* column, const FieldSpec& spec, std::string& value);
    CodeBox* add_codes(FormColumn* column, const FieldSpec& spec, CodeList codes, std::string& value);
    // A field that was built elsewhere; `value` is bound by the caller.
    void add(FormColumn* column, const FieldSpec& spec, QWidget* field);
    // The same with the caption above the field.
    void add_above(QVBoxLayout* rows, const FieldSpec& spec, QWidget* field);

    int caption_width = 192;

    FormBinding& binding() { return binding_; }
    void show_record();
    void show_findings(const einvoice::Findings& findings);

    enum class Editable { none, additions, all };
    void set_editable(Editable editable);
    // The first field with an error takes the focus.
    bool focus_first_fault();

private:
    struct Entry {
        FieldSpec spec;
        FieldMark* mark;
    };

    FieldMark* make_mark(const FieldSpec& spec, QWidget* field);

    FormBinding binding_;
    std::vector<Entry> entries_;
};

}
