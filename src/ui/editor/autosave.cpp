/*
 * Saves the open document's unsaved state to a file some minutes after the first change, and asks
 * later what to do with a file that was left. document_changed() arms a timer, the timer calls
 * write(), and write() notes in ours_ the path it has written. Through ours_ the class tells its
 * own file from a left one: waits_for_answer() holds back writing while a foreign file lies at the
 * path, and remove() deletes only what ours_ names. offer() lifts that block once the file is
 * loaded or dropped.
 */
#include "ui/editor/autosave.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "platform/file.h"
#include "sales/files/picked_files.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

namespace orvedo::ui {

namespace {

const Logger LOG("autosave");

constexpr int INTERVAL_MS = 300'000;

// By the mode that was chosen: a start without the share offers what waits while the local one still opens.
std::filesystem::path file_of_mode()
{
    // Read anew at each call, so the path can change during a run; ours_ therefore keeps the path
    // that was really written.
    return SettingsStore(get_config_path()).get_shared_db_settings().enabled
        ? sales::unsaved_team_document_path()
        : sales::unsaved_document_path();
}

}

Autosave::Autosave(ShownDocument& shown) : shown_(shown)
{
    timer_.setSingleShot(true);
    timer_.setInterval(INTERVAL_MS);
    QObject::connect(&timer_, &QTimer::timeout, shown.window(), guarded("autosave", [this] { write(); }));
}

Autosave::~Autosave()
{
    if (!outlives_us_)
        remove();
}

void Autosave::document_changed()
{
    // A further change takes back leave_behind(): the file would otherwise survive with an
    // outdated state.
    outlives_us_ = false;
    const auto& state = shown_.state();
    if (!state.active || !state.dirty) {
        timer_.stop();
        remove();
    } else if (!timer_.isActive()) {
        // A running timer is not restarted, so steady typing cannot push the write back: a first
        // change at 10:00 is written at 10:05, whatever follows in between.
        timer_.start();
    }
}

void Autosave::write()
{
    if (!shown_.has_unsaved_changes() || waits_for_answer())
        return;
    auto build = shown_.build_without_database(); // which may be gone: the next save reads its settings anew
    if (!build.ok())
        return LOG.warning("{}", build.error);
    // The version that was changed: a save after a crash then asks the same questions as without one.
    ensure_object(build.snapshot, "meta")["snapshot_id"] = shown_.form().last_saved_snapshot_id;
    const auto file = file_of_mode();
    platform::write_file_atomic(file, build.snapshot.dump(2), platform::Access::owner_only);
    // Set only after the write, so a write that throws does not claim a file.
    ours_ = file;
}

bool Autosave::waits_for_answer() const
{
    std::error_code error;
    const auto file = file_of_mode();
    // With the error code, a path that cannot be checked counts as no file instead of throwing.
    return file != ours_ && std::filesystem::exists(file, error);
}

void Autosave::leave_behind()
{
    if (waits_for_answer())
        throw std::runtime_error("Vom letzten Mal wartet noch ein Auto-Save, das Sie später laden wollten.");
    write();
    // write() only logs a document that cannot be built, so an empty ours_ is the sign here that
    // nothing was kept.
    if (ours_.empty())
        throw std::runtime_error("Das Dokument ist nicht vollständig.");
    outlives_us_ = true;
}

void Autosave::remove()
{
    std::error_code error;
    // ours_ is emptied before the attempt. A file that is already gone returns false without an
    // error and is not logged.
    if (!ours_.empty() && !std::filesystem::remove(std::exchange(ours_, {}), error) && error)
        LOG.warning("Auto-Save nicht gelöscht: {}", error.message());
}

void Autosave::offer()
{
    const auto path = file_of_mode();
    const auto file = read_json_file(path);
    if (file.status == JsonFile::Status::missing || path == ours_ || shown_.has_unsaved_changes())
        return;
    if (!file.ok() || !file.value.is_object()) {
        // A file that could not be read stays where it is; only one that was read and holds no
        // JSON object goes to keep_damaged_aside().
        if (file.status != JsonFile::Status::unreadable)
            keep_damaged_aside(path);
        notify_error("Fehler", "Auto-Save konnte nicht geladen werden:\n" + to_qt(path), shown_.window());
        return;
    }
    const auto answer = notify_question("Auto-Save gefunden",
        "Eine automatisch gespeicherte Rechnung wurde gefunden.\n\nDatei: " + to_qt(path)
            + "\nMöchten Sie diese laden?\n\nBis Sie sich entscheiden, wird nichts anderes automatisch "
              "gespeichert.",
        shown_.window(), {.yes = "Laden", .no = "Verwerfen", .cancel = "Später"});
    // After "Später" or a failed restore ours_ stays as it was, so the file goes on blocking
    // write().
    if (answer == Answer::cancel || (answer == Answer::yes && !restore(file.value)))
        return;
    // Has to precede remove(), which deletes only the file in ours_. After loading, the next
    // write() may replace it.
    ours_ = path;
    if (answer == Answer::no)
        remove();
}

// It stays unsaved work, whether it changes a stored document or is a new one.
bool Autosave::restore(const Json& snapshot)
{
    const bool was_stored = !trimmed_at(snapshot, "meta.snapshot_id").empty();
    if (!(was_stored ? shown_.open_snapshot(snapshot) : shown_.open_copy(snapshot)))
        return false;
    shown_.mark_dirty();
    shown_.app().show_tab(*shown_.window());
    shown_.app().notify("Auto-Save geladen.", Notice::ok);
    return true;
}

}
