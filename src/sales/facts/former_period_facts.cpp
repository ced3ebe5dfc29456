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
#include <map>
#include <set>

namespace orvedo::sales {

namespace {

using Words = std::set<std::string>;

// The expressions find small and large letters, but no "Ä" for an "ä".
constexpr const char* MONTHS[] = {"jan(?:uar|uary)?|jänner", "feb(?:ruar|ruary|er)?",
    "m(?:ä|Ä)rz?|mrz|mar(?:ch)?", "apr(?:il)?", "mai|may", "jun[ie]?", "jul[iy]?", "aug(?:ust)?",
    "sept?(?:ember)?", "o[kc]t(?:ober)?", "nov(?:ember)?", "de[zc](?:ember)?"};

struct Unit {
    const char* name;
    int months; // a week has none
};
constexpr Unit UNITS[] = {{"week", 0}, {"month", 1}, {"quarter", 3}, {"year", 12}};

bool is_same(Date one, Date other, const Unit& unit)
{
    return series_period_key(to_iso(one), unit.name) == series_period_key(to_iso(other), unit.name);
}

Date moved(Date day, const Unit& unit, int count)
{
    return unit.months == 0 ? add_days(day, 7 * count)
                            : day.year() / day.month() / 1 + std::chrono::months(unit.months * count);
}

// "KW 4"; "Januar 2027", "01/27" or "31.01.2027"; "1. Quartal 2027"; "2027".
std::string words_for(Date day, const Unit& unit)
{
    const int year = int(day.year());
    const auto month = unsigned(day.month());
    if (unit.months == 0)
        return fmt::format(
            R"(kw 0?{0}|{0}\. ?kw)", std::stoi(series_period_key(to_iso(day), unit.name).substr(6)));
    if (unit.months == 1)
        return fmt::format(R"((?:{0})[./ ]*{2}|0?{1}[./]{2}|{1:02}/{3:02}|\d\d?\.0?{1}\.{3:02})",
            MONTHS[month - 1], month, year, year % 100);
    return unit.months == 3
        ? fmt::format("(?:q{0}|{0}\\. ?quartal|{0}(?:st|nd|rd|th) quarter)[/ ]*{1}", (month + 2) / 3, year)
        : std::to_string(year);
}

// How texts name the time around the first invoice of a series, as far as the next one is for another: some
// bill in advance, others afterwards.
std::vector<std::string> words_for_past(Date first, Date next, const std::string& interval)
{
    std::vector<std::string> words;
    for (const auto& unit : UNITS)
        if (!is_same(first, next, unit) && (unit.months < 12 || interval == unit.name))
            for (const int count : {-1, 0, 1})
                words.push_back(words_for(moved(first, unit, count), unit));
    return words;
}

// A day after "vom" or "seit" is fixed, and so is the beginning of a longer time.
std::regex form_of(const std::vector<std::string>& words)
{
    return std::regex(
        R"(((?:\b(?:vom|seit|ab|since|from|nr\.?)|stand:?|beginn:?) |\b[a-z]{1,3}-)?(?:\d\d?\. ?){0,2}\b(?:)"
            + join(words, "|") + R"()\b(?!-\d| ?(?:-|–|bis)[^,;]{0,14}20\d\d))",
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
            const auto part = matched_part(collapse_blanks(line));
            for (std::sregex_iterator match(part.begin(), part.end(), form), end; match != end; ++match)
                if (!(*match)[1].matched)
                    found.insert(match->str());
        }
    return found;
}

// Of the time when the series began, and not of its own.
Words find_former_words(const Json& first, const Json& next, const std::string& interval)
{
    const auto from = parse_date(document_date(first)), to = parse_date(document_date(next));
    const auto words = from && to ? words_for_past(*from, *to, interval) : std::vector<std::string>();
    if (words.empty())
        return {};
    const auto form = form_of(words);
    Words both;
    std::ranges::set_intersection(
        find_words(first, form), find_words(next, form), std::inserter(both, both.end()));
    return both;
}

std::vector<ArchiveRow> last_two_issued(
    const InvoiceAmongOthers& all, const std::vector<DraftedInvoice>& drafted, const std::string& marked)
{
    std::vector<ArchiveRow> issued;
    for (const auto& each : drafted)
        if (const auto place = all.find(all.issued, each.id); place && each.marked == marked)
            issued.push_back(all.rows[*place]);
    std::ranges::sort(issued, std::greater(), &ArchiveRow::date);
    issued.resize(std::min<size_t>(issued.size(), 2));
    return issued;
}

}

// Each draft of a series has the texts of its first invoice. What stands in the last two as well is meant so.
Facts former_period_facts(const InvoiceAmongOthers& all)
{
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    const auto drafted = find_drafted_invoices(db, all.own.id);
    const auto own = std::ranges::find(drafted, all.own.id, &DraftedInvoice::id);
    const auto first = own == drafted.end()
        ? std::nullopt
        : all.repository.load_document(DocumentType::INVOICE, own->marked);
    auto words = first ? find_former_words(*first, all.invoice, own->interval_unit) : Words();
    if (words.empty())
        return {};
    std::map<std::string, int> left;
    for (const auto& row : last_two_issued(all, drafted, own->marked))
        if (const auto before = all.repository.load_document(DocumentType::INVOICE, row.id))
            for (const auto& word : find_former_words(*first, *before, own->interval_unit))
                ++left[word];
    std::erase_if(words, [&](const std::string& word) { return left[word] == 2; });
    return words.empty()
        ? Facts()
        : Facts{
            fmt::format("Auf der Rechnung steht noch „{}“, wie in {}, mit der die Serie begann. Gilt sie für "
                        "eine andere Zeit, ändern Sie das bitte im Dokumenteditor.",
                fmt::join(words, "“, „"), own->marked)};
}

}
