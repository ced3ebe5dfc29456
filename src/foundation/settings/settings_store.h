#pragma once

#include "foundation/settings/setting.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace orvedo {

inline constexpr int CURRENT_ONBOARDING_VERSION = 1;

struct SharedDbSettings {
    bool enabled = false;
    std::string db_path;
    int stale_minutes = 5;
    std::string mode = "SHARED_SINGLE_WRITER";
};

// One of the five operating modes, however it is written; the fallback for anything else.
std::string normalize_shared_db_mode(
    std::string_view mode, std::string_view fallback = "SHARED_SINGLE_WRITER");

// The content of a new settings file.
const Json& default_settings();
// What counts where the file says nothing, also of values that a new one does not hold.
const Json& fallback_settings();

// The user's settings in one JSON file, read and written by dot paths: `pdf.language`. Every call looks at
// the file as it is now, so that several stores over one file see and keep each other's changes; a store
// itself belongs to one thread. Reading never throws; writing throws std::system_error and then has changed
// nothing.
//
//     SettingsStore settings(get_config_path());
//     const auto language = settings.get(settings::PDF_LANGUAGE);
class SettingsStore {
public:
    using Changes = std::vector<std::pair<std::string, Json>>;

    // Creates the file with the defaults when it is missing.
    explicit SettingsStore(std::filesystem::path settings_path);

    const std::filesystem::path& settings_path() const { return settings_path_; }
    // What the user must know: the file could not be read or understood, so the defaults answer. Empty when
    // all is well.
    const std::string& problem() const { return problem_; }

    Json load_settings();
    Json get_all_settings() { return load_settings(); }

    template <class Value>
    Value get(const Setting<Value>& setting)
    {
        return setting.read(get_setting(setting.path));
    }
    template <class Value>
    void set(const Setting<Value>& setting, const std::type_identity_t<Value>& value)
    {
        set_setting(setting.path, value);
    }

    // An empty text counts as not set when a default is given.
    Json get_setting(std::string_view path, const Json& fallback = nullptr);
    void set_setting(std::string_view path, Json value);
    // Several changes in one write.
    void set_settings(const Changes& changes);

    std::string get_active_bundle() { return text("xr_bundle.active", "current"); }
    void set_active_bundle(const std::string& bundle) { set_setting("xr_bundle.active", bundle); }
    std::string get_xrechnung_last_export_dir() { return text("xrechnung.last_export_dir"); }
    void set_xrechnung_last_export_dir(const std::string& path);
    std::string get_pdf_theme();
    std::string get_gobd_backup_path();
    std::string get_last_backup_confirmed();

    SharedDbSettings get_shared_db_settings();
    // An unknown or empty mode keeps the current one; a disabled shared database is always LOCAL_SINGLE.
    void set_shared_db_settings(
        bool enabled, std::string_view db_path, int stale_minutes, std::string_view mode = {});

    Json get_onboarding_state();
    void save_onboarding_state(Json state);
    void mark_onboarding_completed();

    // Called by nothing yet: the program takes `get`, `set` and `set_settings`, and the names in
    // `named_settings.h`.
    void save_settings(Json settings);
    void reset_to_defaults();
    // Adds what the file lacks; what it holds stays.
    void merge_defaults();

    std::string get_output_dir() { return text("paths.output_dir"); }
    void set_output_dir(const std::string& path) { set_setting("paths.output_dir", path); }
    std::string get_logo_path() { return text("paths.logo_path"); }
    void set_logo_path(const std::string& path) { set_setting("paths.logo_path", path); }
    std::string get_language() { return text("ui.language"); }
    void set_language(const std::string& language) { set_setting("ui.language", language); }
    std::string get_generator_path() { return text("paths.generator_root"); }
    void set_generator_path(const std::string& path);
    std::string get_bundle_source() { return text("xr_bundle.source", "auto"); }
    // "auto", "appdata" or "project"; throws std::invalid_argument for anything else.
    void set_bundle_source(const std::string& source);
    bool should_auto_add_generator_to_path() { return flag("generator.auto_add_to_path"); }
    void set_auto_add_generator_to_path(bool on) { set_setting("generator.auto_add_to_path", on); }
    bool should_validate_generator_on_startup() { return flag("generator.validate_on_startup"); }
    void set_validate_generator_on_startup(bool on) { set_setting("generator.validate_on_startup", on); }
    std::string get_pdf_language();
    void set_pdf_language(const std::string& language);
    void set_pdf_theme(const std::string& theme);
    std::string get_pdf_export_path() { return text("pdf.export_path"); }
    void set_pdf_export_path(const std::string& path);
    void set_gobd_backup_path(const std::string& path);
    void set_last_backup_confirmed(const std::string& time);
    bool is_onboarding_completed();
    void reset_onboarding();

private:
    std::string text(std::string_view path, std::string_view fallback = {});
    void create_file();
    void set_logged(std::string_view path, const std::string& value, std::string_view message);
    template <class Change>
    void change_file(Change change);
    // Called by nothing yet: it serves what waits above.
    bool flag(std::string_view path);

    std::filesystem::path settings_path_;
    std::string problem_;
};

}
