/*
 * Turns form entries and the company's block into one record, numbers it and hands it to a drawing
 * function. The number is settled first, since the record contains it; then the record is built
 * and drawn. Name, country, bank details and logo come from the form first and from the company
 * otherwise, while the seller's other fields go the other way round. The counts live in the
 * counters file between calls.
 */
#include "foundation/legacy/invoice.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/legacy/core_files.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo {

namespace {

const Logger LOG("legacy_invoice");

// The part of the customer number that stands in the invoice number.
std::string customer_digits(const std::string& customer_number)
{
    // Works on code points, not bytes, so a letter such as "ä" is not cut in half. "K-10042" gives
    // "042", and a number shorter than three is taken whole.
    const auto letters = to_code_points(customer_number);
    return letters.empty()
        ? "000"
        : from_code_points(letters.substr(letters.size() - std::min<size_t>(3, letters.size())));
}

// A text of blanks counts as empty and yields the fallback, which is not trimmed itself.
std::string entry(const Json& form, const char* key, std::string fallback = {})
{
    const auto text = trimmed_at(form, key);
    return text.empty() ? std::move(fallback) : text;
}

std::string compose_address(const Json& form)
{
    // The trim removes the blank left over when only the postcode or the city is given. "Weg 1",
    // "12345" and "Berlin" give "Weg 1, 12345 Berlin"; the comma needs both parts.
    const auto city = trimmed(entry(form, "f_zip") + " " + entry(form, "f_city"));
    const auto street = entry(form, "f_street");
    return street + (street.empty() || city.empty() ? "" : ", ") + city;
}

// What the company's block holds wins; name and country may be typed anew for one invoice.
Json build_seller(const Json& form, const Json& firma)
{
    Json seller = firma.is_object() ? firma : Json::object();
    seller["name"] = entry(form, "f_name", text_at(firma, "name"));
    seller["country"] = entry(form, "f_country_code", text_at(firma, "country", "DE"));
    // An address that is null or "" is composed anew, whereas the fields set by set_if_missing
    // below stay as they are once their key is there.
    if (is_unset(get(firma, "address")))
        seller["address"] = compose_address(form);
    set_if_missing(seller, "vat_id", entry(form, "f_vat"));
    set_if_missing(seller, "tax_number", entry(form, "f_tax"));
    set_if_missing(seller, "register", entry(form, "f_register"));
    auto& contact = ensure_object(seller, "contact");
    set_if_missing(contact, "phone", entry(form, "f_phone"));
    set_if_missing(contact, "email", entry(form, "f_email"));
    return seller;
}

Json existing_attachments(const Json& form)
{
    Json paths = Json::array();
    size_t missing = 0;
    for (const auto& line : split(text_at(form, "attachments"), "\n")) {
        const auto name = trimmed(line);
        if (name.empty())
            continue;
        // Relative names are looked up from the program's folder, not from the working directory.
        const auto path = normalize_logo_path(name);
        if (std::filesystem::exists(path))
            paths.push_back(from_path(path));
        else
            ++missing;
    }
    if (missing > 0)
        LOG.warning("{} Anhänge nicht gefunden", missing);
    return paths;
}

void keep_error(const std::exception& error)
{
    // A second failure, such as a log file that cannot be written, is caught here so that the
    // caller can still rethrow the first error.
    try {
        const auto path = get_logs_root() / ("pdf_fail_" + file_stamp() + ".log");
        platform::write_file_atomic(path, std::string("PDF-Fehler:\n") + error.what() + "\n");
        LOG.error("Fehler geloggt: {}", from_path(path));
    } catch (const std::exception& second) {
        LOG.error("PDF-Fehler: {} ({})", error.what(), second.what());
    }
}

}

std::string next_legacy_invoice_number(const std::string& customer_number, Date day)
{
    // Held from reading to writing, so two threads cannot count from the same state.
    // write_counters takes the lock again, which a recursive mutex allows.
    const auto lock = lock_file_changes(get_counters_path());
    auto counters = read_counters();
    // "2026-01-15" gives "2026-01-" with its last hyphen; counts of other months do not match it,
    // so each month starts at 1.
    const auto month = to_iso(day).substr(0, 8);
    const auto digits = customer_digits(customer_number);
    int highest = 0;
    // Keys hold the whole customer number, but the highest count among all numbers with the same
    // ending is used: with 2 for "K-10042" and 4 for "A-042", either one gets 5 next.
    for (const auto& [key, count] : counters.items())
        if (key.starts_with(month) && customer_digits(key.substr(month.size())) == digits)
            highest = std::max(highest, as_int(count));
    counters[month + customer_number] = highest + 1;
    // Throws when the counters cannot be replaced, so no number is answered that was not stored.
    write_counters(counters);
    return fmt::format("RE-{}{}-{:03}", month, digits, highest + 1);
}

Json build_legacy_invoice(
    const Json& form, const Json& firma, const std::string& invoice_number, int due_days, Date day)
{
    // Needed twice: as a field of its own and in place of "{due}" in the payment text. Without an
    // entry, 2026-01-20 and 14 days give 2026-02-03.
    const auto due_date = entry(form, "due_date", to_iso(add_days(day, due_days)));
    const auto logo = entry(form, "logo_path", text_at(firma, "logo_path", "static/Logo.jpg"));
    return {
        {"seller", build_seller(form, firma)},
        {"buyer",
            {{"name", text_at(form, "buyer_name")}, {"street", text_at(form, "buyer_street")},
                {"zip", text_at(form, "buyer_zip")}, {"city", text_at(form, "buyer_city")},
                {"country", entry(form, "buyer_country", "DE")}, {"vat_id", text_at(form, "buyer_vat_id")}}},
        {"invoice_number", invoice_number},
        {"invoice_date", entry(form, "invoice_date", to_iso(day))},
        {"service_date", entry(form, "service_date", to_iso(day))},
        {"due_date", due_date},
        {"customer_number", text_at(form, "customer_number")},
        {"reference", text_at(form, "reference")},
        {"items", list_at(form, "items")},
        {"payment",
            {{"bank", entry(form, "f_bank", text_at(firma, "payment.bank"))},
                {"iban", entry(form, "f_iban", text_at(firma, "payment.iban"))},
                {"bic", entry(form, "f_bic", text_at(firma, "payment.bic"))}}},
        {"logo_path", from_path(normalize_logo_path(logo))},
        {"intro_text", text_at(form, "intro_text")},
        {"payment_text", replace_all(text_at(form, "payment_text"), "{due}", due_date)},
        {"pdf_theme", entry(form, "pdf_theme", "Corporate")},
        {"pdf_accent", entry(form, "pdf_accent", "#003CFF")},
        {"attachments", existing_attachments(form)},
    };
}

std::string generate_legacy_invoice(const Json& form, const Json& firma, int due_days,
    const std::filesystem::path& target, const DrawLegacyInvoice& draw)
{
    const auto counted = next_legacy_invoice_number(text_at(form, "customer_number"), today());
    const auto number = entry(form, "invoice_number", counted);
    const auto record = build_legacy_invoice(form, firma, number, due_days, today());
    try {
        draw(record, target);
    } catch (const std::exception& error) {
        keep_error(error);
        // The bare throw passes on the original exception with its type.
        throw;
    }
    return number;
}

}
