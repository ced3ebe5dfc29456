#pragma once

// Called by nothing yet: the program writes XML by `einvoice/xrechnung/generator.h`.

#include "einvoice/bundles/syntax.h"
#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::einvoice {

// Where each business term goes, as the pipeline has compiled it for one bundle and syntax.
struct CompiledPlanItem {
    std::string key;
    std::string bt;
    std::string group_id;
    std::string cardinality;
    std::string value_type;
    std::vector<std::string> aliases;
    Json targets_raw; // a list, or lists by syntax
    Json raw; // all that the file says

    Json targets_for_syntax(std::string_view syntax) const;
};

struct CompiledPlan {
    std::filesystem::path path;
    std::string created_at_utc;
    std::string bundle_id;
    std::string syntax; // empty when neither the file nor its name says
    std::string source_skeleton;
    std::string source_overlay;
    std::vector<CompiledPlanItem> items;
    Json raw; // the whole file
};

struct ExpectedPlan {
    std::string bundle_id; // empty: any
    std::string syntax;
};

// Throws AutogenContractError for a file that is incomplete or belongs to something else.
CompiledPlan load_compiled_plan(const std::filesystem::path& path, const ExpectedPlan& expected = {});

struct CompiledPlanTargets {
    size_t items_total = 0;
    size_t items_with_targets = 0;
    size_t targets_total = 0;
};
CompiledPlanTargets compiled_plan_target_stats(const CompiledPlan& plan, std::string_view syntax = "UBL");
// Throws AutogenContractError when fewer items have a place.
void require_targets(const CompiledPlan& plan, std::string_view syntax, size_t min_items_with_targets = 1);

}
