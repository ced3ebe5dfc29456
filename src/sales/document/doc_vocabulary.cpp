/*
 * Translates between the keys of document types, invoice variants, cancellation modes, statuses
 * and payment means and the labels shown for them, and between variants and invoice type codes.
 * Everything goes through short searches in label tables. Unknown variants and modes become the
 * first row of their table, whereas unknown types, statuses and payment codes come back as text.
 * Statuses are looked up in DocumentLifecycleManager, with two small tables here for names it
 * lacks.
 */
#include "sales/document/doc_vocabulary.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace orvedo::sales {

namespace {

const Logger LOG("doc_vocabulary");

using Labels = std::span<const Label>;

constexpr Label DOC_TYPES_DE[]
    = {{"INVOICE", "Rechnung"}, {"OFFER", "Angebot"}, {"OC", "Auftragsbestätigung"}};
constexpr Label DOC_TYPES_EN[] = {{"INVOICE", "Invoice"}, {"OFFER", "Offer"}, {"OC", "Order Confirmation"}};

// What customers answer; the table of statuses has no rows for these.
constexpr Label ANSWERS[] = {{DocumentStatus::CONFIRMED, "Bestätigt"},
    {DocumentStatus::ACCEPTED, "Angenommen"}, {DocumentStatus::DECLINED, "Abgelehnt"}};
// Further names under which lists have shown a status.
constexpr Label OLDER_STATUS_LABELS[] = {{"FINAL", "Fertig"}, {"SENT", "Gesendet"}};

Labels doc_type_labels(std::string_view lang)
{
    // Anything but exactly "en" gets the German labels.
    return lang == "en" ? Labels(DOC_TYPES_EN) : Labels(DOC_TYPES_DE);
}

// Compares exactly, so callers trim and change case beforehand where they want to be lenient. The
// pointer leads into the table behind the span and lasts as long as that table.
const Label* find_key(Labels labels, std::string_view key)
{
    const auto entry = std::ranges::find_if(labels, [&](const auto& label) { return key == label.key; });
    return entry == labels.end() ? nullptr : &*entry;
}

const Label* find_text(Labels labels, std::string_view text)
{
    const auto entry = std::ranges::find_if(labels, [&](const auto& label) { return text == label.text; });
    return entry == labels.end() ? nullptr : &*entry;
}

// The first row is the answer to unknown or empty text, so reordering a table changes what such
// input means. The table must not be empty.
const Label& known_key(Labels labels, std::string_view text)
{
    const auto* label = find_key(labels, to_upper(trimmed(text)));
    return label ? *label : labels.front();
}

// Blanks around a label are forgiven, but a different case is not and ends at the first row.
const Label& known_text(Labels labels, std::string_view text)
{
    const auto* label = find_text(labels, trimmed(text));
    return label ? *label : labels.front();
}

}

std::string invoice_variant_key(std::string_view text)
{
    return known_key(INVOICE_VARIANT_LABELS_DE, text).key;
}

std::string storno_mode_key(std::string_view text)
{
    return known_key(STORNO_MODE_LABELS_DE, text).key;
}

std::string get_invoice_variant_label_de(std::string_view variant_key)
{
    return known_key(INVOICE_VARIANT_LABELS_DE, variant_key).text;
}

std::string get_invoice_variant_from_label_de(std::string_view label)
{
    return known_text(INVOICE_VARIANT_LABELS_DE, label).key;
}

std::string get_storno_mode_label_de(std::string_view mode_key)
{
    return known_key(STORNO_MODE_LABELS_DE, mode_key).text;
}

std::string get_storno_mode_from_label_de(std::string_view label)
{
    return known_text(STORNO_MODE_LABELS_DE, label).key;
}

// The mode matters only for a cancellation: CORRECTION gives 384, any other mode 381.
std::string derive_invoice_type_code(std::string_view invoice_variant, std::string_view storno_mode)
{
    const auto variant = invoice_variant_key(invoice_variant);
    if (variant == "CANCELLATION_INVOICE")
        return storno_mode_key(storno_mode) == "CORRECTION" ? "384" : "381";
    if (variant == "DOWN_PAYMENT")
        return "326";
    if (variant == "CORRECTION_INVOICE")
        return "384";
    return variant == "CREDIT_NOTE" ? "381" : "380";
}

// No full inverse of derive_invoice_type_code: a cancellation yields 381 or 384 and comes back as
// CREDIT_NOTE or CORRECTION_INVOICE. Unknown codes count as STANDARD.
std::string get_invoice_variant_from_type_code(std::string_view type_code)
{
    const auto code = trimmed(type_code);
    if (code == "326")
        return "DOWN_PAYMENT";
    if (code == "381")
        return "CREDIT_NOTE";
    return code == "384" ? "CORRECTION_INVOICE" : "STANDARD";
}

std::string get_doc_type_label(std::string_view doc_type, std::string_view lang)
{
    const auto* label = find_key(doc_type_labels(lang), doc_type);
    return label ? label->text : std::string(doc_type);
}

std::string get_doc_type_from_label(std::string_view label, std::string_view lang)
{
    const auto* entry = find_text(doc_type_labels(lang), label);
    return entry ? entry->key : std::string(label);
}

std::string get_status_label(std::string_view status)
{
    const auto key = to_upper(trimmed(status));
    if (const auto* answer = find_key(ANSWERS, key))
        return answer->text;
    const auto name = DocumentLifecycleManager::get_status_display_info(key).display_name;
    const auto blank = name.find(' ');
    // Cuts off a leading symbol: "✓ Fertig" becomes "Fertig", while "Teilweise bezahlt" starts
    // with a letter and stays whole. An empty name has no blank and returns before front() is
    // reached.
    if (blank == std::string::npos || is_letter_or_digit(to_code_points(name).front()))
        return name;
    return trimmed(name.substr(blank));
}

// Accepts a label with or without its symbol. Lifecycle statuses are tried first, so they win over
// the older names. Text that matches no label comes back trimmed, which lets a key pass through;
// validate_status relies on that.
std::string get_status_from_label(std::string_view label)
{
    const auto text = trimmed(label);
    for (const auto& status : get_all_statuses())
        if (text == get_status_label(status)
            || text == DocumentLifecycleManager::get_status_display_info(status).display_name)
            return status;
    for (const Labels labels : {Labels(ANSWERS), Labels(OLDER_STATUS_LABELS)})
        if (const auto* label = find_text(labels, text))
            return label->key;
    return text;
}

std::vector<std::string> get_allowed_status_labels(std::string_view doc_type)
{
    // The list arrives as keys and is turned into labels in place, in the same order.
    auto labels = DocumentLifecycleManager::get_allowed_status_values(doc_type);
    for (auto& label : labels)
        label = get_status_label(label);
    return labels;
}

std::string validate_status(std::string_view doc_type, std::string_view status)
{
    const auto key = get_status_from_label(status);
    const auto allowed = DocumentLifecycleManager::get_allowed_status_values(doc_type);
    if (std::ranges::count(allowed, key) > 0)
        return key;
    LOG.warning("Ungültiger Status '{}' für {}, Fallback auf {}", status, doc_type, allowed.front());
    // The first allowed status is the fallback, so the list for a type must not be empty.
    return allowed.front();
}

std::string d_today()
{
    return to_iso(today());
}

std::string d_future(int days)
{
    return to_iso(add_days(today(), days));
}

// Takes the code back out of what payment_means_display builds: "58 - Text" gives "58". Only the
// first " - " counts, so the label may hold others; without one the whole text is the code.
std::string code_before_dash(std::string_view text)
{
    return trimmed(text.substr(0, text.find(" - ")));
}

std::string payment_means_display(std::string_view code)
{
    const auto* label = find_key(PAYMENT_MEANS_LABELS_DE, code);
    return label ? fmt::format("{} - {}", code, label->text) : std::string(code);
}

}
