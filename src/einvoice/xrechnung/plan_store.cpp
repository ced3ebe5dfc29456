/*
 * Loads invoice plans from JSON files and writes them back. The loader reads its index once, on
 * construction, so later changes to the index need a new loader. Each load_plan then settles a
 * name to one file and leaves the parsing to load_plan_file.
 */
#include "einvoice/xrechnung/plan_store.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

const Logger LOG("invoice_plans");

constexpr const char* FOLDER = "xml_generator/xsd_driven/plan/plans";

}

PlanLoader::PlanLoader(std::filesystem::path folder)
    : folder_(folder.empty() ? get_resource_path(FOLDER) : std::move(folder))
{
    const auto index = read_json_file(folder_ / "index.json");
    // A missing index is normal, and an unreadable one costs only a warning: plans can still be
    // found by their file names.
    if (!index.ok() && index.status != JsonFile::Status::missing)
        LOG.warning("Konnte index.json nicht laden: {}", index.error);
    index_ = object_at(index.value, "plans");
}

InvoicePlan PlanLoader::load_plan(const std::string& name) const
{
    // A path that names an existing file wins over the index and need not lie in the folder.
    if (const auto file = to_path(name); is_file(file))
        return load_plan_file(file);
    // A name that the index lacks, such as "basic", becomes "basic.json".
    const auto listed = text_or(as_text(get(index_, name)), name + ".json");
    // When nothing is resolved, the error is the same as for a missing file.
    const auto file = resolve_inside(folder_, listed);
    if (!file || !is_file(*file))
        throw std::runtime_error(
            fmt::format("Plan nicht gefunden: {}\nPlans Dir: {}", name, from_path(folder_)));
    return load_plan_file(*file);
}

InvoicePlan load_plan_file(const std::filesystem::path& file)
{
    const auto plan = read_json_file(file);
    if (!plan.ok())
        throw std::runtime_error(fmt::format("Plan nicht lesbar: {} ({})", from_path(file), plan.error));
    return parse_plan(plan.value);
}

void save_plan(const InvoicePlan& plan, const std::filesystem::path& file)
{
    write_json_file(file, to_json(plan));
}

}
