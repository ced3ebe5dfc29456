/*
 * Looks for a month or quarter that a recurring invoice still carries from the first invoice of
 * its series. From the months of both invoices it builds one expression, collects what this finds
 * in the texts of each and keeps what stands in both. What the latest issued invoice of the series
 * also carried, in a later month than the first, is dropped as intended.
 */
#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/related/series.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::sales {

namespace {

using Words = std::set<std::string>;

// The expressions find small and large letters, but no "Ä" for an "ä".
constexpr const char* MONTHS[]
    = {"jan(?:uar|uary)?", "feb(?:ruar|ruary)?", "m(?:ä|Ä)rz|mar(?:ch)?", "apr(?:il)?", "mai|may", "jun[ie]?",
        "jul[iy]?", "aug(?:ust)?", "sept?(?:ember)?", "o[kc]t(?:ober)?", "nov(?:ember)?", "de[zc](?:ember)?"};

std::optional<std::chrono::year_month> month_of(const Json& invoice)
{
    const auto day = parse_date(document_date(invoice));
    return day ? std::optional(day->year() / day->month()) : std::nullopt;
}

// "Januar 2027", "Jan. 2027", "01/27", "31.01.2027" and "1. Quartal 2027", from the month before the first
// invoice to that of the next: some bill afterwards, others in advance. A day after "vom" or "seit" is fixed,
// and so is the beginning of a longer time.
std::regex form_of_time(std::chrono::year_month first, std::chrono::year_month next)
{
    // Limits the search to a year after the first invoice, so the expression holds at most 14
    // months however long the series runs.
    constexpr std::chrono::months YEAR(12);
    std::vector<std::string> words;
    for (auto month = first - std::chrono::months(1); month <= std::min(next, first + YEAR);
         month += std::chrono::months(1)) {
        const auto number = unsigned(month.month());
        const auto year = int(month.year());
        // For May 2027 this finds "Mai 2027", "5/2027", "05.27" and "Q2 2027", since (5 + 2) / 3
        // is 2. A year of two digits needs a month of two, so "5/27" is not found.
        words.push_back(
            fmt::format(R"((?:{0})[. ]*{2}|0?{1}[./]{2}|{1:02}[./]{3:02}|(?:{4}\. ?quartal|q{4})[/ ]{2})",
                MONTHS[number - 1], number, year, year % 100, (number + 2) / 3));
    }
    // The standard expressions cannot look behind, so a word such as "seit" is matched along with
    // the date as group 1, and find_words discards what has it. The end refuses a date followed by
    // a dash or "bis".
    return std::regex(
        R"(((?:\b(?:vom|v\.|seit|ab|since|from)(?: dem)?|stand:?|beginn:?) |[a-z]-(?=\d))?(?:\d\d?\. ?)?\b(?:)"
            + join(words, "|") + R"()\b(?! ?(?:-|–|bis)))",
        std::regex::icase);
}

std::vector<std::string> texts_of(const Json& invoice)
{
    std::vector<std::string> texts{
        text_at(invoice, "payment.terms_text"), text_at(invoice, "payment.remittance_info")};
    for (const auto& text : object_at(invoice, "texts"))
        texts.push_back(as_text(text));
    for (const auto& line : list_at(invoice, "lines"))
        for (const auto* key : {"name", "notes"})
            texts.push_back(text_at(line, key));
    return texts;
}

Words find_words(const Json& invoice, const std::regex& form)
{
    Words found;
    for (const auto& text : texts_of(invoice))
        for (const auto& line : split(text, "\n")) {
            // Must outlive the loop below, because the matches point into this text.
            const auto part = matched_part(collapse_blanks(line));
            for (std::sregex_iterator match(part.begin(), part.end(), form), end; match != end; ++match)
                if (!(*match)[1].matched)
                    found.insert(match->str());
        }
    return found;
}

}

// Each draft of a series has the texts of its first invoice. What the last one was issued with is meant so.
Facts former_period_facts(const InvoiceAmongOthers& all)
{
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    const auto drafted = find_drafted_invoices(db, all.own.id);
    const auto own = std::ranges::find(drafted, all.own.id, &DraftedInvoice::id);
    // If this invoice is in no series, the first one stays empty and the function returns below,
    // before the entry is used again.
    const auto first = own == drafted.end()
        ? std::nullopt
        : all.repository.load_document(DocumentType::INVOICE, own->marked);
    const auto began = first ? month_of(*first) : std::nullopt, now = month_of(all.invoice);
    if (!began || !now || *now <= *began)
        return {};
    const auto form = form_of_time(*began, *now);
    Words words;
    // Both sets are sorted, as the intersection requires. Words must be spelled alike in both to
    // remain.
    std::ranges::set_intersection(
        find_words(*first, form), find_words(all.invoice, form), std::inserter(words, words.end()));
    if (words.empty())
        return {};
    // Becomes the latest issued invoice of the same series that is not cancelled, by the date of
    // the row that stands for it.
    const ArchiveRow* last = nullptr;
    for (const auto& each : drafted)
        if (const auto place = all.find(all.issued, each.id); place && each.marked == own->marked)
            if (const auto& row = all.rows[all.chains.standing(*place)];
                !all.chains.invoices[*place].is_cancelled && (!last || row.date > last->date))
                last = &row;
    const auto before = last ? all.repository.load_document(DocumentType::INVOICE, last->id) : std::nullopt;
    // If the series began in January and the February invoice went out with "Januar 2027" again,
    // March does not ask about it. An invoice from the first month itself proves nothing, since
    // the words were right then.
    if (before && month_of(*before) != began)
        for (const auto& meant : find_words(*before, form))
            words.erase(meant);
    return words.empty()
        ? Facts()
        : Facts{
            fmt::format("Auf der Rechnung steht noch „{}“, wie in {}, mit der die Serie begann. Gilt sie für "
                        "eine andere Zeit, ändern Sie das bitte im Dokumenteditor.",
                fmt::join(words, "“, „"), own->marked)};
}

}
