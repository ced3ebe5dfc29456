/*
 * Gives exports their surroundings: progress and cancelling while they run, a fixed set of sources
 * at the start, and a default place for the result. Cancelling travels as an exception from report
 * or check_cancelled, so it ends the work from any depth.
 */
#include "exports/runs/export_job.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/time.h"
#include "platform/file.h"

namespace orvedo::exports {

void ExportJob::report(const std::string& what, size_t done, size_t total) const
{
    // Cancelling is checked first, so a stopped export shows no further progress. A total of zero
    // counts as a share of 0.0 and avoids the division.
    check_cancelled();
    if (progress)
        progress(what, total ? static_cast<double>(done) / static_cast<double>(total) : 0.0);
}

void ExportJob::check_cancelled() const
{
    if (cancelled && cancelled())
        throw ExportCancelled();
}

ExportSource open_export_source(std::shared_ptr<database::SQLiteStore> store,
    std::shared_ptr<sales::SalesRepository> documents, bool may_write)
{
    ExportSource source{.store = std::move(store),
        .documents = std::move(documents),
        .artifact_roots = {get_artifacts_root()},
        .attachments_root = get_document_attachments_root(),
        .settings = SettingsStore(get_config_path()).get_all_settings(),
        .may_write = may_write};
    // A team checkout may still have its files beside one of its databases.
    const auto binding = get_active_context();
    // These folders are appended, so the current artifacts root stays first.
    if (binding.operating_mode == TEAM_CHECKOUT_MODE)
        for (const auto& database : {binding.working_db_path, binding.db_path})
            if (!database.empty())
                source.artifact_roots.push_back(database.parent_path() / "artifacts");
    return source;
}

std::filesystem::path get_default_export_dir(const Json& settings)
{
    for (const char* setting : {"default_export_dir", "paths.output_dir", "pdf.export_path"}) {
        const auto text = trimmed_at(settings, setting);
        const auto folder = text.empty() ? std::filesystem::path() : expand_path(text);
        // Only the parent has to exist, so the folder itself may still have to be made. The error
        // code keeps an unreachable drive from throwing; the next setting is tried instead.
        std::error_code error;
        // A folder of another computer's drive would be made somewhere else.
        if (platform::is_absolute_path(folder) && std::filesystem::is_directory(folder.parent_path(), error))
            return folder;
    }
    return get_exports_root();
}

std::filesystem::path usual_target(const Json& settings, const std::string& begin)
{
    return get_default_export_dir(settings) / to_path(begin + file_stamp() + ".csv");
}

}
