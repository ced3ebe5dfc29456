/*
 * Turns the editor's form into the Json records of a document: one for the document itself, one
 * for its allowances and charges. Each export works on a copy, so the form keeps what was typed;
 * the copy is first adjusted, for a small business also in its tax, and the blocks are then filled
 * from it. Unreadable input does not stop the export: a date goes out as typed and an advance
 * percentage counts 0. The check for unreadable fields is a separate pass over the original form,
 * and the messages about unknown names are built here too.
 */
#include "sales/form/form_export.h"

#include "foundation/json_access.h"
#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_load.h"
#include "sales/form/form_rules.h"
#include "sales/form/prepayments.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// What the export needs in one spelling: dates as 2026-01-31, countries in capitals, no full card number.
EditorForm in_one_spelling(const EditorForm& given, bool small_business)
{
    auto form = given;
    const auto tidy_date = [](std::string& text) {
        // A text that is no date stays as it was typed, so that nothing is lost and the check can
        // still name it.
        if (const auto date = typed_date(text))
            text = to_iso(*date);
    };
    for (const auto& field : DATE_FIELDS)
        tidy_date(form.*field.member);
    for (auto& row : form.positions) {
        tidy_date(row.period_start);
        tidy_date(row.period_end);
    }
    for (const auto country : {&EditorForm::del_country, &EditorForm::tax_rep_country})
        form.*country = text_or(to_upper(trimmed(form.*country)), "DE");
    form.payment_card_pan = last_four_digits(form.payment_card_pan);
    form.currency = text_or(trimmed(form.currency), "EUR");
    form.doc_number = trimmed(form.doc_number);
    if (small_business)
        apply_smallbusiness_defaults(form);
    return form;
}

// The size is deduced from the table of fields, so an entry added to a table is exported without a
// change here. Each text is trimmed on its way out.
template <size_t COUNT>
void put_fields(Json& data, const EditorForm& form, const FormField (&fields)[COUNT])
{
    for (const auto& field : fields)
        set_path(data, field.path, trimmed(form.*field.member));
}

Json doc_block(const EditorForm& form, const std::string& doc_type)
{
    // The status is checked against the document's type, and an empty one counts as a draft before
    // that check.
    return {{"document_number", form.doc_number}, {"document_date", trimmed(form.doc_date)},
        {"document_id", form.current_doc_id}, {"type", doc_type}, {"currency", form.currency},
        {"status", validate_status(doc_type, text_or(form.status, DocumentStatus::DRAFT))},
        {"valid_until", trimmed(form.valid_until)}, {"service_date", trimmed(form.service_date)},
        {"thread_id", trimmed(form.doc_thread_id)}, {"created_at", ""}, {"created_by", ""},
        {"updated_at", ""}};
}

void add_invoice(Json& data, const EditorForm& form)
{
    const auto variant = invoice_variant_key(form.invoice_variant);
    const auto mode = storno_mode_key(form.invoice_storno_mode);
    const auto title = get_invoice_variant_label_de(variant);
    const auto type_code = derive_invoice_type_code(variant, mode);
    const auto due_date = trimmed(form.due_date);
    data["invoice"]
        = {{"number", form.doc_number}, {"date", trimmed(form.doc_date)}, {"currency", form.currency},
            {"due_date", due_date}, {"service_period_start", trimmed(form.service_date)},
            {"type_code", type_code}, {"invoice_type_code", type_code}, {"invoice_variant", variant},
            {"storno_mode", mode}, {"display_title", title}, {"sales_order_ref", trimmed(form.so_ref)}};
    // Must come after the assignment above, which replaces the whole invoice block and would drop
    // whatever a field had put there.
    put_fields(data, form, INVOICE_FIELDS);
    if (!form.settled_before.empty())
        set_path(data, SettledBefore::PATH, form.settled_before);
    // Adds to the block that doc_block has made. That one has to be assigned earlier, since its
    // assignment would wipe out these three members.
    auto& doc = data["doc"];
    doc["invoice_variant"] = variant;
    doc["display_title"] = title;
    doc["type_code"] = type_code;
}

// Offers, order confirmations and invoices get a block of their own here; for another type the
// record stays as it is.
void add_type_block(Json& data, const EditorForm& form, const std::string& doc_type)
{
    const Json header = {{"number", form.doc_number}, {"date", trimmed(form.doc_date)}};
    if (doc_type == DocumentType::INVOICE) {
        add_invoice(data, form);
    } else if (doc_type == DocumentType::OFFER) {
        data["offer"] = header;
        data["offer"]["valid_until"] = trimmed(form.valid_until);
    } else if (doc_type == DocumentType::OC) {
        data["oc"] = header;
        data["oc"]["customer_order_reference"] = trimmed(form.po_ref);
        data["oc"]["offer_number"] = trimmed(form.source_offer);
    }
}

// A row that was added and never filled in is no position of the document.
std::vector<PositionRow> rows_with_content(std::vector<PositionRow> rows)
{
    // A row counts as blank when it equals a new one in everything but tax rate and category. A
    // field added to PositionRow takes part by itself, as long as its comparison includes it.
    const auto is_blank = [](const PositionRow& row) {
        PositionRow blank;
        blank.tax_rate = row.tax_rate; // a small business has one in every row
        blank.vat_category = row.vat_category;
        return row == blank;
    };
    // Blank rows go only if at least one row has content: of three rows with one filled in, that
    // one remains. If all are blank, all stay, so a form with its single empty row still exports
    // one.
    if (!std::ranges::all_of(rows, is_blank))
        std::erase_if(rows, is_blank);
    return rows;
}

// Builds three lists from the same normalized entry. An entry without a name is skipped in all of
// them, so the same index means the same file in each.
void add_attachments(Json& data, const EditorForm& form)
{
    auto items = Json::array();
    auto files = Json::array();
    auto references = Json::array();
    for (const auto& entry : form.attachments_list) {
        auto item = normalize_attachment_item(entry);
        if (item.is_null())
            continue;
        files.push_back({{"file_name", item["filename"]}, {"mime_type", item["mime"]}, {"content_b64", ""},
            {"sha256", item["hash"]}, {"file_path", item["rel_path"]}});
        references.push_back({{"attachment_id", text_at(entry, "id")}, {"doc_id", form.doc_number},
            {"purpose_code", text_at(entry, "purpose_code", "ZZZ")},
            {"purpose_text", text_at(entry, "description")}, {"file_path", item["rel_path"]}});
        // The item is moved away last, because both records above still read from it.
        items.push_back(std::move(item));
    }
    data["attachments"] = {
        {"mode", text_or(form.attachments_mode, "NONE")}, {"default_dir", ""}, {"items", std::move(items)}};
    data["attachments_list"] = std::move(files);
    data["attachment_refs"] = std::move(references);
}

// Names each text that stands where a number or a date belongs.
class InputCheck {
public:
    // Collects the problems in the order of the checks and hands them over by moving them out, so
    // one object serves one run. Rows are numbered from 1, blank ones included, so that the
    // numbers match the rows in the form.
    std::vector<FormProblem> run(const EditorForm& form)
    {
        for (const auto& field : DATE_FIELDS)
            expect_date(field.label, field.label, form.*field.member);
        expect(parse_amount(form.terms_payment_advance_percent), "Anzahlung", "Anzahlung (%)",
            form.terms_payment_advance_percent);
        int number = 0;
        for (const auto& row : form.positions)
            check_position(row, fmt::format("Position {}, ", ++number));
        check_adjustments(form.allowances, "Rabatt");
        check_adjustments(form.charges, "Zuschlag");
        number = 0;
        for (const auto& row : form.prepay_rows)
            check_prepayment(row, fmt::format("Abschlag {}, ", ++number));
        return std::move(problems_);
    }

private:
    void add(const char* field, const std::string& place, const std::string& text, const char* lack)
    {
        // All checks end here, and an empty text is dropped. A field left blank is therefore no
        // problem, although it parses to nothing.
        if (const auto typed = trimmed(text); !typed.empty())
            problems_.push_back({field, fmt::format("{}: „{}“ ist {}.", place, typed, lack)});
    }
    void expect(const std::optional<double>& number, const char* field, const std::string& place,
        const std::string& text)
    {
        if (!number)
            add(field, place, text, "keine Zahl");
    }
    void expect_date(const char* field, const std::string& place, const std::string& text)
    {
        if (!typed_date(text))
            add(field, place, text, "kein gültiges Datum");
    }

    void check_position(const PositionRow& row, const std::string& place)
    {
        // No number is passed, so expect always goes on to add, and the kept text alone decides.
        // With "zwei" in the second row the message reads "Position 2, Menge: „zwei“ ist keine
        // Zahl."; an empty text gives none.
        expect({}, "Menge", place + "Menge", row.unreadable_quantity);
        expect({}, "Einzelpreis", place + "Einzelpreis", row.unreadable_price);
        expect_date("Zeitraum", place + "Zeitraum von", row.period_start);
        expect_date("Zeitraum", place + "Zeitraum bis", row.period_end);
    }
    void check_adjustments(const Json& items, const char* name)
    {
        int number = 0;
        for (const auto& item : items) {
            const auto place = fmt::format("{} {}, ", name, ++number);
            // The marks on the entry hold the text that was typed, while its amount or percentage
            // already counts 0 and would no longer show the mistake.
            expect({}, "Betrag", place + "Betrag", text_at(item, UNREADABLE_AMOUNT));
            expect({}, "Prozent", place + "Prozent", text_at(item, UNREADABLE_PERCENT));
        }
    }
    void check_prepayment(const PrepaymentRow& row, const std::string& place)
    {
        expect(parse_amount(row.tax_rate), "Steuer %", place + "Steuer %", row.tax_rate);
        // The three sums are read as money, the rate above as a plain amount. Each sum is judged
        // by itself; whether net and tax add up to gross is not looked at.
        for (const auto& [text, label] : {std::pair(&row.amount_net, "Netto"),
                 std::pair(&row.amount_tax, "MwSt"), std::pair(&row.amount_gross, "Brutto")})
            expect(parse_money(*text), label, place + label, *text);
    }

    std::vector<FormProblem> problems_;
};

// An empty typed name means that there is nothing to report, and the answer is empty. Otherwise
// the message also shows the name that the document keeps, or "noch niemand" where that is blank.
std::string unknown_name(const char* whose, const std::string& typed, const std::string& own)
{
    return typed.empty() ? std::string()
                         : fmt::format("{}: „{}“ ist nicht gespeichert, oder mehrere heißen so. Im Dokument "
                                       "steht: {}. Wählen Sie bitte einen Namen aus der Liste, oder leeren "
                                       "Sie das Feld, wenn es dabei bleiben soll. Neu anlegen können Sie den "
                                       "Namen unter Stammdaten.",
                             whose, typed, text_or(trimmed(own), "noch niemand"));
}

}

std::string last_four_digits(const std::string& card_number)
{
    std::string digits;
    // Compared directly instead of with isdigit, which is undefined for the negative char values
    // that UTF-8 bytes can have. Spaces and dashes drop out here.
    for (const char letter : card_number)
        if (letter >= '0' && letter <= '9')
            digits += letter;
    // "12 34 56 78" gives "5678", and "5678" gives itself, so a number that was already shortened
    // passes unchanged.
    return digits.size() > 4 ? digits.substr(digits.size() - 4) : digits;
}

Json export_document_data(const EditorForm& given, const PartyForms& parties)
{
    const auto form = in_one_spelling(given, parties.company.small_business);
    const auto doc_type = text_or(form.current_doc_type, DocumentType::INVOICE);
    Json data;
    data["doc_type"] = doc_type;
    data["doc"] = doc_block(form, doc_type);
    put_fields(data, form, COMMON_FIELDS);
    if (form.buyer_kind.empty()) // as in documents of earlier versions, which still say the same
        data["reference"].erase("buyer_kind");
    data["payment"]["means_code"] = code_before_dash(form.payment_method);
    // An unreadable percentage goes out as 0; unreadable_fields is what tells it from a typed 0.
    data["terms"]["payment"]["advance_percent"]
        = parse_amount(form.terms_payment_advance_percent).value_or(0.0);
    data["selected_customer"] = trimmed(parties.selected_customer);
    data["seller_profile"] = trimmed(parties.seller_profile);
    auto& prepayments = data["prepayments"] = Json::array();
    for (const auto& row : form.prepay_rows)
        prepayments.push_back(prepayment_entry(row, form));
    // The rows are filtered before they are turned into lines, so a blank row between two others
    // leaves no line behind.
    data["lines"] = document_lines(rows_with_content(form.positions));
    data["paths"] = {{"logo", trimmed(form.logo_path)}, {"outputdir", trimmed(form.save_path)}};
    add_attachments(data, form);
    data["excel_spec"] = {{"has_spec", form.has_excel_spec}, {"path", form.excel_spec_path}};
    // Runs after the doc block is in place, because an invoice adds its variant, title and type
    // code there.
    add_type_block(data, form, doc_type);
    return data;
}

Json export_allowances_charges(const EditorForm& given, const PartyForms& parties)
{
    auto form = given;
    // Before the split by tax rate: positions at 19 and 7 percent are then both at 0, and a
    // percentage is taken from them together instead of once for each former rate.
    if (parties.company.small_business)
        apply_smallbusiness_defaults(form);
    auto [allowances, charges] = document_adjustments(form);
    return {{"allowances", std::move(allowances)}, {"charges", std::move(charges)}};
}

bool take_tax_away(PositionRow& row)
{
    // A row that already has rate 0 and a category is left alone, so a second call on the same row
    // reports no change.
    if (row.tax_rate == 0.0 && !row.vat_category.empty())
        return false;
    row.tax_rate = 0.0;
    if (row.vat_category.empty())
        row.vat_category = "E";
    return true;
}

bool apply_smallbusiness_defaults(EditorForm& form)
{
    bool changed = false;
    // With |= the call is made for each row. A short-circuiting || would stop changing rows after
    // the first one that reports a change.
    for (auto& row : form.positions)
        changed |= take_tax_away(row);
    for (auto* items : {&form.allowances, &form.charges})
        for (auto& item : *items) {
            item["tax_rate"] = 0.0;
            if (is_empty(get(item, "tax_category_code")))
                item["tax_category_code"] = "E";
        }
    // Tells whether a position has changed; the entries above are set without being counted.
    return changed;
}

std::vector<FormProblem> unreadable_fields(const EditorForm& form)
{
    return InputCheck().run(form);
}

// The buyer's name from the party form is passed along as the one that stands in the document.
std::string unknown_customer(const EditorForm& form, const PartyForms& parties)
{
    return unknown_name("Kunde", form.unknown_customer, parties.buyer.name);
}

std::string unknown_company(const EditorForm& form, const PartyForms& parties)
{
    return unknown_name("Verkäufer (E-Rechnung)", form.unknown_company, parties.company.name);
}

}
