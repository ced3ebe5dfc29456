/*
 * Reads the JSON file of a compiled plan into items that each tell where a term goes, and turns
 * away a file that is incomplete or made for something else. The loader checks the file, its meta
 * texts and the caller's expectations before it reads a single item, so a refusal hands out
 * nothing half loaded. An item keeps its targets as the file has them, and the list for one syntax
 * is picked anew on each call. The statistics and the minimum check go through that same choice,
 * so they count what a caller asking for that syntax would get.
 */
#include "einvoice/xrechnung/compiled_plan.h"

#include "einvoice/bundles/contract.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

const Logger LOG("compiled_plan");

// The entry in the file comes first and the file's name is only the fallback:
// plan_compiled_UBL.json without meta.syntax counts as UBL. With neither the result is empty,
// which load_compiled_plan accepts for whatever syntax is expected.
std::string syntax_of(const Json& file, const std::filesystem::path& path)
{
    const auto name = to_lower(from_path(path.filename()));
    const auto* in_name = name.find("_ubl") != std::string::npos ? "UBL"
        : name.find("_cii") != std::string::npos                 ? "CII"
                                                                 : "";
    return text_or(text_at(file, "meta.syntax"), in_name);
}

std::vector<std::string> aliases_of(const Json& entry)
{
    std::vector<std::string> aliases;
    for (const auto& alias : list_at(entry, "aliases"))
        if (!alias.is_null())
            aliases.push_back(as_text(alias));
    return aliases;
}

}

Json CompiledPlanItem::targets_for_syntax(std::string_view syntax) const
{
    // A plain list holds for whatever syntax is asked; anything else that is not an object means
    // no targets.
    if (!targets_raw.is_object())
        return targets_raw.is_array() ? targets_raw : Json::array();
    // Tried as asked, then in capitals, then in small letters. A key whose value is not a list is
    // passed over, so a later spelling can still match.
    for (const auto& key : {std::string(syntax), to_upper(syntax), to_lower(syntax)})
        if (const auto& list = get(targets_raw, key); list.is_array())
            return list;
    // Without a matching key a lone list is taken, whatever its key says. With two or more lists
    // the choice would be arbitrary, so the answer is an empty list.
    const auto is_list = [](const Json& value) { return value.is_array(); };
    return std::ranges::count_if(targets_raw, is_list) == 1 ? *std::ranges::find_if(targets_raw, is_list)
                                                            : Json::array();
}

CompiledPlan load_compiled_plan(const std::filesystem::path& path, const ExpectedPlan& expected)
{
    if (!is_file(path))
        throw AutogenContractError("Compiled-Plan fehlt: " + from_path(path));
    auto file = read_json_file(path);
    if (!file.ok())
        throw AutogenContractError("Compiled-Plan ist nicht lesbar: " + file.error);
    CompiledPlan plan{path, text_at(file.value, "meta.created_at_utc"), text_at(file.value, "meta.bundle_id"),
        syntax_of(file.value, path), text_at(file.value, "meta.source_skeleton"),
        text_at(file.value, "meta.source_overlay"), {}, {}};
    if (plan.created_at_utc.empty() || plan.bundle_id.empty())
        throw AutogenContractError("plan_compiled_*.json ist unvollständig (meta.created_at_utc oder "
                                   "meta.bundle_id fehlt). Pfad: "
            + from_path(path));
    // Objects only when both sides say something and differ: an empty expectation means any, and a
    // file that is silent on the point passes.
    const auto require = [&](const char* what, const std::string& wanted, const std::string& got) {
        if (!wanted.empty() && !got.empty() && wanted != got)
            throw AutogenContractError(fmt::format(
                "{}\n  Expected: {}\n  Got:      {}\n  File:     {}", what, wanted, got, from_path(path)));
    };
    require("Compiled-Plan Syntax passt nicht.", to_upper(expected.syntax), to_upper(plan.syntax));
    require("Compiled-Plan bundle_id passt nicht zur erwarteten Bundle-Version.", expected.bundle_id,
        plan.bundle_id);
    if (!get(file.value, "items").is_array())
        throw AutogenContractError(
            "plan_compiled_*.json hat kein 'items' Array (oder falsches Format). Pfad: " + from_path(path));
    // Entries without a key are dropped without a message, so the plan may hold fewer items than
    // the file has entries.
    for (const auto& entry : file.value["items"])
        if (auto key = trimmed_at(entry, "key"); !key.empty())
            plan.items.push_back(
                {std::move(key), text_or(text_at(entry, "bt"), text_at(entry, "spec_ref.bt")),
                    text_at(entry, "group_id"), text_at(entry, "cardinality"), text_at(entry, "type"),
                    aliases_of(entry), get(entry, "targets"), entry});
    // Moved only now, since the items above were read from it.
    plan.raw = std::move(file.value);
    LOG.info("Compiled-Plan geladen: {} | bundle_id={} | items={}", from_path(path.filename()),
        plan.bundle_id, plan.items.size());
    return plan;
}

CompiledPlanTargets compiled_plan_target_stats(const CompiledPlan& plan, std::string_view syntax)
{
    CompiledPlanTargets stats{.items_total = plan.items.size()};
    for (const auto& item : plan.items) {
        const auto targets = item.targets_for_syntax(syntax).size();
        // The comparison adds 0 or 1: three items with 2, 0 and 1 targets give 3 items, 2 with
        // targets and 3 targets.
        stats.items_with_targets += targets > 0;
        stats.targets_total += targets;
    }
    return stats;
}

void require_targets(const CompiledPlan& plan, std::string_view syntax, size_t min_items_with_targets)
{
    const auto found = compiled_plan_target_stats(plan, syntax).items_with_targets;
    // A minimum of 0 can never fail, as the count is unsigned.
    if (found < min_items_with_targets)
        throw AutogenContractError(fmt::format(
            "Compiled-Plan ist (noch) nicht generatorfähig: Es sind keine 'targets' befüllt.\n"
            "Das ist KEIN XML-Generator-Fehler, sondern ein fehlender Autogen-Schritt (Target-Resolver).\n\n"
            "Datei: {}\nStats: items_total={} items_with_targets={}\n\n"
            "Nächster Schritt: Autogen muss pro Spec-Key mindestens ein UBL-Ziel (XPath/QName) erzeugen und "
            "in plan_compiled_UBL.json eintragen.",
            from_path(plan.path), plan.items.size(), found));
}

}
