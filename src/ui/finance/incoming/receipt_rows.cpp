/*
 * Turns a received document into what the lists and the detail pane show: columns, filters, a Json
 * row and lines of text, shaped by whether the books or the inbox ask. The parts meet in the keys
 * of receipt_row: filter ids, the keys of chips and marks and the amount's sort value name entries
 * of that row, so a key renamed in one place must be renamed in the others. Where a text is
 * coloured or filtered, the row keeps a code beside it, and the code decides. Nothing here keeps
 * state.
 */
#include "ui/finance/incoming/receipt_rows.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::ui {

using finance::MetadataState;
using finance::Receipt;

namespace {

constexpr const char* EVERYTHING = "Alle";
// Indexed by a bool: false picks the first text and true the second, so their order must stay.
constexpr const char* LINK_TEXTS[] = {"Nicht verknüpft", "Verknüpft"};
// Stands in the row for an empty validation. The filter's empty value already means everything, so
// without a code of their own these receipts could not be picked out.
constexpr const char* UNCHECKED = "UNCHECKED";

// By the code that the row keeps beside the shown text.
std::function<Tone(const Json& row)> toned(
    std::string key, std::initializer_list<std::pair<Json, Tone>> tones)
{
    // The tones are copied into a vector because the array behind an initializer_list does not
    // outlive the call, while the returned function lives on in its column.
    return [key = std::move(key), tones = std::vector(tones)](const Json& row) {
        const auto found = std::ranges::find(tones, get(row, key), &std::pair<Json, Tone>::first);
        // A code without a pair stays quiet. The metadata column, for one, lists no tone for
        // matched.
        return found == tones.end() ? Tone::quiet : found->second;
    };
}

Json code_of(MetadataState state)
{
    // The row, the marks and the filter choices all take their number from here, which is what
    // lets them compare equal as Json.
    return static_cast<int>(state);
}

FilterChoice choice(MetadataState state)
{
    return {code_of(state), finance::metadata_state_text(state)};
}

FilterChoice finance_choice(const char* acceptance)
{
    return {acceptance, einvoice::acceptance_text(acceptance)};
}

FilterChoice validation_choice(const char* validation)
{
    return {validation, einvoice::validation_text(validation)};
}

}

bool belongs_to(ReceiptsMode mode, const Receipt& receipt)
{
    // Each place has its own test, and nothing here makes the two exclude each other: an e-invoice
    // that is also in the books is listed in both.
    return mode == ReceiptsMode::inbox ? receipt.is_einvoice() : receipt.is_in_books();
}

std::vector<ColumnDef> receipt_columns(ReceiptsMode mode)
{
    const bool books = mode == ReceiptsMode::books;
    ColumnDef amount{.id = "amount", .label = "Brutto", .anchor = Anchor::right, .is_main = true};
    // The shown amount is text and would sort by its characters, 1000 before 200. The number kept
    // beside it gives the true order.
    amount.sort_accessor = [](const Json& row) { return get(row, "amount_sort"); };
    ColumnDef status{.id = "status", .label = "Status", .is_main = true};
    if (books) {
        status.anchor = Anchor::center;
        // The chip goes by the flag `unlinked`, not by the shown status: false is success, true a
        // warning. The inbox shows a different kind of status and gets no chip for it.
        status.chip = toned("unlinked", {{false, Tone::success}, {true, Tone::warning}});
    }
    ColumnDef decision{.id = "finance", .label = "Finanzen", .anchor = Anchor::center};
    decision.chip = toned("finance_code",
        {{einvoice::ACCEPTED_FOR_FINANCE, Tone::success}, {einvoice::PENDING_ACCEPTANCE, Tone::warning},
            {einvoice::REJECTED_FOR_FINANCE, Tone::danger}});
    ColumnDef metadata{.id = "metadata_status", .label = "Metadaten"};
    metadata.mark = toned("metadata_code",
        {{code_of(MetadataState::missing), Tone::danger}, {code_of(MetadataState::partial), Tone::warning},
            {code_of(MetadataState::ready), Tone::success}});
    ColumnDef validation{.id = "validation", .label = "Validierung"};
    validation.mark = toned("validation_code",
        {{"GREEN", Tone::success}, {"YELLOW", Tone::warning}, {"RED", Tone::danger},
            {"NO_XML_ATTACHMENT", Tone::warning}});
    return {
        {.id = "import_date", .label = "Importdatum"},
        {.id = "invoice_date", .label = "Rechnungsdatum", .is_second = true},
        std::move(amount),
        {.id = "vendor", .label = "Lieferant", .is_main = true},
        {.id = "type", .label = "Typ"},
        std::move(status),
        books ? std::move(metadata) : std::move(decision),
        std::move(validation),
        {.id = "link_status", .label = "Links", .anchor = Anchor::center},
        {.id = "invoice_number", .label = "Beleg-Nr.", .is_main = true},
        {.id = "file_name", .label = "Dateiname"},
        {.id = "artifact_src", .label = "Quelle"},
    };
}

std::vector<FilterDef> receipt_filters(ReceiptsMode mode)
{
    // The values must be spelled as receipt_row writes them: source_type in capitals, `linked` as
    // yes or no, metadata as the number from code_of. Checkboxes go by entries that are true or
    // false in the row.
    if (mode == ReceiptsMode::inbox)
        return {
            {.id = "source_type",
                .label = "Typ",
                .values = {{"", EVERYTHING}, {"EINV_XML", "XRechnung XML"}, {"ZUGFERD_PDF", "ZUGFeRD-PDF"}}},
            {.id = "validation_code",
                .label = "Validierung",
                .values = {{"", EVERYTHING}, validation_choice("GREEN"), validation_choice("YELLOW"),
                    validation_choice("RED"), validation_choice("NO_XML_ATTACHMENT"),
                    {UNCHECKED, "Noch nicht validiert"}}},
            {.id = "finance_code",
                .label = "Finanzen",
                .values = {{"", EVERYTHING}, finance_choice(einvoice::PENDING_ACCEPTANCE),
                    finance_choice(einvoice::ACCEPTED_FOR_FINANCE),
                    finance_choice(einvoice::REJECTED_FOR_FINANCE)}},
            {.id = "review", .label = "Nur review-relevante", .kind = FilterDef::Kind::checkbox},
        };
    return {
        {.id = "unlinked", .label = "Unverknüpfte", .kind = FilterDef::Kind::checkbox},
        {.id = "source_type",
            .label = "Typ",
            .values = {{"", EVERYTHING}, {"IMAGE", "Nur Bildbelege"}, {"PDF", "Nur PDF ohne Extraktion"}}},
        {.id = "metadata_code",
            .label = "Metadaten",
            .values = {{"", EVERYTHING}, choice(MetadataState::missing), choice(MetadataState::partial),
                choice(MetadataState::ready), choice(MetadataState::matched)}},
        {.id = "linked",
            .label = "Status",
            .values = {{"", EVERYTHING}, {"yes", LINK_TEXTS[true]}, {"no", LINK_TEXTS[false]}}},
    };
}

Json receipt_row(const Receipt& receipt, size_t index, ReceiptsMode mode)
{
    const auto& document = receipt.document;
    // The payable amount leads, and the gross amount steps in when it is no number: 95 payable of
    // 100 gross sorts as 95, no payable amount as 100.
    const auto& payable = get(document, "amount_payable");
    // An empty acceptance gets the code for pending, so the filter for open decisions finds it.
    // `review` holds for pending receipts whose validation is anything but GREEN, an empty one
    // included. A receipt with three links has `linked` yes, `unlinked` false and 3 as its link
    // text.
    return {
        {"id", receipt.id()},
        {"index", index},
        {"import_date", finance::day_of(text_at(document, "created_at"))},
        {"invoice_date", text_or(trimmed_at(document, "invoice_date"), "—")},
        {"amount", finance::receipt_amount_text(document)},
        {"amount_sort", payable.is_number() ? payable : get(document, "amount_gross")},
        {"vendor", trimmed_at(document, "vendor_name_raw")},
        {"type", finance::source_type_text(text_at(document, "source_type"))},
        {"status",
            mode == ReceiptsMode::inbox ? finance::receipt_status_text(text_at(document, "status"))
                                        : LINK_TEXTS[receipt.links > 0]},
        {"metadata_status", finance::metadata_state_text(receipt.metadata())},
        {"metadata_code", code_of(receipt.metadata())},
        {"finance", einvoice::acceptance_text(receipt.gate.acceptance)},
        {"finance_code", text_or(receipt.gate.acceptance, einvoice::PENDING_ACCEPTANCE)},
        {"validation", einvoice::validation_text(receipt.gate.validation)},
        {"validation_code", text_or(receipt.gate.validation, UNCHECKED)},
        {"link_status", receipt.links > 0 ? std::to_string(receipt.links) : "—"},
        {"invoice_number", trimmed_at(document, "invoice_number")},
        {"file_name", receipt.file_name},
        {"artifact_src", receipt.file_kind},
        {"source_type", to_upper(trimmed_at(document, "source_type"))},
        {"linked", receipt.links > 0 ? "yes" : "no"},
        {"unlinked", receipt.links == 0},
        {"review",
            receipt.gate.acceptance == einvoice::PENDING_ACCEPTANCE && receipt.gate.validation != "GREEN"},
        {"search", trimmed_at(document, "note") + ' ' + trimmed_at(document, "source_filename")},
    };
}

std::vector<InfoLine> describe_receipt(const Receipt& receipt, ReceiptsMode mode)
{
    const auto& document = receipt.document;
    const auto shown = [&](const char* key) { return text_or(trimmed_at(document, key), "—"); };
    // Built for its finished texts, so that the details say the same as the list. The index is a
    // filler that nobody reads here.
    const auto row = receipt_row(receipt, 0, mode);
    std::vector<InfoLine> lines = {
        {"Beleg-Nr:", shown("invoice_number")},
        {"Lieferant:", finance::vendor_text(document)},
        {"Importdatum:", text_at(row, "import_date")},
        {"Rechnungsdatum:", shown("invoice_date")},
        {"Fälliger Betrag:", finance::receipt_amount_text(document)},
        {"Bruttobetrag:", finance::receipt_amount_text(get(document, "amount_gross"), document)},
        {"Typ:", text_at(row, "type")},
        {"Status:", text_at(row, "status")},
        {"Metadaten:", text_at(row, "metadata_status")},
        {"Links:", text_at(row, "link_status")},
    };
    if (const auto note = trimmed_at(document, "note"); !note.empty())
        lines.push_back({"Notiz:", note});
    if (receipt.is_einvoice()) {
        lines.push_back({"Validierungsstatus:", text_at(row, "validation")});
        lines.push_back({"Finanzen-Freigabe:", text_at(row, "finance")});
    }
    lines.push_back({"Dateiname:", shorten_middle(receipt.file_name, 120)});
    lines.push_back({"Quelle:", receipt.file_kind});
    if (mode == ReceiptsMode::inbox && receipt.gate.validation != "GREEN")
        lines.push_back({"Hinweis:", "Übernahme nur bei Grün möglich."});
    return lines;
}

std::string shorten_middle(const std::string& text, size_t most)
{
    // Counted in code points, not bytes, so that the cut never splits an umlaut.
    const auto letters = to_code_points(trimmed(text));
    if (letters.size() <= most)
        return trimmed(text);
    // The three dots count towards the limit, and an odd remainder goes to the end: with most =
    // 10, seven letters are kept, three in front and four behind. `most` must be at least 3, since
    // the subtraction is unsigned.
    const size_t kept = most - 3;
    const std::u32string_view all = letters;
    return from_code_points(all.substr(0, kept / 2)) + "..."
        + from_code_points(all.substr(all.size() - (kept - kept / 2)));
}

}
