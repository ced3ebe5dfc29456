/*
 * Parses the JSON text in refs_json once and answers from it. A value may lie at the top, under
 * "dkb" or, from older imports, under "parser_refs"; the newer place is asked first. Text that
 * cannot be read counts as an empty object, so the methods then answer with empty values.
 */
#include "finance/bank/booking_refs.h"

#include "finance/statements/statement.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::finance {

namespace {

// Older imports kept the columns among the reader's notes only.
struct DkbField {
    // The key under "dkb"; older_name is the key under "parser_refs".
    const char* name;
    const char* older_name;
    const char* caption;
};
// The order here is the order of the answer. Both keys are spelled out because the older one is
// not always the newer with "_raw" added, as the IBAN shows.
constexpr DkbField DKB_FIELDS[] = {
    {"status", "status_raw", "Status:"},
    {"umsatztyp", "umsatztyp_raw", "Umsatztyp:"},
    {"zahlungspflichtige", "zahlungspflichtige_raw", "Zahlungspflichtige*r:"},
    {"zahlungsempfaenger", "zahlungsempfaenger_raw", "Zahlungsempfänger*in:"},
    {"kundenreferenz", "kundenreferenz_raw", "Kundenreferenz:"},
    {"mandatsreferenz", "mandatsreferenz_raw", "Mandatsreferenz:"},
    {"glaeubiger_id", "glaeubiger_id_raw", "Gläubiger-ID:"},
    {"iban_raw", "counterparty_iban_raw", "IBAN (roh):"},
};

}

BookingRefs::BookingRefs(const Json& transaction)
    : refs_(parse_json(text_at(transaction, "refs_json")).value_or(Json::object()))
{
    // A list or a number is valid JSON too and gets past value_or, but has no keys to ask for.
    if (!refs_.is_object())
        refs_ = Json::object();
}

bool BookingRefs::is_dkb() const
{
    return to_lower(trimmed(first_text(refs_, {"csv_profile_id", "parser_refs.csv_profile_id"})))
        == DKB_CSV_PROFILE;
}

// The DKB id outweighs any stored name. Plain "CSV" is the last resort, for a CSV import that
// noted no name.
std::string BookingRefs::profile_label() const
{
    if (is_dkb())
        return "DKB CSV";
    const auto name = trimmed(
        first_text(refs_, {"csv_profile_label", "csv_profile_name", "parser_refs.csv_profile_name"}));
    return name.empty() && text_at(refs_, "source_format") == "CSV" ? "CSV" : name;
}

std::string BookingRefs::bank_reference() const
{
    return trimmed_at(refs_, "bank_reference");
}

std::string BookingRefs::raw_iban() const
{
    return trimmed(first_text(refs_, {"dkb.iban_raw", "parser_refs.counterparty_iban_raw"}));
}

std::vector<BookingRefs::Field> BookingRefs::dkb_fields() const
{
    std::vector<Field> fields;
    // Either sign is enough: the profile's id or anything under "dkb".
    if (!is_dkb() && object_at(refs_, "dkb").empty())
        return fields;
    const auto& stored = object_at(refs_, "dkb");
    const auto& notes = object_at(refs_, "parser_refs");
    for (const auto& field : DKB_FIELDS) {
        // The source is chosen for all fields together. If "dkb" holds just a status, a customer
        // reference among the notes is not shown.
        auto value = stored.empty() ? trimmed_at(notes, field.older_name) : trimmed_at(stored, field.name);
        if (!value.empty())
            fields.push_back({field.caption, std::move(value)});
    }
    return fields;
}

// Takes the single values at the top under their raw keys, such as "source_format:", and passes
// over nested ones like "dkb". What other methods answer, such as bank_reference, appears here as
// well.
std::vector<BookingRefs::Field> BookingRefs::others() const
{
    std::vector<Field> fields;
    for (const auto& [key, value] : refs_.items())
        if (!value.is_structured())
            if (auto text = trimmed(as_text(value)); !text.empty())
                fields.push_back({key + ":", std::move(text)});
    return fields;
}

}
