/*
 * Puts together the German texts about templates and counters: the trial of one template, the next
 * number by type, and the sums of the counters. What is needed comes in as arguments and goes out
 * as a string; nothing is stored here. Sample numbers come from preview_template, and the types
 * follow the order of NUMBERED_TYPES.
 */
#include "ui/editor/dialogs/numbering_preview.h"

#include "foundation/settings/ui_texts.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace orvedo::ui {

namespace {

constexpr const char* VALUES_IN_ORDER[]
    = {"PREFIX", "YYYY", "YY", "MM", "DD", "CUSTOMER", "TOOL", "PROJECT", "STAGE", "COUNTER"};
constexpr size_t TOP_COUNT = 10;

using Sums = std::map<std::string, long long>;
using Ranking = std::vector<std::pair<std::string, long long>>;

Ranking highest(const Sums& sums)
{
    Ranking ranking(sums.begin(), sums.end());
    // The entries arrive in the map's key order and the sort is stable, so equal sums stay in
    // order of their names.
    std::ranges::stable_sort(ranking, std::greater(), &Ranking::value_type::second);
    // Without the minimum, a ranking shorter than TOP_COUNT would be padded with empty names and
    // zero sums.
    ranking.resize(std::min(ranking.size(), TOP_COUNT));
    return ranking;
}

template <class Entries>
std::string section(const char* title, const Entries& entries)
{
    auto text = fmt::format("\n{}:\n", title);
    for (const auto& [name, sum] : entries)
        text += fmt::format("  {}: {}\n", name, sum);
    return text;
}

}

std::string numbered_type_label(const std::string& doc_type)
{
    return ui_texts::t("dialog_numbering.label_" + doc_type);
}

std::string template_preview(
    const sales::Numbering& numbering, const std::string& text, const sales::NumberingContext& samples)
{
    if (text.empty())
        return {};
    auto preview = fmt::format("Template: {}\n\nBeispiel: {}\n\nVerfügbare Variablen:\n", text,
        numbering.preview_template(text, samples));
    for (const std::string name : VALUES_IN_ORDER) {
        const auto placeholder = "{" + name + "}";
        // Each name but COUNTER is run as a template of its own, so "{TOOL}" yields just that
        // sample's value.
        const auto value = name == "COUNTER" ? "XXX" : numbering.preview_template(placeholder, samples);
        preview += fmt::format("  {} → {}\n", placeholder, value);
    }
    return preview;
}

std::string next_numbers(const sales::Numbering& numbering, const NumberTemplates& templates,
    const sales::NumberingContext& samples)
{
    // An empty text padded with "=" to a width of 50 draws the line below the title.
    auto text = fmt::format("🔢 Generierte Nummern mit aktuellen Templates:\n{:=<50}\n\n", "");
    for (const std::string type : NUMBERED_TYPES) {
        const auto found = templates.find(type);
        if (found == templates.end() || found->second.empty())
            continue;
        // The samples are const, so each type works on a copy: with its own doc_type, and with no
        // stage unless it is an invoice.
        auto context = samples;
        context.doc_type = type;
        if (type != "invoice")
            context.stage.clear();
        text += fmt::format("📄 {}:\n   Template: {}\n   Resultat: {}\n\n", numbered_type_label(type),
            found->second, numbering.preview_template(found->second, context));
    }
    return text;
}

std::string counter_report(const sales::CounterStatistics& statistics)
{
    auto text = fmt::format(
        "📊 Counter-Statistiken\n{:=<30}\n\nGesamt-Counter: {}\n", "", statistics.total_counters);
    // Types that NUMBERED_TYPES does not name are left out, even when the statistics count them.
    Ranking by_type;
    for (const std::string type : NUMBERED_TYPES)
        if (const auto found = statistics.by_doc_type.find(type); found != statistics.by_doc_type.end())
            by_type.push_back(*found);
    text += section("Nach Dokumenttyp", by_type);
    // Read backwards, the sorted map gives the latest year first.
    text += section("Nach Jahr", Ranking(statistics.by_year.rbegin(), statistics.by_year.rend()));
    text += section("Top 10 Kunden", highest(statistics.by_customer));
    auto tools = highest(statistics.by_tool);
    std::erase_if(tools, [](const auto& tool) { return tool.first == "NOTOOL"; });
    return text + section("Top 10 Tools", tools);
}

}
