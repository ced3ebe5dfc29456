/*
 * Answers where databases, artifacts and attachments lie, from the active binding context and,
 * where that says nothing, from the "shared_db" block of the settings. Nothing is cached: each
 * call takes the context or reads the file again, so an answer can change between two calls. Some
 * getters create the folder that they return. The last functions judge paths that come from
 * elsewhere, comparing names first so that a foreign server is not asked needlessly.
 */
#include "foundation/settings/mode_paths.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

// is_failclosed_db recognises the database by this file name alone, so no real database may bear
// it.
constexpr const char* FAILCLOSED_DB = "failclosed_runtime.db";

struct ConfiguredMode {
    std::string operating_mode = LOCAL_SINGLE;
    std::string db_path;

    // The modes in which the configured database itself is worked on; team checkout and team
    // service are not among them.
    bool shared_live() const
    {
        return operating_mode == SHARED_TEAM || operating_mode == SHARED_SINGLE_WRITER;
    }
};

ConfiguredMode read_configured_mode()
{
    const auto block = read_shared_db_settings_raw();
    const auto mode = to_upper(trimmed_at(block, "mode"));
    ConfiguredMode configured{.db_path = trimmed_at(block, "db_path")};
    // The service mode needs neither the flag nor a path. The others need both, else the mode
    // stays LOCAL_SINGLE. With enabled = true, a path and an empty or unknown mode the result is
    // SHARED_SINGLE_WRITER.
    if (mode == TEAM_SERVICE_MODE)
        configured.operating_mode = mode;
    else if (flag_at(block, "enabled") && !configured.db_path.empty())
        configured.operating_mode
            = mode == TEAM_CHECKOUT_MODE || mode == SHARED_TEAM ? mode : SHARED_SINGLE_WRITER;
    return configured;
}

fs::path resolved(const fs::path& path)
{
    return expand_path(from_path(path));
}

// A folder in the place of a share that is gone would keep it from coming back, and look like a share without
// locks: there, what it is to lie in must exist.
bool try_create(const fs::path& folder)
{
    // A folder that exists already is no error, so the result is true for it as well.
    std::error_code error;
    if (is_inside(folder, get_appdata_root()))
        fs::create_directories(folder, error);
    else
        fs::create_directory(folder, error);
    return !error;
}

bool is_named_below(const fs::path& path, const fs::path& folder)
{
    // Compares whole path elements, without touching a disk: "/data/art" is not above
    // "/data/artifacts/x", though the text begins alike.
    const auto [rest, unused] = std::mismatch(folder.begin(), folder.end(), path.begin(), path.end());
    return rest == folder.end();
}

fs::path team_checkout_base()
{
    return get_data_dir() / "team_checkout";
}

}

Json read_shared_db_settings_raw()
{
    // Goes past SettingsStore, whose constructor would create a missing file.
    return object_at(read_json_file(get_config_path()).value, "shared_db");
}

std::string get_operating_mode()
{
    return read_configured_mode().operating_mode;
}

std::string get_artifact_storage_mode()
{
    const auto configured = read_configured_mode();
    // Checkout and service modes are reported as LOCAL_SINGLE here, unlike in get_operating_mode.
    return configured.shared_live() ? configured.operating_mode : LOCAL_SINGLE;
}

std::optional<fs::path> get_shared_db_path_optional()
{
    const auto configured = read_configured_mode();
    if (!configured.shared_live())
        return std::nullopt;
    return expand_path(configured.db_path);
}

fs::path get_team_checkout_root(std::string_view db_id)
{
    // The id comes out of somebody else's database.
    auto root = team_checkout_base() / to_path(safe_segment(db_id));
    // The result is ignored: the path is returned even if the folder could not be made, and the
    // failure shows when the folder is used. The getters below that build on this one create the
    // folder too.
    try_create(root);
    return root;
}

fs::path get_team_checkout_state_path(std::string_view db_id)
{
    return get_team_checkout_root(db_id) / "checkout_state.json";
}

fs::path get_team_checkout_db_path(std::string_view db_id)
{
    return get_team_checkout_root(db_id) / "working.db";
}

fs::path get_team_checkout_dirty_journal_path(std::string_view db_id)
{
    return get_team_checkout_root(db_id) / "dirty_journal.db";
}

fs::path get_team_checkout_artifacts_root(std::string_view db_id)
{
    auto root = get_team_checkout_root(db_id) / "artifacts";
    try_create(root);
    return root;
}

fs::path get_team_checkout_attachments_root(std::string_view db_id)
{
    auto root = get_team_checkout_root(db_id) / "attachments";
    // Throws when the folder cannot be created, while the artifacts folder above is returned
    // regardless.
    fs::create_directories(root);
    return root;
}

fs::path get_failclosed_db_path(std::string_view db_id)
{
    // Only names the place; no folder is created.
    return team_checkout_base() / "blocked_runtime" / to_path(safe_segment(db_id, "unbound")) / FAILCLOSED_DB;
}

bool is_failclosed_db(const fs::path& db_path)
{
    return db_path.filename() == FAILCLOSED_DB;
}

fs::path get_artifact_db_path()
{
    if (auto bound = get_active_context().db_path; !bound.empty())
        return bound; // as the binding has found it: to look again, the share would have to answer
    // Without a binding: the configured shared database, else this PC's own.
    return get_shared_db_path_optional().value_or(get_db_path());
}

fs::path get_artifacts_root()
{
    const auto context = get_active_context();
    // The bound folder is taken only if it exists or can be made. When a share is gone, the search
    // goes on with the steps below.
    if (!context.artifacts_root.empty())
        if (auto root = resolved(context.artifacts_root); try_create(root))
            return root;
    // In a checkout the artifacts lie beside the bound database. This comes before the settings,
    // which name no shared database for that mode.
    if (context.operating_mode == TEAM_CHECKOUT_MODE && !context.db_path.empty())
        return resolved(context.db_path).parent_path() / "artifacts";
    if (const auto shared = get_shared_db_path_optional())
        return shared->parent_path() / "artifacts";
    return get_data_dir() / "artifacts";
}

fs::path get_document_attachments_root()
{
    const auto context = get_active_context();
    auto root = get_data_dir() / "document_attachments";
    // An empty mode counts as not local too; get_artifact_db_path then decides from the settings
    // or falls back to this PC's database.
    if (to_upper(trimmed(context.operating_mode)) != LOCAL_SINGLE)
        root = get_artifact_db_path().parent_path() / "document_attachments";
    try_create(root);
    return root;
}

// No look at the share: it may hang, and the window asks.
std::vector<fs::path> get_asset_roots()
{
    const auto own = get_data_dir();
    // Without a binding the parent of an empty path is empty, and only the own folder remains.
    const auto bound = get_active_context().artifacts_root.parent_path();
    return bound.empty() || bound == own ? std::vector{own} : std::vector{bound, own};
}

bool leads_into(const fs::path& path, const fs::path& folder)
{
    if (path.empty() || folder.empty())
        return false;
    const auto named = platform::absolute_path(path);
    // The folder is tried both as written and resolved, since the path may use either spelling.
    // is_inside comes last: it is reached only when the names already fit.
    return (is_named_below(named, platform::absolute_path(folder)) || is_named_below(named, resolved(folder)))
        && is_inside(path, folder);
}

bool is_own_path(const fs::path& path)
{
    const auto context = get_active_context();
    std::vector<fs::path> folders{get_appdata_root(), context.artifacts_root, context.attachments_root};
    // For a database "/team/data/x.db" this adds the three folders in "/team/data" and also
    // "/team/pdf". A database that is not set has an empty parent and is skipped; otherwise
    // relative folders would get into the list.
    for (const auto& database : {context.db_path, context.working_db_path, context.summary.db_path})
        if (const auto folder = database.parent_path(); !folder.empty())
            folders.insert(folders.end(),
                {folder / "artifacts", folder / "document_attachments", folder / "assets",
                    folder.parent_path() / "pdf"});
    // Context folders that are not set may stay in the list, because leads_into answers false for
    // an empty folder.
    return std::ranges::any_of(folders, [&](const fs::path& folder) { return leads_into(path, folder); });
}

bool is_strange_server(const fs::path& path)
{
    // Both spellings of a server path, with backslashes or slashes, begin with "//" after the
    // replacement. A local path ends here without the costlier is_own_path.
    return replace_all(from_path(path), "\\", "/").starts_with("//") && !is_own_path(path);
}

std::optional<fs::path> find_checkout_file(std::string_view folder, std::string_view rel_path)
{
    const auto context = get_active_context();
    if (context.operating_mode != TEAM_CHECKOUT_MODE)
        return std::nullopt;
    // The working copy comes first, so its file wins when both places have one.
    for (const auto& database : {context.working_db_path, context.summary.db_path}) {
        const auto file = resolve_inside(database.parent_path() / to_path(folder), rel_path);
        // An unset database has an empty parent, which would make the search relative to the
        // current folder; such a hit is rejected here.
        if (!database.empty() && file && is_file(*file))
            return file;
    }
    return std::nullopt;
}

}
