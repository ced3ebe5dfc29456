/*
 * Turns the positions and amounts of a document into the rows, totals and tax sentences of the
 * letter's table. Each position becomes a row of finished text, while a running sum passes from
 * row to row for the carry-over between pages. The rows are then aligned and measured together,
 * and the last ones are split off to stand with the totals. Totals collects the sums in printing
 * order: changes to the whole document, net and VAT, the total, then payments. Amounts mostly pass
 * through LetterSource::amount, which turns their sign where the letter needs it, so sums that mix
 * in plain stored values must mind the sign.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/context_lines.h"
#include "pdf/letter/letter_parts.h"
#include "pdf/letter/payment_context.h"
#include "sales/document/tax_hints.h"
#include "sales/form/adjustments.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

constexpr size_t POSITIONS_BESIDE_TOTALS = 2;

std::string_view reverse_charge_hint(const Json& document)
{
    return sales::reverse_charge_hint(text_at(document, "buyer.country_code"));
}

// Why a VAT category has no tax, where nobody has said it.
std::string_view exemption_hint(std::string_view category, const Json& document)
{
    // An empty result means that the category needs no sentence of its own here, and tax_notes
    // then skips it.
    if (sales::recipient_owes_tax(category))
        return reverse_charge_hint(document);
    if (category == "G")
        return "HINT_EXPORT_DEFAULT";
    if (category == "K")
        return "HINT_INTRA_COMMUNITY";
    if (category == "E")
        return "HINT_EXEMPT";
    return category == "O" ? "HINT_NOT_TAXABLE" : "";
}

struct TaxGroup {
    std::string category;
    Decimal rate;
    Decimal net;
    Decimal tax;
};

std::vector<TaxGroup> tax_groups(const LetterSource& source)
{
    std::vector<TaxGroup> groups;
    for (const auto& entry : list_at(source.document, "amounts.tax_breakdown"))
        groups.push_back({text_at(entry, "category"), decimal_at(entry, "rate"),
            source.amount(entry, "taxable_amount"), source.amount(entry, "tax_amount")});
    // The plainer list is read only when the breakdown is empty, or each rate would appear twice.
    // Its groups get an empty category.
    if (groups.empty())
        for (const auto& entry : list_at(source.document, "amounts.by_tax_rate"))
            groups.push_back(
                {"", decimal_at(entry, "rate"), source.amount(entry, "net"), source.amount(entry, "tax")});
    // Highest rate first: 7, 19 and 0 become 19, 7 and 0. Groups of the same rate, such as two at
    // 0 with different categories, keep their stored order.
    std::stable_sort(
        groups.begin(), groups.end(), [](const auto& a, const auto& b) { return a.rate > b.rate; });
    return groups;
}

bool has_several_rates(const std::vector<TaxGroup>& groups)
{
    // Compares rates, not categories, so two groups at 0 do not bring up the VAT column. An empty
    // list gives false, and groups[0] is then never read.
    return std::any_of(
        groups.begin(), groups.end(), [&](const auto& group) { return group.rate != groups[0].rate; });
}

// Name and description hold the same text in most documents: its first line names the position, the others
// tell more.
struct Wording {
    std::string name;
    std::vector<std::string> details;
};

Wording wording_of(const Json& line)
{
    // A name "Desk" with the description "Desk\nOak" gives the lines Desk, Desk and Oak: the first
    // becomes the name, the repeated one is dropped and Oak is a detail. Without a name, the first
    // line of the description that is not blank takes its place.
    auto text = trimmed_at(line, "name");
    if (const auto description = trimmed_at(line, "description"); description != text)
        text += "\n" + description;
    Wording wording;
    for (const auto& part : split(text, "\n")) {
        auto detail = trimmed(part);
        if (wording.name.empty())
            wording.name = std::move(detail);
        else if (!detail.empty() && detail != wording.name)
            wording.details.push_back(std::move(detail));
    }
    return wording;
}

Json details_of(const Json& line, const Wording& wording, const LetterSource& source)
{
    Json details = wording.details;
    // Notes and other texts can have several lines. Each becomes a detail of its own, because
    // is_long counts and take_end moves whole details.
    const auto add = [&](const std::string& text) {
        for (const auto& part : split(text, "\n"))
            if (auto detail = trimmed(part); !detail.empty())
                details.push_back(std::move(detail));
    };
    if (const auto code = trimmed_at(line, "product_code"); !code.empty())
        add(fmt::format("{} {}", source.t("PRODUCT_CODE"), code));
    add(source.language.period(trimmed_at(line, "period_start"), trimmed_at(line, "period_end")));
    add(text_at(line, "notes"));
    return details;
}

std::string unit_of(const Json& line, const LetterSource& source)
{
    const auto unit = unit_label(trimmed_at(line, "unit"), trimmed_at(line, "unit_code"));
    // The key is the unit in capitals without dots and spaces, so "lfd. m" looks up UNIT_LFDM. The
    // unit as written is the fallback for units that have no text.
    std::string key = "UNIT_";
    for (const char letter : to_upper(unit))
        if (letter != '.' && letter != ' ')
            key += letter;
    return source.t(key, unit);
}

// Allowances and charges of a position stand below it with their sign: the column adds up to the net total.
struct Adjustments {
    Json rows = Json::array();
    Decimal sum;

    void add(const Json& items, std::string_view label_key, int sign, const LetterSource& source)
    {
        for (const auto& item : items) {
            // An allowance is stored as a positive amount, so 5.00 becomes -5.00 here, and 5.00
            // again in a letter that turns signs. `sum` collects the same signed amounts, which
            // position_row needs to undo them.
            const auto amount = source.amount(item, "amount") * Decimal(sign);
            if (amount.is_zero())
                continue;
            auto reason = trimmed(first_text(item, {"reason", "reason_text"}));
            const auto label
                = with_percent(reason.empty() ? source.t(label_key) : reason, item, source.language);
            rows.push_back({{"label", label}, {"amount", source.language.amount(amount)}});
            sum += amount;
        }
    }
};

// Too long to wait for a page of its own: it goes on overleaf.
bool is_long(const Json& row)
{
    constexpr size_t LINES = 12;
    constexpr size_t LETTERS_IN_LINE = 55;
    // An estimate in characters, not bytes, so an umlaut counts once. The division rounds down and
    // each detail counts at least one line: with a short name, 12 short details still fit and the
    // 13th makes the row long.
    size_t lines = to_code_points(text_at(row, "name")).size() / LETTERS_IN_LINE;
    for (const auto& detail : row["details"])
        lines += to_code_points(as_text(detail)).size() / LETTERS_IN_LINE + 1;
    return lines > LINES;
}

// Rows must be made in order, since `carried` holds the net sum of the positions before this one
// and is raised here for the next.
Json position_row(const Json& line, size_t index, const LetterSource& source, Decimal& carried)
{
    const auto& language = source.language;
    const auto wording = wording_of(line);
    Adjustments adjustments;
    adjustments.add(list_at(line, "line_allowances"), "ALLOWANCE", -1, source);
    adjustments.add(list_at(line, "line_charges"), "CHARGE", 1, source);

    // The stored net already contains the position's allowances and charges. With a net of 95.00
    // and an allowance of 5.00, `sum` is -5.00 and the row shows 100.00, with -5.00 below it.
    // Printing the net itself would count the allowance twice.
    const auto net = source.amount(line, is_unset(get(line, "net_amount")) ? "amount_net" : "net_amount");
    // The price keeps its stored sign. Quantity and amount are turned instead, so a cancellation
    // reads -2 at 50.00 is -100.00; turning the price too would break that product.
    const auto price = decimal_at(line, is_unset(get(line, "unit_price")) ? "price" : "unit_price");
    const auto position = first_text(line, {"position", "line_no"});
    Json row = {
        {"no", position.empty() ? std::to_string(index + 1) : position},
        {"name", wording.name},
        {"details", details_of(line, wording, source)},
        {"quantity", language.number(source.amount(line, "quantity"))},
        {"padding", ""},
        {"unit", unit_of(line, source)},
        {"price", language.number(price, 2)},
        {"vat", language.percent(decimal_at(line, "tax_rate"))},
        {"amount", language.amount(net - adjustments.sum)},
        {"adjustments", std::move(adjustments.rows)},
        {"is_last", false},
        {"carried", index == 0 ? std::string() : language.amount(carried)},
    };
    // Only after the row has taken the old sum for `carried`. For a long row the adjustments come
    // off again, as they are not printed yet at the page break: 200.00 before, a net of 95.00 and
    // an allowance of 5.00 give 300.00, which is 200.00 and the 100.00 shown.
    carried += net;
    // Allowances and charges stand below the description, and so on the next page.
    row["carried_on"] = is_long(row) ? language.amount(carried - adjustments.sum) : std::string();
    return row;
}

// What follows the table keeps the end of a long description with it, since the whole does not fit there.
Json take_end(Json& row)
{
    // Moves up to two details and all adjustments into a new row that has no figures of its own,
    // so nothing is printed twice. It starts from the sum that the first part carries on.
    constexpr size_t KEPT = 2;
    auto& details = row["details"];
    Json end = {{"details", Json::array()}, {"adjustments", std::exchange(row["adjustments"], Json::array())},
        {"is_last", true}, {"carried", row["carried_on"]}, {"carried_on", ""}, {"continues", true}};
    for (const auto* key : {"no", "name", "quantity", "padding", "unit", "price", "vat", "amount"})
        end[key] = "";
    // The minimum keeps the iterator inside a list of fewer than two details. The copy has to be
    // made before the erase, which removes the originals.
    const auto first = details.end() - static_cast<std::ptrdiff_t>(std::min(details.size(), KEPT));
    end["details"].insert(end["details"].end(), first, details.end());
    details.erase(first, details.end());
    row["is_last"] = true;
    return end;
}

// The last positions stay with the totals, so that these never stand alone on a page.
Json take_last_positions(Json& rows)
{
    // Takes rows from the back and puts each in front, so their order stays: A, B and C leave A in
    // the table and give B and C. A long row is never moved whole. If it is the last one, only its
    // end is taken; if a short one follows it, that short one goes alone.
    auto last = Json::array();
    while (last.size() < POSITIONS_BESIDE_TOTALS && !rows.empty()) {
        // `carried_on` doubles as the mark of a long row: position_row leaves it empty for the
        // others.
        const bool is_long = !text_at(rows.back(), "carried_on").empty();
        if (is_long && !last.empty())
            break;
        if (is_long)
            return Json::array({take_end(rows.back())});
        last.insert(last.begin(), rows.back());
        rows.erase(rows.size() - 1);
    }
    return last;
}

// Quantities get invisible digits behind them, so that their decimal marks stand below each other.
void align_quantities(Json& rows, const LetterSource& source)
{
    // The mark must be the one that language.number writes. In German a point only groups
    // thousands, and taking it for the decimal mark would pad 1.000 wrongly.
    const char mark = source.language.code() == "de" ? ',' : '.';
    const auto decimals = [&](const Json& row) {
        const auto& quantity = row["quantity"].get_ref<const std::string&>();
        const auto at = quantity.rfind(mark);
        return at == std::string::npos ? std::string() : quantity.substr(at);
    };
    std::string longest;
    for (const auto& row : rows)
        if (const auto found = decimals(row); found.size() > longest.size())
            longest = found;
    // With 1,5 and 2,25 and 3 the longest part is ",25", so the paddings are "5", nothing and
    // ",25". No part is longer than the longest, which keeps substr within its range.
    for (auto& row : rows)
        row["padding"] = longest.substr(decimals(row).size());
}

bool has_wide_figures(const Json& rows)
{
    // The most characters that each column holds: an amount of 1.234.567,50 has 12 and fits,
    // 12.345.678,50 has 13 and does not. One figure that is too wide is enough for the whole
    // table.
    constexpr std::pair<const char*, size_t> ROOM[] = {{"quantity", 8}, {"price", 10}, {"amount", 12}};
    return std::any_of(rows.begin(), rows.end(), [&](const Json& row) {
        return std::any_of(std::begin(ROOM), std::end(ROOM), [&](const auto& column) {
            return to_code_points(text_at(row, column.first)).size() > column.second;
        });
    });
}

class Totals {
public:
    explicit Totals(const LetterSource& source) : source_(source) { }

    void add(const std::string& label, const Decimal& amount, const std::string& note = {})
    {
        rows_.push_back({{"label", label}, {"amount", source_.language.amount(amount)}, {"note", note},
            {"strong", false}});
    }
    void add_strong(std::string_view label_key, const Decimal& amount)
    {
        // Goes through add, so there is surely a last row to mark.
        add(source_.t(label_key), amount);
        rows_.back()["strong"] = true;
    }
    Json take() { return std::move(rows_); }

private:
    const LetterSource& source_;
    Json rows_ = Json::array();
};

// Changes to the whole document stand between the sum of the positions and the net total.
void add_document_adjustments(Totals& totals, const LetterSource& source)
{
    const auto& document = source.document;
    const auto& allowances = list_at(document, "allowances");
    const auto& charges = list_at(document, "charges");
    // Without changes the sum of the positions would only repeat the net total.
    if (allowances.empty() && charges.empty())
        return;
    totals.add(source.t("SUM_POSITIONS"), source.amount(document, "amounts.subtotal_net"));
    const auto add = [&](const Json& items, std::string_view label_key, int sign) {
        // The inner loop moves `item` on, at least once each time, so the outer one has no step.
        // Parts are joined only while they are neighbours with the same PART_OF object: 2.00 and
        // 1.00 of one 3 % allowance become a single row of -3.00. Items without such an object
        // stay apart.
        for (auto item = items.begin(); item != items.end();) {
            auto reason = trimmed(first_text(*item, {"reason", "reason_text"}));
            const auto label
                = with_percent(reason.empty() ? source.t(label_key) : reason, *item, source.language);
            // One percentage has a part for each tax rate, which the customer reads as one.
            const auto& whole = get(*item, sales::PART_OF);
            Decimal sum;
            do
                sum += source.amount(*item, "amount");
            while (++item != items.end() && whole.is_object() && get(*item, sales::PART_OF) == whole);
            totals.add(label, sum * Decimal(sign));
        }
    };
    add(allowances, "ALLOWANCE", -1);
    add(charges, "CHARGE", 1);
}

void add_prepayments(Totals& totals, const LetterSource& source)
{
    const auto& language = source.language;
    const auto settlement = sales::settle(source.document);
    const auto& before = object_at(source.document, sales::SettledBefore::PATH);
    const auto paid_before = source.amount(before, "paid");
    const auto credited = source.amount(before, "credited");
    const bool was_settled = !(paid_before + credited).is_zero();
    // A cancellation with nothing paid or credited before ends with its total; a balance would
    // repeat it.
    if (source.cancels() && settlement.prepayments.empty() && !was_settled)
        return;
    const auto total = source.amount(source.document, "amounts.total_gross");
    // A cancelled final invoice gives back the down payments that it had taken off.
    const Decimal sign(settlement.gives_back != source.turns_sign ? 1 : -1);
    // For a cancellation the due is worked out from turned amounts: a stored total of 119.00 is
    // -119.00 here, and a prepayment of 50.00 with a positive sign leaves -69.00. Settlement
    // figures are not turned by themselves, which is why only the last case can take amount_due as
    // it is.
    const auto due = source.cancels() ? total + settlement.paid.gross * sign - paid_before - credited
        : source.turns_sign           ? total - settlement.paid.gross
                                      : settlement.amount_due().rounded();

    for (const auto& row : settlement.prepayments) {
        // A payment of the sale itself needs neither date nor VAT. The others are prepayments,
        // whose VAT is named in the note unless the sale has none or no net is known.
        if (sales::pays_the_sale(source.document, row)) {
            totals.add(source.t("ALREADY_PAID"), row.paid.gross * sign);
            continue;
        }
        const auto date = language.date(row.date);
        auto note = text_or(row.invoice_reference, row.reference);
        const bool is_only_sum = sales::is_free_of_vat(source.document) || row.paid.net.is_zero();
        if (!is_only_sum)
            note
                = fmt::format("{}: {}", text_or(note, source.t("PREPAYMENT")), named_vat(row.paid, language));
        totals.add(date.empty() ? source.t("PREPAYMENT")
                                : fmt::format("{} {} {}", source.t("PREPAYMENT"), source.t("DATED"), date),
            row.paid.gross * sign, note);
    }
    // Without listed prepayments, the payment is what separates total and due: 119.00 less a due
    // of 69.00 and no credit gives 50.00. The printed rows so lead to the due below them. With
    // prepayments that gap is already listed, and only what was paid before is left to show.
    const auto paid = settlement.prepayments.empty() ? total - due - credited : paid_before;
    if (!paid.is_zero())
        totals.add(source.t(paid_before.is_negative() ? "ALREADY_REFUNDED" : "ALREADY_PAID"), -paid);
    if (!credited.is_zero())
        totals.add(source.t("ALREADY_CREDITED"), -credited);
    // If no branch applies, nothing was taken off and the total already stands last. A negative
    // due on an invoice is called a refund and printed without its minus: -20.00 becomes 20.00. A
    // credit note is labelled as a refund too but keeps its sign.
    if (source.cancels())
        totals.add_strong(was_settled ? "SUM_DUE" : "SUM_BALANCE", due);
    else if (settlement.is_paid() && !due.is_zero())
        totals.add_strong("SUM_BALANCE", due); // a cent
    else if (!settlement.prepayments.empty() || due != total)
        totals.add_strong(due.is_negative() || source.credits() ? "SUM_REFUND" : "SUM_DUE",
            due.is_negative() && !source.credits() ? -due : due);
}

std::string_view total_label(const LetterSource& source)
{
    if (source.kind == LetterKind::offer)
        return "SUM_OFFER";
    if (source.kind == LetterKind::order_confirmation)
        return "SUM_OC";
    if (source.credits())
        return "SUM_CREDIT";
    // "Total due" is what stands last.
    const auto total = decimal_at(source.document, "amounts.total_gross");
    // Both sides are stored figures without a turned sign; source.amount would make them differ in
    // a letter that turns signs. The label must agree with add_prepayments, which puts a due below
    // the total when the two differ.
    const bool is_due = !source.cancels() && sales::settle(source.document).amount_due() == total;
    return is_due ? "SUM_INVOICE" : "SUM_INVOICE_BEFORE";
}

// Who answers for the tax of a company from abroad, as the law wants it on the invoice.
std::string tax_representative(const LetterSource& source)
{
    const auto& agent = object_at(source.document, "tax_representative");
    const auto name = trimmed_at(agent, "name");
    if (name.empty())
        return {};
    std::vector<std::string> parts = {fmt::format("{} {}", source.t("TAX_REPRESENTATIVE"), name)};
    const auto vat_id = trimmed_at(agent, "vat_id");
    const auto tax_no = trimmed_at(agent, "tax_id");
    // An id that is missing stays empty instead of becoming a bare label, and trimming copes with
    // a missing postcode or city. Empty parts are then left out, so no two commas meet.
    for (const auto& part : {trimmed_at(agent, "street"),
             trimmed(trimmed_at(agent, "postcode") + " " + trimmed_at(agent, "city")),
             vat_id.empty() ? vat_id : source.t("FOOT_VAT_ID") + " " + vat_id,
             tax_no.empty() ? tax_no : source.t("FOOT_TAX_NO") + " " + tax_no})
        if (!part.empty())
            parts.push_back(part);
    return join(parts, ", ") + ".";
}

std::string own_reason(const Json& line)
{
    return trimmed(first_text(line, {"vat_exempt_reason_text", "exempt_reason"}));
}

// A position's own reason speaks for that position alone.
bool all_say_why(const Json& document, std::string_view category)
{
    size_t count = 0;
    for (const auto& line : list_at(document, "lines")) {
        if (sales::vat_category_of(line, document) != category)
            continue;
        if (own_reason(line).empty())
            return false;
        ++count;
    }
    // A category without a single position is not explained, so its hint is still printed.
    return count > 0;
}

// Why no VAT is charged: the law asks for a sentence on the invoice, for each category of tax.
Json tax_notes(const LetterSource& source, const std::vector<TaxGroup>& groups)
{
    const auto& document = source.document;
    auto notes = Json::array();
    // Positions often repeat the same reason; each sentence is kept once, at its first place.
    const auto add = [&](const std::string& text) {
        if (!text.empty() && std::find(notes.begin(), notes.end(), text) == notes.end())
            notes.push_back(text);
    };
    const auto small_business = source.text("texts.small_business_note");
    add(small_business);
    const auto reverse_charge = source.text("texts.reverse_charge_note");
    // A default text gives way to the hint chosen for the buyer's country, in the letter's
    // language. What the user wrote stays as it is.
    add(source.defaults.has("HINT_REVERSE_CHARGE_DEFAULT", reverse_charge)
            ? source.t(reverse_charge_hint(document))
            : reverse_charge);
    const auto exported = source.text("texts.export_note");
    const bool names_exports = source.defaults.has("HINT_EXPORT_DEFAULT", exported);
    add(names_exports ? source.t(sales::export_hint(document)) : exported);
    for (const auto& line : list_at(document, "lines"))
        if (decimal_at(line, "tax_rate").is_zero())
            add(own_reason(line));
    const bool exempts_itself = std::ranges::any_of(list_at(document, "lines"), [&](const Json& line) {
        return sales::small_business_exempts(sales::vat_category_of(line, document))
            && own_reason(line).empty();
    });
    // Needed only when a position exempt in this way has no reason of its own and no small
    // business note has been added above.
    if (sales::is_free_of_vat(document) && exempts_itself && small_business.empty())
        add(source.t("HINT_SMALL_BUSINESS"));
    // What was typed for the whole invoice explains all of its category.
    const auto is_explained = [&](std::string_view category) {
        if (category == "E" && (sales::is_free_of_vat(document) || !small_business.empty()))
            return true;
        // A default export note speaks for category G alone, while one that the user wrote also
        // covers others, such as K. Categories where the recipient owes the tax look only at the
        // reverse charge note.
        return sales::recipient_owes_tax(category) ? !reverse_charge.empty()
                                                   : !exported.empty() && (category == "G" || !names_exports);
    };
    // The last resort, after all written reasons: a group gets the general hint only at a rate of
    // 0 and if neither a note for the document nor each of its positions explains it.
    for (const auto& group : groups)
        if (const auto hint = exemption_hint(group.category, document); group.rate.is_zero() && !hint.empty()
            && !is_explained(group.category) && !all_say_why(document, group.category))
            add(source.t(hint));
    add(tax_representative(source));
    return notes;
}

}

void add_letter_table(Json& letter, const LetterSource& source)
{
    const auto& document = source.document;
    const auto groups = tax_groups(source);

    auto rows = Json::array();
    Decimal carried;
    for (const auto& line : list_at(document, "lines"))
        rows.push_back(position_row(line, rows.size(), source, carried));
    // Alignment and width are settled while all rows are still together. After the split, the last
    // positions would be padded by themselves and their decimal marks could stand elsewhere than
    // in the table above.
    align_quantities(rows, source);
    letter["has_wide_figures"] = has_wide_figures(rows);
    if (!rows.empty())
        rows.back()["is_last"] = true;
    // This takes rows out of `rows`, so it must come before the rest is moved into `positions`.
    letter["last_positions"] = take_last_positions(rows);
    letter["positions"] = std::move(rows);
    letter["has_vat_column"] = has_several_rates(groups);

    Totals totals(source);
    add_document_adjustments(totals, source);
    if (!sales::is_free_of_vat(document)) {
        // A sale without VAT goes straight to its total; tax_notes gives the reason for it.
        totals.add(source.t("SUM_NET"), source.amount(document, "amounts.tax_exclusive"));
        for (const auto& group : groups)
            totals.add(fmt::format("{} {} {}", source.language.percent(group.rate), source.t("VAT_ON"),
                           source.language.money(group.net, source.currency)),
                group.tax);
    }
    totals.add_strong(total_label(source), source.amount(document, "amounts.total_gross"));
    // Has to follow the total, because its rows lead from there to what is still due. Offers and
    // order confirmations end with the total.
    if (source.kind == LetterKind::invoice)
        add_prepayments(totals, source);
    letter["totals"] = totals.take();
    letter["tax_notes"] = tax_notes(source, groups);
}

}
