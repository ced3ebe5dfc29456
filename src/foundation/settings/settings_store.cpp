/*
 * Reads and writes the settings file as one JSON object, with typed getters and setters on top.
 * The store keeps no copy of the settings: each getter reads the file through load_settings, and
 * each setter goes through change_file, which reads, changes and writes under one lock. The only
 * state besides the path is problem_, the message about the last failed reading. Reading falls
 * back to the defaults and does not throw for a bad file, while a failed writing is logged and
 * passed on to the caller.
 */
#include "foundation/settings/settings_store.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <stdexcept>
#include <system_error>

namespace orvedo {

namespace {

const Logger LOG("settings_store");

constexpr const char* VALID_SHARED_DB_MODES[]
    = {LOCAL_SINGLE, SHARED_SINGLE_WRITER, SHARED_TEAM, TEAM_CHECKOUT_MODE, TEAM_SERVICE_MODE};

// Settings that are readable JSON and an object; anything else in the file is damage.
JsonFile read_settings(const std::filesystem::path& path)
{
    auto file = read_json_file(path);
    if (file.ok() && !file.value.is_object()) {
        // Reported as damaged and not merely as empty, so that change_file puts the file aside
        // before it writes a new one.
        LOG.warning("settings.json enthält kein Dict - verwende Defaults");
        return {JsonFile::Status::damaged, {}, "kein JSON-Objekt"};
    }
    return file;
}

// The value at the path, or a null pointer. A stored null is a value.
const Json* find(const Json& settings, std::string_view path)
{
    const Json* value = &settings;
    // Goes down one level per key: "pdf.theme" looks up "pdf" and then "theme" in it. The pointer
    // leads into the caller's object and is valid only as long as that lives.
    for (const auto& key : split(path, ".")) {
        if (is_missing(*value, key))
            return nullptr;
        value = &value->at(key);
    }
    return value;
}

// The overlay wins, and objects on both sides are merged key by key: {"a":{"x":1,"y":2}} with
// {"a":{"y":3}} gives {"a":{"x":1,"y":3}}. Arrays are replaced as a whole, and a null in the
// overlay wins as well.
Json merged(Json base, const Json& overlay)
{
    for (const auto& [key, value] : overlay.items()) {
        // contains has to come first, since base[key] would insert a missing key.
        const bool both_objects = base.contains(key) && base[key].is_object() && value.is_object();
        base[key] = both_objects ? merged(base[key], value) : value;
    }
    return base;
}

}

std::string normalize_shared_db_mode(std::string_view mode, std::string_view fallback)
{
    // The first valid name wins: the mode, then the fallback, then SHARED_SINGLE_WRITER. Case and
    // surrounding blanks do not matter.
    for (const auto& candidate : {to_upper(trimmed(mode)), to_upper(trimmed(fallback))})
        if (std::find(std::begin(VALID_SHARED_DB_MODES), std::end(VALID_SHARED_DB_MODES), candidate)
            != std::end(VALID_SHARED_DB_MODES))
            return candidate;
    return SHARED_SINGLE_WRITER;
}

SettingsStore::SettingsStore(std::filesystem::path settings_path) : settings_path_(std::move(settings_path))
{
    std::filesystem::create_directories(settings_path_.parent_path());
    std::error_code error;
    // Called for its side effect of creating the file. With an error it is unknown whether the
    // file exists, so nothing is created.
    if (!std::filesystem::exists(settings_path_, error) && !error)
        load_settings();
}

Json SettingsStore::load_settings()
{
    // Also held during create_file, which takes no lock of its own.
    const auto lock = lock_file_changes(settings_path_);
    auto file = read_settings(settings_path_);
    // Clears the problem, so that a successful reading ends it, and keeps the former text for the
    // comparison below.
    const auto former_problem = std::exchange(problem_, {});
    if (file.ok())
        return std::move(file.value);
    // A missing file is the normal first start and no problem to report.
    if (file.status == JsonFile::Status::missing) {
        create_file();
        return default_settings();
    }
    problem_ = "Die Einstellungen konnten nicht gelesen werden (" + file.error
        + "). Es gelten die Voreinstellungen; die Datei bleibt erhalten:\n" + from_path(settings_path_);
    // Getters read the file again and again; the same problem is logged only when it first
    // appears.
    if (problem_ != former_problem)
        LOG.error("Fehler beim Lesen von settings.json: {}", file.error);
    return default_settings();
}

void SettingsStore::create_file()
{
    try {
        write_json_file(settings_path_, default_settings());
        LOG.info("Settings-Datei erstellt: {}", from_path(settings_path_));
    } catch (const std::exception& failure) {
        // Not passed on: the caller still gets the defaults, even where the folder cannot be
        // written to.
        LOG.error("Fehler beim Erstellen von settings.json: {}", failure.what());
    }
}

// The way of every writing apart from the first creation. change gets the stored settings, or the
// defaults when the file is missing or damaged, and alters them in place.
template <class Change>
void SettingsStore::change_file(Change change)
{
    // Spans reading and writing, so that a change made by another holder of this lock in between
    // is not lost.
    const auto lock = lock_file_changes(settings_path_);
    try {
        auto file = read_settings(settings_path_);
        // An unreadable file may be intact, only out of reach at the moment. Going on would
        // replace it with defaults, so the change is given up.
        if (file.status == JsonFile::Status::unreadable)
            throw std::system_error(std::make_error_code(std::errc::io_error), file.error);
        if (file.status == JsonFile::Status::damaged)
            LOG.warning(
                "Beschädigte Einstellungen aufbewahrt: {}", from_path(keep_damaged_aside(settings_path_)));
        Json settings = file.ok() ? std::move(file.value) : default_settings();
        // If change throws, nothing has been written yet.
        change(settings);
        write_json_file(settings_path_, settings);
    } catch (const std::exception& failure) {
        LOG.error("Fehler beim Schreiben von settings.json: {}", failure.what());
        throw;
    }
}

void SettingsStore::save_settings(Json settings)
{
    // Replaces the whole content: keys that the argument lacks are gone from the file afterwards.
    change_file([&](Json& stored) { stored = std::move(settings); });
}

Json SettingsStore::get_setting(std::string_view path, const Json& fallback)
{
    const auto settings = load_settings();
    const Json* value = find(settings, path);
    // An empty text counts as not set unless the fallback is null: a stored "" with fallback "x"
    // gives "x", with a null fallback it gives "". A stored null is returned as it is.
    const bool not_set = !value || (*value == "" && !fallback.is_null());
    return not_set ? fallback : *value;
}

void SettingsStore::set_setting(std::string_view path, Json value)
{
    change_file([&](Json& settings) { set_path(settings, path, std::move(value)); });
}

void SettingsStore::set_settings(const Changes& changes)
{
    // All changes go into one writing, so the file never holds just some of them, as it could
    // after several calls of set_setting.
    change_file([&](Json& settings) {
        for (const auto& [path, value] : changes)
            set_path(settings, path, value);
    });
}

void SettingsStore::reset_to_defaults()
{
    save_settings(default_settings());
    LOG.info("Settings auf Defaults zurückgesetzt");
}

void SettingsStore::merge_defaults()
{
    // What the file holds wins; the defaults only fill in missing keys, on nested levels too.
    change_file([](Json& settings) { settings = merged(default_settings(), settings); });
    LOG.info("Settings mit Defaults gemerged");
}

std::string SettingsStore::text(std::string_view path, std::string_view fallback)
{
    // The fallback is needed twice: for a value that is not set, and for one that is no text.
    return as_text(get_setting(path, std::string(fallback)), fallback);
}

bool SettingsStore::flag(std::string_view path)
{
    // A flag that is not set counts as true.
    return as_flag(get_setting(path, true));
}

void SettingsStore::set_logged(std::string_view path, const std::string& value, std::string_view message)
{
    set_setting(path, value);
    LOG.info("{}: {}", message, value);
}

void SettingsStore::set_generator_path(const std::string& path)
{
    set_logged("paths.generator_root", path, "Generator-Pfad gespeichert");
}

void SettingsStore::set_bundle_source(const std::string& source)
{
    // Checked before anything is written, so a wrong source leaves the file as it was.
    if (source != "auto" && source != "appdata" && source != "project")
        throw std::invalid_argument("Ungültige Bundle-Quelle: " + source);
    set_logged("xr_bundle.source", source, "Bundle-Quelle gesetzt");
}

void SettingsStore::set_xrechnung_last_export_dir(const std::string& path)
{
    set_logged("xrechnung.last_export_dir", path, "XRechnung last_export_dir gespeichert");
}

std::string SettingsStore::get_pdf_language()
{
    return get(settings::PDF_LANGUAGE);
}

void SettingsStore::set_pdf_language(const std::string& language)
{
    // An empty language is stored as "de", the same value that PDF_LANGUAGE falls back to.
    set_logged(settings::PDF_LANGUAGE.path, language.empty() ? "de" : language, "PDF-Sprache gesetzt");
}

std::string SettingsStore::get_pdf_theme()
{
    return get(settings::PDF_THEME);
}

void SettingsStore::set_pdf_theme(const std::string& theme)
{
    set_logged(settings::PDF_THEME.path, theme.empty() ? "custom" : theme, "PDF-Theme gesetzt");
}

void SettingsStore::set_pdf_export_path(const std::string& path)
{
    set_logged("pdf.export_path", path, "PDF-Export-Pfad gesetzt");
}

std::string SettingsStore::get_gobd_backup_path()
{
    return get(settings::BACKUP_FOLDER);
}

void SettingsStore::set_gobd_backup_path(const std::string& path)
{
    set_logged(settings::BACKUP_FOLDER.path, path, "GoBD-Backup-Pfad gespeichert");
}

std::string SettingsStore::get_last_backup_confirmed()
{
    return get(settings::LAST_BACKUP_CONFIRMED);
}

void SettingsStore::set_last_backup_confirmed(const std::string& time)
{
    set_logged(settings::LAST_BACKUP_CONFIRMED.path, time, "GoBD-Backup-Bestätigung gespeichert");
}

SharedDbSettings SettingsStore::get_shared_db_settings()
{
    const auto block = get_setting("shared_db", default_settings()["shared_db"]);
    SharedDbSettings settings{.enabled = flag_at(block, "enabled"), .db_path = trimmed_at(block, "db_path")};
    // orvedo:: is needed because the member get hides the free function. A stored 0 or -3 becomes
    // 1; if nothing is stored, the default of the struct remains.
    if (const auto& minutes = orvedo::get(block, "stale_minutes"); !is_unset(minutes))
        settings.stale_minutes = std::max(1, as_int(minutes, 5));
    // While sharing is off the mode reads as LOCAL_SINGLE, whatever the file says.
    settings.mode = settings.enabled ? normalize_shared_db_mode(text_at(block, "mode")) : LOCAL_SINGLE;
    return settings;
}

void SettingsStore::set_shared_db_settings(
    bool enabled, std::string_view db_path, int stale_minutes, std::string_view mode)
{
    const auto stored_mode
        = enabled ? normalize_shared_db_mode(mode, get_shared_db_settings().mode) : std::string(LOCAL_SINGLE);
    // Here 0 stands for the default: 0 is stored as 5, -3 as 1 and 10 as 10. The four values go
    // into one writing, so that no reader meets a new path with an old mode.
    set_settings({{"shared_db.enabled", enabled}, {"shared_db.db_path", trimmed(db_path)},
        {"shared_db.stale_minutes", stale_minutes == 0 ? 5 : std::max(1, stale_minutes)},
        {"shared_db.mode", stored_mode}});
}

Json SettingsStore::get_onboarding_state()
{
    return get_setting("onboarding", default_settings()["onboarding"]);
}

void SettingsStore::save_onboarding_state(Json state)
{
    // Completes a partial state from the defaults, not from what is stored: a key that the caller
    // leaves out is reset. Callers should therefore start from get_onboarding_state.
    Json onboarding = merged(default_settings()["onboarding"], state);
    onboarding["updated_at"] = utc_now_iso();
    change_file([&](Json& settings) {
        auto& stored = ensure_object(settings, "onboarding");
        // Only the keys known to the defaults are written. Others in the argument are dropped, and
        // others already in the file stay.
        for (const auto& [key, unused] : default_settings()["onboarding"].items())
            stored[key] = onboarding[key];
    });
    LOG.info("Onboarding-State gespeichert: {}", to_compact_json(onboarding));
}

bool SettingsStore::is_onboarding_completed()
{
    const auto state = get_onboarding_state();
    // Only a real true counts, not a text or a number. A raised CURRENT_ONBOARDING_VERSION makes
    // an onboarding completed under a lower version count as open again.
    return orvedo::get(state, "completed") == true
        && as_int(orvedo::get(state, "version")) >= CURRENT_ONBOARDING_VERSION;
}

void SettingsStore::mark_onboarding_completed()
{
    // Starts from the stored state so that the lists of completed and skipped steps survive.
    auto state = get_onboarding_state();
    state["completed"] = true;
    state["version"] = CURRENT_ONBOARDING_VERSION;
    save_onboarding_state(std::move(state));
    LOG.info("Onboarding als abgeschlossen markiert");
}

void SettingsStore::reset_onboarding()
{
    auto state = default_settings()["onboarding"];
    state["updated_at"] = utc_now_iso();
    // Replaces the whole object, so that, unlike in save_onboarding_state, unknown keys vanish
    // too.
    set_setting("onboarding", std::move(state));
    LOG.info("Onboarding zurückgesetzt");
}

}
