/*
 * Builds one JSON record out of the parts a document source exports, with one helper after another
 * editing the same object in place. The document's own data goes in first, because later steps
 * read from it: number and identity are copied upward, the settings step saves its language, and
 * the bank step compares its IBAN. Settings and parties then replace what the document carried,
 * while dates and bank details fill gaps. Last come the allowances and charges, once for the whole
 * document and once flattened out of the lines.
 */
#include "sales/form/ui_data.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/parties/party_forms.h"

namespace orvedo::sales {

namespace {

void add_number(Json& data)
{
    const auto number = trimmed_at(data, "doc.document_number");
    // A number that holds text overwrites both keys; an empty one only fills a key that is
    // missing, so an id already there is kept.
    for (const auto* key : {"doc_id", "document_number"})
        if (!number.empty() || is_missing(data, key))
            data[key] = number;
}

// The form's status and thread are the document's; the rest of the program reads them at the top first.
void lift_identity(Json& data)
{
    for (const auto* key : {"status", "thread_id"})
        if (const auto& value = get(get(data, "doc"), key); !is_unset(value))
            data[key] = Json(value);
}

// The company's account stands in where the document names none; beside another IBAN its BIC would be wrong.
void fill_bank(Json& bank, const Json& company_bank)
{
    const bool same_account = is_company_account(text_at(bank, "iban"), text_at(company_bank, "iban"));
    // With another account only the holder's name is taken over, and only into an empty place.
    for (const auto& [key, value] : company_bank.items())
        if (same_account || key == "account_holder")
            set_path_if_empty(bank, key, value);
}

void add_parties(Json& data, const Json& masterdata)
{
    // A party in the master data replaces the document's whole block; one missing there leaves the
    // document's as it is.
    for (const auto* key : {"seller", "buyer"})
        if (!is_missing(masterdata, key))
            data[key] = get(masterdata, key);
    fill_bank(ensure_object(ensure_object(data, "payment"), "bank"), object_at(masterdata, "payment.bank"));
}

void add_settings(Json& data, const Json& settings)
{
    // Read first, since the next step replaces the whole settings block and the document's
    // language with it.
    const auto language = text_at(data, "settings.pdf_lang");
    data["settings"] = settings;
    if (!language.empty())
        data["settings"]["pdf_lang"] = language; // the document's own
    auto& doc = ensure_object(data, "doc");
    for (const auto& [target, setting] : {std::pair("accent", "pdf_accent"), std::pair("theme", "pdf_theme"),
             std::pair("profile", "xrechnung_profile")})
        if (!is_missing(settings, setting))
            doc[target] = get(settings, setting);
}

void add_dates(Json& data)
{
    const auto doc_type = text_at(data, "doc_type");
    auto& doc = ensure_object(data, "doc");
    if (is_unset(get(doc, "document_date")))
        doc["document_date"] = to_iso(today());
    const Json date = doc["document_date"];
    auto& dates = ensure_object(data, "dates");
    set_path_if_empty(dates, "issue", date);
    set_path_if_empty(dates, "service", first_text(data, {"invoice.service_date", "doc.service_date"}));
    if (doc_type == DocumentType::OFFER) {
        set_path_if_empty(dates, "valid_until", first_text(data, {"offer.valid_until", "doc.valid_until"}));
    } else if (doc_type == DocumentType::INVOICE) {
        set_path_if_empty(dates, "due", first_text(data, {"invoice.due_date", "payment.due_date"}));
        auto& invoice = ensure_object(data, "invoice");
        // Both take the document date, even where dates.issue already held another day.
        for (const auto* key : {"date", "issue_date"})
            if (is_unset(get(invoice, key)))
                invoice[key] = date;
    }
}

void flatten_line_items(Json& data, const char* key, const char* type)
{
    auto& flat = ensure_list(data, key);
    int position = 0;
    for (const auto& line : list_at(data, "lines")) {
        ++position;
        for (const auto& item : list_at(line, key)) {
            // Prefers the newer member name and falls back to the older one.
            const auto either = [&](const char* name, const char* older) -> const Json& {
                return is_missing(item, name) ? get(item, older) : get(item, name);
            };
            // The line's own number wins, under either name; a third line without one gets 3, as
            // position also counts lines that have no such items.
            const auto line_no = as_int(get(line, "line_no"), as_int(get(line, "line_number"), position));
            flat.push_back({{"line_index", line_no}, {"amount", number_or(get(item, "amount"))},
                {"percent", number_or(either("percent", "percentage"))},
                {"reason", as_text(either("reason", "reason_text"))},
                {"tax_category_code", as_text(either("tax_category_code", "tax_category"))},
                {"tax_rate", number_or(either("tax_rate", "vatrate"))}, {"type", type}});
        }
    }
}

}

Json collect_ui_data(
    const DocumentSource& source, const std::string& doc_type, const std::string& document_id)
{
    Json data = {{"doc_type", doc_type}, {"document_id", document_id}};
    // Exported members win over the two set above, so add_dates goes by the exported doc_type if
    // there is one.
    data.update(source.export_document_data());
    add_number(data);
    lift_identity(data);
    add_settings(data, source.export_settings_to_dict());
    add_parties(data, source.export_masterdata());
    add_dates(data);
    const auto document_items = source.export_allowances_charges();
    for (const auto* key : {"allowances", "charges"})
        data[key] = list_at(document_items, key);
    flatten_line_items(data, "line_allowances", "ALLOWANCE");
    flatten_line_items(data, "line_charges", "CHARGE");
    return data;
}

}
