/*
 * Shows one modal dialog for editing either a customer or a vendor. customer_form and vendor_form
 * describe the captions and fields of each kind and bind them to the strings of a record, and
 * ContactDialog lays them out in two columns without knowing the kind. The edit functions own that
 * record as their parameter: they fill gaps before the dialog opens, and after it was accepted
 * they copy twin fields, trim the texts and return the record. On cancel the record is dropped, so
 * the caller's own data is never touched.
 */
#include "ui/contacts/contact_dialog.h"

#include "foundation/text.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_fields.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <span>

namespace orvedo::ui {

namespace {

using Kind = FieldKind;
using parties::Customer;
using parties::Vendor;

constexpr int WIDTH = 932;
constexpr int BUTTON_WIDTH = 120;

// One card of the dialog: a heading and the rows below it.
struct FieldGroup {
    const char* title;
    std::vector<PartyFieldRow> rows;
};

// Describes the dialog for one kind of contact. The strings are references into the record being
// edited, so a form must not outlive that record, and copying a form does not copy the texts.
struct ContactForm {
    const char* title;
    const char* warning_title;
    const char* missing_texts; // when the number or the name is missing
    int caption_width; // of the longest one, so that all fields share a left edge
    std::string& number;
    std::string& name;
    std::string& country_code;
    std::vector<FieldGroup> left;
    std::vector<FieldGroup> right;
};

// Works for both kinds of contact, as it reaches the record only through the form's references and
// rows. It changes the record directly; whether the changes count is decided by the result of
// exec().
class ContactDialog final : public QDialog {
public:
    // The members are initialised in the order of their declaration, so is_typed_ gets its start
    // value after fields_ has been built. The callback handed to fields_ sets it to true, which
    // makes reject() ask before closing. A caller passes true when the record already holds input
    // that could not be saved.
    ContactDialog(const ContactForm& form, bool is_typed, QWidget* parent)
        : QDialog(parent), form_(form), fields_(form.country_code, [this] { is_typed_ = true; }),
          is_typed_(is_typed)
    {
        setObjectName("contact_dialog");
        setWindowTitle(form.title);
        // No parent is needed here: the scrolling area takes ownership of the widget, and the page
        // layout makes the area a child of the dialog.
        auto* columns = new QWidget;
        auto* row = new QHBoxLayout(columns);
        row->setContentsMargins(0, 0, 0, 0);
        row->setSpacing(GAP_CARD);
        row->addLayout(make_column(form.left), 1);
        row->addLayout(make_column(form.right), 1);

        auto* page = new QVBoxLayout(this);
        page->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
        page->setSpacing(GAP_CARD);
        page->addWidget(make_scrolling(columns), 1);
        page->addLayout(make_foot());
        // Has to follow both make_column calls, which register the rows with fields_; before them
        // there would be no fields to show the record in.
        fields_.show_record();
        findChild<QLineEdit*>("number")->setFocus(); // else the scrolling area has it
        setFixedWidth(WIDTH);
    }

private:
    // Builds one card for each group, from top to bottom, and registers its rows with fields_ on
    // the way. Both columns use the same caption width.
    QVBoxLayout* make_column(const std::vector<FieldGroup>& groups)
    {
        auto* column = new QVBoxLayout;
        column->setSpacing(GAP_CARD);
        for (const auto& group : groups) {
            auto* section = new Section(group.title);
            section->setProperty("role", "card");
            auto* rows = new FormColumn;
            fields_.add(rows, group.rows, form_.caption_width);
            section->body()->addWidget(rows);
            column->addWidget(section);
        }
        // Takes up the spare height, so that the cards of the shorter column stay at the top
        // instead of being stretched.
        column->addStretch();
        return column;
    }

    // On low screens the fields scroll while the buttons stay.
    QScrollArea* make_scrolling(QWidget* columns)
    {
        auto* area = new QScrollArea;
        // Lets the columns follow the width of the area. Without it they would keep their own
        // size.
        area->setWidgetResizable(true);
        area->setFrameShape(QFrame::NoFrame);
        // What is too wide would be cut off rather than scrolled to, so the columns must fit into
        // the fixed width of the dialog.
        area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        area->setFocusPolicy(Qt::NoFocus); // the fields have it
        area->setWidget(columns);
        constexpr int REST = 120; // foot, margins and window frame
        const int room = screen()->availableGeometry().height() - REST;
        const int needed = columns->sizeHint().height();
        // The area asks for its full height as long as the screen has it. With 800 pixels
        // available, room is 680: columns of 600 are shown whole, while columns of 900 get at
        // least 680 and scroll.
        area->setMinimumHeight(std::min(needed, room));
        // Only when scrolling is needed do the columns get a right margin as wide as the bar,
        // which keeps the fields clear of it.
        if (needed > room)
            columns->setContentsMargins(0, 0, area->verticalScrollBar()->sizeHint().width(), 0);
        return area;
    }

    QHBoxLayout* make_foot()
    {
        auto* save = make_button("save", "Speichern", Tone::normal, Emphasis::filled, Place::dialog);
        auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        // Enter in a field triggers this button.
        save->setDefault(true);
        save->setFocusPolicy(Qt::TabFocus); // a click finds the user still in his field
        connect(save, &QPushButton::clicked, this, guarded("contact.save", [this] { save_input(); }));
        // reject is virtual, so the click reaches the override below and its question, not the
        // plain closing of QDialog.
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* foot = new QHBoxLayout;
        foot->setSpacing(GAP);
        auto* hint = make_label("* Nummer/Name sind Save-Pflicht; weitere * markieren "
                                "E-Rechnungs-Vollständigkeit (ohne Save-Block).",
            TextRole::caption);
        hint->setWordWrap(true);
        foot->addWidget(hint, 1);
        for (auto* button : {save, cancel}) {
            button->setMinimumWidth(BUTTON_WIDTH);
            foot->addWidget(button);
        }
        return foot;
    }

    // Closes the dialog only when the input can be used; each early return leaves it open with
    // everything that was typed.
    void save_input()
    {
        if (!confirm_codes(*this))
            return;
        // Only number and name are required, and blanks do not count as either. The check leaves
        // the texts themselves as they were typed; trim_fields cleans them after the dialog has
        // closed.
        if (trimmed(form_.number).empty() || trimmed(form_.name).empty()) {
            notify_warning(form_.warning_title, form_.missing_texts, this);
            return;
        }
        // An emptied country falls back to the same default that the edit functions use for a
        // record without one, so an accepted record has a country code.
        form_.country_code = text_or(trimmed(form_.country_code), "DE");
        accept();
    }

    // Also Escape and the window's own cross: what was typed goes only when the user says so.
    void reject() override
    {
        // Without typed input the dialog closes at once. Otherwise it closes only when the user
        // confirms; if he declines, nothing is called and the dialog stays open.
        if (!is_typed_
            || notify_confirm("Eingaben verwerfen?", "Die Eingaben sind noch nicht gespeichert.", this,
                {.ok_text = "Verwerfen", .cancel_text = "Weiter bearbeiten", .loses_data = true}))
            QDialog::reject();
    }

    // A copy of the description whose references still lead to the caller's record, which is how
    // save_input sees what was typed.
    ContactForm form_;
    PartyFields fields_;
    bool is_typed_;
};

// Trims each text listed in the table in place. A text that is missing from the table keeps its
// blanks.
template <class Record>
void trim_fields(Record& record, std::span<const parties::TextField<Record>> fields)
{
    for (const auto& field : fields)
        record.*field.member = trimmed(record.*field.member);
}

// Serves both kinds of contact, because these members have the same names in Customer and Vendor.
FieldGroup identification(auto& record)
{
    return {"Identifikation (E-Rechnung)",
        {
            {"global_id", "Leitweg-ID / Globale ID *", record.global_id, "global_id"},
            {"global_id_scheme", "Globale ID Schema *", record.global_id_scheme, "global_id_scheme",
                Kind::id_scheme},
            {"endpoint_id", "Endpoint-ID *", record.endpoint_id, "endpoint_id"},
            {"endpoint_scheme", "Endpoint-Schema *", record.endpoint_scheme, "endpoint_scheme",
                Kind::endpoint_scheme},
        }};
}

// Number and postcode are passed in because the two records name them differently: customers use
// customer_number and zip, vendors vendor_number and postcode. The row "number" must remain, since
// the dialog looks that field up by name to give it the focus and does not check for null.
FieldGroup address(auto& record, const char* number_caption, std::string& number, std::string& postcode)
{
    return {"Basis",
        {
            {"number", number_caption, number},
            {"name", "Name*", record.name},
            {"street", "Straße", record.street},
            {"house_no", "Hausnr.", record.house_no, "", Kind::number},
            {"postcode", "PLZ", postcode, "", Kind::number},
            {"city", "Ort", record.city},
            {"country_code", "Land *", record.country_code, "", Kind::country},
        }};
}

// The caller's record must live as long as the form, since every row refers to one of its strings.
// The number, name and country given on their own are the same strings that the rows of address()
// edit, which lets the dialog check them without knowing the record.
ContactForm customer_form(Customer& customer)
{
    return {
        "Kunde bearbeiten",
        "Kundendetails",
        "Bitte Kundennummer und Name angeben.",
        128,
        customer.customer_number,
        customer.name,
        customer.country_code,
        {
            address(customer, "Kundennummer*", customer.customer_number, customer.zip),
            {"Steuer",
                {
                    {"vat_id", "USt-ID", customer.vat_id, "vat_id"},
                    {"tax_no", "Steuernummer", customer.tax_no, "tax_no"},
                }},
            {"Bank",
                {
                    {"bank_account_holder", "Kontoinhaber", customer.bank_account_holder,
                        "bank_account_holder"},
                    {"bank_iban", "IBAN", customer.bank_iban},
                    {"bank_bic", "BIC", customer.bank_bic},
                }},
        },
        {
            identification(customer),
            {"Kontakt",
                {
                    {"email", "E-Mail", customer.email},
                    {"phone", "Telefon", customer.phone},
                    {"fax", "Fax", customer.fax},
                    {"website", "Website", customer.website},
                    {"contact_name", "Kontaktperson", customer.contact_name},
                    {"contact_email", "Kontakt E-Mail", customer.contact_email},
                    {"contact_phone", "Kontakt Telefon", customer.contact_phone},
                }},
            {"Erweitert",
                {
                    {"address_addition", "Adresszusatz", customer.address_addition, "address_addition"},
                    {"department", "Abteilung", customer.department, "department"},
                    {"datev_debtor_number", "DATEV Debitor", customer.datev_debtor_number},
                }},
        },
    };
}

// Built like customer_form, with wider captions for the longer German words. The vendor's postcode
// is edited directly, as it has no second field to keep in step.
ContactForm vendor_form(Vendor& vendor)
{
    return {
        "Lieferant bearbeiten",
        "Lieferantendetails",
        "Bitte Lieferantennummer und Name angeben.",
        138,
        vendor.vendor_number,
        vendor.name,
        vendor.country_code,
        {
            address(vendor, "Lieferantennummer*", vendor.vendor_number, vendor.postcode),
            {"Steuer",
                {
                    {"vat_id", "USt-ID", vendor.vat_id},
                    {"tax_no", "Steuernummer", vendor.tax_no},
                }},
            {"Banking",
                {
                    {"iban", "IBAN", vendor.iban},
                    {"bic", "BIC", vendor.bic},
                    {"bank_name", "Bankname", vendor.bank_name},
                }},
        },
        {
            identification(vendor),
            {"Kontakt",
                {
                    {"contact_name", "Kontaktperson", vendor.contact_name},
                    {"contact_email", "E-Mail", vendor.contact_email},
                    {"contact_phone", "Telefon", vendor.contact_phone},
                }},
            {"Zahlung",
                {
                    {"payment_terms_supplier", "Zahlungsbedingungen", vendor.payment_terms_supplier},
                    {"discount_terms_supplier", "Skontobedingungen", vendor.discount_terms_supplier},
                }},
            {"DATEV",
                {
                    {"datev_creditor_account_no", "DATEV Kreditor-Konto", vendor.datev_creditor_account_no},
                    {"datev_creditor_number", "DATEV Kreditor-Nr.", vendor.datev_creditor_number},
                }},
        },
    };
}

}

// Works on its own copy of the customer, which also outlives the dialog that refers to it.
std::optional<Customer> edit_customer(QWidget* parent, Customer customer, bool is_typed)
{
    // The form shows only zip, so a customer with nothing but postcode would seem to have none.
    // The filled field wins: zip "" and postcode "10115" show 10115.
    customer.zip = text_or(customer.zip, customer.postcode);
    // Falls back in two steps: the code, then the older of the twins is not consulted by name but
    // as `country`, and last "DE".
    customer.country_code = text_or(customer.country_code, text_or(customer.country, "DE"));
    ContactDialog dialog(customer_form(customer), is_typed, parent);
    if (dialog.exec() != QDialog::Accepted)
        return std::nullopt;
    // The twin fields take over what was edited, else they would contradict it. This comes before
    // the trimming, so that the copies pass through it as well.
    customer.postcode = customer.zip;
    customer.country = customer.country_code;
    trim_fields(customer, parties::customer_columns());
    return customer;
}

std::optional<Vendor> edit_vendor(QWidget* parent, Vendor vendor, bool is_typed)
{
    // As for customers, the form shows only country_code, which is filled from country or with
    // "DE" when it is empty.
    vendor.country_code = text_or(vendor.country_code, text_or(vendor.country, "DE"));
    ContactDialog dialog(vendor_form(vendor), is_typed, parent);
    if (dialog.exec() != QDialog::Accepted)
        return std::nullopt;
    // Keeps the hidden twin in step with the field that was edited.
    vendor.country = vendor.country_code;
    trim_fields(vendor, parties::vendor_fields());
    return vendor;
}

}
