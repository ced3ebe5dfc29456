/*
 * Turns a stored document into the form the program works with, and names the values that resist
 * it. `parse_document` reads the text and hands the object to `normalized`, which first settles
 * older keys and then turns number texts into doubles inside a fixed set of blocks.
 * `unreadable_numbers` walks the same blocks with the same key table, so a text that the
 * conversion had to leave can be reported with its place and a German label.
 */
#include "sales/document/normalized.h"

#include "foundation/json_access.h"
#include "sales/document/document_facts.h"
#include "sales/document/snapshot_model.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

struct Block {
    const char* key;
    const char* name; // of one item, or of the block
};

// Where numbers stand, at whatever depth.
constexpr Block BLOCKS[] = {{"lines", "Position"}, {"allowances", "Nachlass"}, {"charges", "Zuschlag"},
    {"prepayments", "Abschlag"}, {"amounts", "Summen"}, {"totals", "Summen"},
    {"tax_breakdowns", "Steuersatz"}};

struct NumberKey {
    const char* key;
    const char* label;
};

// The match is exact, and a key that is not listed is neither converted nor reported. Several keys
// share a label because one value may stand under several names; the label serves only the
// messages.
constexpr NumberKey NUMBER_KEYS[] = {{"quantity", "Menge"}, {"invoiced_quantity", "Menge"},
    {"unit_price", "Einzelpreis"}, {"price", "Einzelpreis"},
    {"line_extension_amount_per_unit", "Einzelpreis"}, {"tax_rate", "MwSt-Satz"}, {"vat_rate", "MwSt-Satz"},
    {"vatrate", "MwSt-Satz"}, {"tax_percent", "MwSt-Satz"}, {"rate", "MwSt-Satz"}, {"percent", "Prozentsatz"},
    {"percentage", "Prozentsatz"}, {"discount_percent", "Rabatt"}, {"discount_amount", "Rabatt"},
    {"amount", "Betrag"}, {"base_amount", "Grundbetrag"}, {"amount_net", "Nettobetrag"},
    {"net_amount", "Nettobetrag"}, {"line_total", "Nettobetrag"}, {"line_extension_amount", "Nettobetrag"},
    {"taxable_amount", "Nettobetrag"}, {"net", "Nettobetrag"}, {"subtotal_net", "Nettobetrag"},
    {"line_net", "Nettobetrag"}, {"tax_exclusive", "Nettobetrag"}, {"amount_tax", "Steuerbetrag"},
    {"tax_amount", "Steuerbetrag"}, {"vat_amount", "Steuerbetrag"}, {"tax", "Steuerbetrag"},
    {"tax_total", "Steuerbetrag"}, {"amount_gross", "Bruttobetrag"}, {"gross_amount", "Bruttobetrag"},
    {"gross", "Bruttobetrag"}, {"gross_total", "Gesamtbetrag"}, {"total_gross", "Gesamtbetrag"},
    {"tax_inclusive", "Bruttobetrag"}, {"payable", "Zahlbetrag"}, {"amount_due", "Zahlbetrag"},
    {"allowance_total", "Nachlässe"}, {"charge_total", "Zuschläge"}, {"rounding", "Rundung"}};

const NumberKey* find_number(const std::string& key)
{
    const auto found
        = std::ranges::find_if(NUMBER_KEYS, [&](const NumberKey& each) { return key == each.key; });
    return found == std::end(NUMBER_KEYS) ? nullptr : found;
}

// Calls `visit(number key, value)` for each text that stands where a number belongs.
template <class Value, class Visit>
void for_each_number_text(Value& value, const Visit& visit)
{
    if (value.is_array())
        for (auto& item : value)
            for_each_number_text(item, visit);
    if (!value.is_object())
        return;
    // Nesting is tested before the key, so an object under `tax` is searched and not taken for a
    // value. Plain texts directly inside an array have no key and are passed over.
    for (auto& [key, member] : value.items())
        if (member.is_structured())
            for_each_number_text(member, visit);
        else if (member.is_string() && !is_empty(member))
            if (const auto* number = find_number(key))
                visit(*number, member);
}

// Copies of one value that an older version left behind.
void take_older_keys(Json& document)
{
    try {
        apply_known_legacy_aliases(document);
        apply_aliases_v10_to_v11(document);
    } catch (const MalformedSnapshot&) {
        // Only the remaining key changes are skipped: `normalized` still converts the numbers
        // afterwards.
        return; // whoever needs the damaged block will name it
    }
    // The oldest documents have no other number. Where the user has cleared his, `doc_id` is there and empty.
    set_if_missing(document, "doc_id", text_at(document, "doc.document_id"));
    // Invoices made from an order confirmation named it as the invoice that they correct.
    if (const auto source = text_at(document, "reference.source_oc_id");
        !source.empty() && text_at(document, "invoice.preceding_number") == source)
        document["invoice"]["preceding_number"] = "";
    // A status inside the block of the type is a second copy and is brought into line with that of
    // the document. The check keeps the assignment from adding a status, or a whole block, that
    // was not there.
    const std::string block(type_block_key(document_type(document)));
    if (!is_missing(get(document, block), "status"))
        document[block]["status"] = document_status(document);
}

}

Json normalized(Json document)
{
    if (!document.is_object())
        return document;
    take_older_keys(document);
    // Texts outside these blocks stay texts, even under a key such as `amount`.
    for (const auto& block : BLOCKS)
        if (const auto found = document.find(block.key); found != document.end())
            for_each_number_text(*found, [](const NumberKey&, Json& text) {
                // A text that gives no number is left in place rather than set to 0, since
                // `unreadable_numbers` needs it to quote it.
                if (const auto number = stored_number(text))
                    text = number->to_double();
            });
    return document;
}

std::optional<Json> parse_document(const std::string& text)
{
    auto document = parse_json(text);
    // Valid JSON is not enough: an array or a bare number is refused too.
    if (!document || !document->is_object())
        return std::nullopt;
    return normalized(std::move(*document));
}

std::vector<std::string> unreadable_numbers(const Json& document)
{
    std::vector<std::string> findings;
    const auto look_through = [&](const Json& value, const std::string& place) {
        for_each_number_text(value, [&](const NumberKey& number, const Json& text) {
            if (!stored_number(text))
                findings.push_back(
                    fmt::format("{}, {}: „{}“ ist keine Zahl.", place, number.label, as_text(text)));
        });
    };
    // Items of an array are counted from 1 for the user, so the second line is "Position 2". A
    // value nested deeper, such as an allowance within that line, is reported under the same
    // place.
    for (const auto& [key, name] : BLOCKS) {
        const auto& block = get(document, key);
        if (!block.is_array())
            look_through(block, name);
        else
            for (size_t i = 0; i < block.size(); ++i)
                look_through(block[i], fmt::format("{} {}", name, i + 1));
    }
    // Two keys with one label can yield the same sentence twice in a row, for instance
    // `invoiced_quantity` and `quantity`; such neighbours are reduced to one.
    findings.erase(std::ranges::unique(findings).begin(), findings.end());
    return findings;
}

}
