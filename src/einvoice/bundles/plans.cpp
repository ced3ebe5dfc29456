/*
 * Builds JSON plans for UBL and CII from the list of terms, checks a plan against that list and
 * compares the plans of two bundles. The list becomes a skeleton and an overlay, which
 * compile_plan joins by each field's key. fill_targets changes the overlay in place, so it has to
 * run before compile_plan, which copies the targets out. compare_plans and read_legacy_paths stand
 * apart from this path and work on plans passed in. Results are returned as values; no file is
 * written here.
 */
#include "einvoice/bundles/plans.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>
#include <map>
#include <set>

namespace orvedo::einvoice {

namespace {

// Puts terms without a readable number behind the numbered ones, as long as real numbers stay
// below it.
constexpr int WITHOUT_NUMBER = 10000;

// 9 for "BT-9", so that BT-10 follows it.
int term_number(const std::string& term)
{
    const auto hyphen = term.find('-');
    int number = WITHOUT_NUMBER;
    // from_chars leaves the number untouched when no digits follow the hyphen, so "BT-X" keeps
    // 10000. It stops at the first character that is no digit: "BT-31-1" gives 31.
    if (hyphen != std::string::npos)
        std::from_chars(term.data() + hyphen + 1, term.data() + term.size(), number);
    return number;
}

const char* key_of(Syntax syntax)
{
    return syntax == Syntax::UBL ? "ubl" : "cii";
}

// Anything but an array becomes an empty one; a single text is dropped, not wrapped.
Json list_or_empty(const Json& value)
{
    return value.is_array() ? value : Json::array();
}

// --- comparison

struct Node {
    std::string occurs;
    size_t place = 0;
};

// Of entries with the same key the first stays, yet place counts on past the repeated one: for the
// keys a, a, b the node b has place 2, its position in the list.
std::map<std::string, Node> nodes_of(const Json& skeleton)
{
    std::map<std::string, Node> nodes;
    size_t place = 0;
    for (const auto& field : list_at(skeleton, "fields"))
        nodes.try_emplace(text_at(field, "key"), Node{text_at(field, "cardinality"), place++});
    return nodes;
}

std::string list_section(const char* title, const std::vector<std::string>& items, size_t shown)
{
    auto text = fmt::format("### {} (n={})\n\n", title, items.size());
    if (items.empty())
        text += "_Keine Änderungen._\n";
    for (size_t i = 0; i < std::min(shown, items.size()); ++i)
        text += fmt::format("- `{}`\n", items[i]);
    if (items.size() > shown)
        text += fmt::format("- … (gekürzt, zeige nur {})\n", shown);
    return text + "\n";
}

std::string where(const BundlePlans& from, const BundlePlans& to, const std::string& file)
{
    const auto line = [&](const char* caption, const BundlePlans& plans) {
        const auto path = plans.folder / file;
        return fmt::format(
            "- {} `{}` exists={}\n", caption, from_path(path), is_file(path) ? "True" : "False");
    };
    return line("from:", from) + line("to:  ", to) + "\n";
}

// A path that stays can be listed twice, once for its cardinality and once as moved. The lists are
// sorted by path, since both maps are.
std::string compare_skeletons(
    const BundlePlans& old_plans, const BundlePlans& new_plans, const std::string& syntax, size_t shown)
{
    const auto& from = get(old_plans.skeletons, syntax);
    const auto& to = get(new_plans.skeletons, syntax);
    const auto file = fmt::format("plan_skeleton_{}.json", syntax);
    if (!from.is_object() || !to.is_object())
        return fmt::format("## {}\n\n⚠️ Skeleton-Datei fehlt.\n\n", syntax)
            + where(old_plans, new_plans, file);
    const auto old_nodes = nodes_of(from);
    const auto new_nodes = nodes_of(to);
    std::vector<std::string> added, removed, occurs, moved;
    for (const auto& [path, node] : new_nodes) {
        const auto old = old_nodes.find(path);
        if (old == old_nodes.end()) {
            added.push_back(path);
            continue;
        }
        if (old->second.occurs != node.occurs)
            occurs.push_back(fmt::format("{} | {} -> {}", path, old->second.occurs, node.occurs));
        // Places are absolute, so one new entry at the front moves all that follow: the old first
        // one shows as "#0 -> #1".
        if (old->second.place != node.place)
            moved.push_back(fmt::format("{} | #{} -> #{}", path, old->second.place, node.place));
    }
    for (const auto& [path, node] : old_nodes)
        if (!new_nodes.contains(path))
            removed.push_back(path);
    return fmt::format("## {0}\n\n- Skeleton from: `{1}` (nodes={2})\n- Skeleton to:   `{1}` (nodes={3})\n\n",
               syntax, file, old_nodes.size(), new_nodes.size())
        + list_section("Added paths", added, shown) + list_section("Removed paths", removed, shown)
        + list_section("Cardinality/Occurs changed", occurs, shown)
        + list_section("Order moved", moved, shown);
}

std::string compare_overlays(const BundlePlans& old_plans, const BundlePlans& new_plans)
{
    const auto& from = old_plans.overlay;
    const auto& to = new_plans.overlay;
    const std::string heading = "## mapping_overlay.json\n\n";
    if (!from.is_object() || !to.is_object())
        return heading + "⚠️ mapping_overlay.json fehlt.\n\n"
            + where(old_plans, new_plans, "mapping_overlay.json");
    if (from == to)
        return heading + "✅ Keine Änderungen (JSON identisch).\n";
    // Compares the names of the top level alone, so a change inside "mapping" is announced with
    // both counts at 0.
    const auto only_in = [](const Json& one, const Json& other) {
        return std::ranges::count_if(
            one.items(), [&](const auto& item) { return !other.contains(item.key()); });
    };
    return heading
        + fmt::format(
            "⚠️ Änderungen erkannt.\n\n- Added top-level keys: {}\n- Removed top-level keys: {}\n",
            only_in(to, from), only_in(from, to));
}

// The path is taken by value, so what an element appends reaches its descendants but not its
// siblings. An element without qname adds nothing to the path, yet its children are still visited.
void collect_legacy(
    std::map<std::string, std::vector<std::string>>& paths, const Json& element, std::string path)
{
    const auto name = trimmed_at(element, "qname");
    if (!name.empty())
        path += (path.empty() ? "" : "/") + name;
    // With "Invoice" above "ID" and the reference "1" or "bt-1", the path "Invoice/ID" goes under
    // "BT-1", once per term.
    if (auto term = to_upper(trimmed_at(element, "bt_reference")); !term.empty() && !name.empty()) {
        auto& known = paths[term.starts_with("BT-") ? term : "BT-" + term];
        if (std::ranges::find(known, path) == known.end())
            known.push_back(path);
    }
    // One of the two lists is read, never both: "children" counts when "elements" is empty.
    for (const auto& child : list_at(element, is_empty(get(element, "elements")) ? "children" : "elements"))
        collect_legacy(paths, child, path);
}

}

// Sorts a copy. Terms with equal numbers, or with none, go by key as text; if the keys are equal
// too, the catalog's order stays.
std::vector<Json> sorted_fields(const Json& catalog)
{
    const auto& fields = list_at(catalog, "fields");
    std::vector<Json> sorted(fields.begin(), fields.end());
    std::ranges::stable_sort(sorted, {}, [](const Json& field) {
        return std::pair(term_number(text_at(field, "spec_ref.bt")), text_at(field, "key"));
    });
    return sorted;
}

// The syntax merely labels the result: the fields are the same for UBL and CII. Their differences
// are held in the overlay's targets.
Json build_skeleton(const Json& catalog, Syntax syntax)
{
    auto fields = Json::array();
    for (const auto& field : sorted_fields(catalog)) {
        auto entry = Json::object();
        for (const auto* key : {"key", "group_id", "type", "cardinality"})
            entry[key] = get(field, key);
        for (const auto* key : {"required_in", "forbidden_in"})
            entry[key] = list_or_empty(get(field, key));
        entry["spec_ref"] = get(field, "spec_ref");
        entry["codelist_ref"] = get(field, "codelist_ref");
        entry["aliases"] = list_or_empty(get(field, "aliases"));
        fields.push_back(std::move(entry));
    }
    return {{"meta",
                {{"source_catalog_id", get_path(catalog, "meta.id")},
                    {"source_catalog_version", get_path(catalog, "meta.version")},
                    {"spec", get_path(catalog, "meta.spec")},
                    {"spec_version", get_path(catalog, "meta.spec_version")}}},
        {"syntax", to_text(syntax)}, {"fields", std::move(fields)}};
}

Json build_overlay(const Json& catalog)
{
    // An object by key, for the lookup in compile_plan. If the catalog repeats a key, the later
    // field in sorted order replaces the earlier.
    auto mapping = Json::object();
    for (const auto& field : sorted_fields(catalog))
        mapping[text_at(field, "key")] = {{"aliases", list_or_empty(get(field, "aliases"))},
            {"targets",
                {{"ubl", list_or_empty(get_path(field, "targets.ubl"))},
                    {"cii", list_or_empty(get_path(field, "targets.cii"))}}},
            {"transform", nullptr}, {"notes", ""}, {"spec_ref", get(field, "spec_ref")}};
    return {{"meta",
                {{"source_catalog", get_path(catalog, "meta.id")},
                    {"catalog_version", get_path(catalog, "meta.version")}}},
        {"mapping", std::move(mapping)}};
}

size_t fill_targets(Json& overlay, const Json& rule_targets, Syntax syntax)
{
    size_t filled = 0;
    for (auto& entry : overlay["mapping"]) {
        const auto term = text_at(entry, "spec_ref.bt");
        // The index creates a missing list as null, which counts as empty just like []. Targets
        // that are already there stay: the rules fill gaps and replace nothing.
        auto& targets = entry["targets"][key_of(syntax)];
        if (!targets.empty() || !rule_targets.contains(term))
            continue;
        // A rule may give one target or a list; "a" is stored as ["a"], since compile_plan drops
        // what is no array.
        targets = rule_targets[term].is_array() ? rule_targets[term] : Json::array({rule_targets[term]});
        ++filled;
    }
    return filled;
}

// The skeleton decides which items there are and in what order; overlay entries with other keys
// are left out without notice. Aliases of the overlay replace the skeleton's as a whole, unless
// they are empty.
Json compile_plan(const Json& skeleton, const Json& overlay, Syntax syntax)
{
    auto items = Json::array();
    for (const auto& field : list_at(skeleton, "fields")) {
        const auto& entry = get(get(overlay, "mapping"), text_at(field, "key"));
        const auto& aliases = list_at(entry, "aliases");
        items.push_back({{"key", get(field, "key")},
            {"aliases", aliases.empty() ? list_or_empty(get(field, "aliases")) : aliases},
            {"targets", list_or_empty(get(get(entry, "targets"), key_of(syntax)))},
            {"transform", get(entry, "transform")}, {"notes", text_at(entry, "notes")},
            {"spec_ref", get(field, "spec_ref")}, {"group_id", get(field, "group_id")},
            {"type", get(field, "type")}, {"cardinality", get(field, "cardinality")}});
    }
    return {{"syntax", to_text(syntax)}, {"items", std::move(items)}};
}

// "Missing" is meant from the plan's side: a key that the catalog lacks. Catalog terms that the
// plan leaves out are not reported, and a plan without items passes.
ContractCheck check_plan(const Json& catalog, const Json& plan, const std::filesystem::path& catalog_file,
    const std::filesystem::path& plan_file)
{
    std::map<std::string, std::string> known; // by lower case
    for (const auto& field : list_at(catalog, "fields"))
        known.try_emplace(to_lower(text_at(field, "key")), text_at(field, "key"));
    std::set<std::string> seen, missing, mismatched, repeated;
    // Counts go by items, the sets by distinct text: a key that stands three times in the plan
    // adds 2 to repeated_count and one line to the report.
    size_t missing_count = 0, mismatched_count = 0, repeated_count = 0;
    for (const auto& item : list_at(plan, "items")) {
        const auto key = text_at(item, "key");
        // Case matters here, so "Id" beside "id" is no duplicate. A repeated item still goes
        // through the checks below and may count there as well.
        if (!seen.insert(key).second) {
            repeated.insert(key);
            ++repeated_count;
        }
        const auto found = known.find(to_lower(key));
        if (found == known.end()) {
            missing.insert("`" + key + "`");
            ++missing_count;
        } else if (found->second != key) {
            mismatched.insert(fmt::format("`{}` → expected `{}`", key, found->second));
            ++mismatched_count;
        }
    }
    const bool ok = missing_count + mismatched_count + repeated_count == 0;
    auto report
        = fmt::format("# Contract Check ({})\n\n- Created (UTC): {}\n- Catalog: `{}`\n- Plan: `{}`\n\n"
                      "## Summary\n- Plan items: **{}**\n- Missing keys: **{}**\n- Case mismatches: **{}**\n"
                      "- Duplicate keys: **{}**\n\n",
            text_at(plan, "syntax", "UNKNOWN"), replace_all(utc_now_iso(), "Z", "+00:00"),
            from_path(catalog_file), from_path(plan_file), list_at(plan, "items").size(), missing_count,
            mismatched_count, repeated_count);
    const auto add = [&](const char* heading, const std::set<std::string>& lines) {
        if (lines.empty())
            return;
        report += fmt::format("## {}\n", heading);
        for (const auto& line : lines)
            report += fmt::format("- {}\n", line);
        report += "\n";
    };
    add("Missing Keys (not found in Field Catalog)", missing);
    add("Case Mismatches", mismatched);
    add("Duplicates in Plan", repeated);
    return {ok, report + "## Result\n" + (ok ? "✅ OK\n" : "❌ FAILED\n")};
}

std::string compare_plans(const BundlePlans& from, const BundlePlans& to, size_t shown)
{
    // The last part of each folder serves as the bundle's name, so the path must not end in a
    // separator, or the name is empty. The 19 characters keep the time down to its seconds.
    auto report = fmt::format("# Delta Report\n\n- generated_at: `{}`\n- from: `{}`\n- to:   `{}`\n"
                              "- autogen_root: `{}`\n\n---\n\n",
        local_now_iso().substr(0, 19), from_path(from.folder.filename()), from_path(to.folder.filename()),
        from_path(to.folder.parent_path()));
    for (const auto* syntax : {"UBL", "CII"})
        report += compare_skeletons(from, to, syntax, shown);
    return report + "---\n\n" + compare_overlays(from, to);
}

// Gives an object from term to list of paths. The map sorts terms as text, so "BT-10" stands
// before "BT-9", unlike in sorted_fields.
Json read_legacy_paths(const Json& plan)
{
    std::map<std::string, std::vector<std::string>> paths;
    for (const auto& element : list_at(plan, "elements"))
        collect_legacy(paths, element, {});
    return paths;
}

}
