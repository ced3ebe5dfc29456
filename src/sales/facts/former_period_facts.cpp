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

// "Januar 2027", "Jan. 2027", "01/2027" and "31.01.2027", and the months beside it: some bill in advance,
// others afterwards. A day after "vom" or "seit" is fixed, and so is the beginning of a longer time.
std::regex form_around(Date day)
{
    std::vector<std::string> words;
    for (const int count : {-1, 0, 1}) {
        const auto month = day.year() / day.month() / 1 + std::chrono::months(count);
        words.push_back(fmt::format(R"((?:{0})[. ]*{2}|0?{1}[./]{2})", MONTHS[unsigned(month.month()) - 1],
            unsigned(month.month()), int(month.year())));
    }
    return std::regex(R"(((?:\b(?:vom|seit|ab|since|from)|stand:?|beginn:?) |-)?(?:\d\d?\.){0,1}\b(?:)"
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
            const auto part = matched_part(collapse_blanks(line));
            for (std::sregex_iterator match(part.begin(), part.end(), form), end; match != end; ++match)
                if (!(*match)[1].matched)
                    found.insert(match->str());
        }
    return found;
}

// Those of the time when the series began that a later invoice still has.
Words find_former_words(const Json& first, const Json& next)
{
    const auto began = parse_date(document_date(first)), day = parse_date(document_date(next));
    if (!began || !day || (began->year() == day->year() && began->month() == day->month()))
        return {};
    const auto form = form_around(*began);
    Words both;
    std::ranges::set_intersection(
        find_words(first, form), find_words(next, form), std::inserter(both, both.end()));
    return both;
}

}

// Each draft of a series has the texts of its first invoice. What the last one was issued with is meant so.
Facts former_period_facts(const InvoiceAmongOthers& all)
{
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    const auto drafted = find_drafted_invoices(db, all.own.id);
    const auto own = std::ranges::find(drafted, all.own.id, &DraftedInvoice::id);
    const auto first = own == drafted.end()
        ? std::nullopt
        : all.repository.load_document(DocumentType::INVOICE, own->marked);
    auto words = first ? find_former_words(*first, all.invoice) : Words();
    if (words.empty())
        return {};
    const ArchiveRow* last = nullptr;
    for (const auto& each : drafted)
        if (const auto place = all.find(all.issued, each.id); place && each.marked == own->marked)
            if (const auto& row = all.rows[*place]; !last || row.date > last->date)
                last = &row;
    if (const auto before
        = last ? all.repository.load_document(DocumentType::INVOICE, last->id) : std::nullopt)
        for (const auto& meant : find_former_words(*first, *before))
            words.erase(meant);
    return words.empty()
        ? Facts()
        : Facts{
            fmt::format("Auf der Rechnung steht noch „{}“, wie in {}, mit der die Serie begann. Gilt sie für "
                        "eine andere Zeit, ändern Sie das bitte im Dokumenteditor.",
                fmt::join(words, "“, „"), own->marked)};
}

}
