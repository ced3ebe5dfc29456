/*
 * Keeps a small JSON note for each picked file until stored data names that file. note_picked_file
 * writes the note, keep_picked_files drops it once the stored JSON contains the folder's name, and
 * clear_picked_files deletes folder and note where an old note is still unnamed. They all rely on
 * the note's stem being the name of the file's folder.
 */
#include "sales/files/picked_files.h"

#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "platform/file.h"
#include "team_checkout/merge/named_files.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

namespace fs = std::filesystem;

const Logger LOG("picked_files");

// The editor may still show what was picked in this run.
const auto PROGRAM_START = fs::file_time_type::clock::now();

fs::path notes_folder()
{
    return get_sales_root() / "picked_files";
}

// The list is complete before a caller deletes from the folder it came from. A folder that doesn't
// exist yet gives an empty list.
std::vector<fs::path> notes()
{
    std::vector<fs::path> notes;
    std::error_code none_yet;
    for (const auto& entry : fs::directory_iterator(notes_folder(), none_yet))
        notes.push_back(entry.path());
    return notes;
}

// By the name of the file's folder, which the note has too.
bool names(const std::string& text, const fs::path& note)
{
    return text.find(from_path(note.stem())) != text.npos;
}

// The earlier of the two bounds counts: after three days of running that is the program start, one
// hour after the start it is the time a day ago.
bool is_old(const fs::path& note)
{
    const auto day_ago = fs::file_time_type::clock::now() - std::chrono::days(1);
    return fs::last_write_time(note) < std::min(PROGRAM_START, day_ago);
}

// The paths that stored documents name, and those that wait to be offered again.
std::string all_that_is_named()
{
    std::string text;
    for (const auto& waiting : {unsaved_document_path(), unsaved_team_document_path()}) {
        const auto unsaved = platform::read_file(waiting);
        // What can't be read might name a picked file, so the exception ends the clearing before
        // anything is deleted.
        if (unsaved.status == platform::FileContent::Status::unreadable)
            throw std::runtime_error(unsaved.error);
        text += unsaved.text;
    }
    for (const char* folder : {"document_attachments", "doc_assets"})
        for (const auto& file : team_checkout::files_named_in(get_artifact_db_path(), folder))
            text += file.rel_path + "\n";
    return text;
}

// A share that is away stays noted.
void clear(const fs::path& note)
{
    const auto folder = to_path(text_at(read_json_file(note).value, "file")).parent_path();
    const bool is_reachable = is_inside(folder, get_appdata_root()) || fs::is_directory(folder.parent_path());
    // A whole tree is deleted below, so the path in the note must end in the folder that the note
    // is called after.
    if (folder.filename() != note.stem() || !is_reachable)
        return;
    // The note goes last: if deleting the folder throws, a later run still finds it.
    remove_tree(folder);
    fs::remove(note);
}

}

void note_picked_file(const fs::path& file)
{
    // The ending is appended, not replaced: a folder "a.b" gives "a.b.json", whose stem is "a.b"
    // again.
    auto name = file.parent_path().filename();
    write_json_file(notes_folder() / (name += ".json"), {{"file", from_path(file)}});
}

void keep_picked_files(const Json& stored)
{
    const auto waiting = notes();
    const auto text = waiting.empty() ? std::string() : to_compact_json(stored);
    std::error_code ignored; // the document itself names the file, too
    for (const auto& note : waiting)
        if (names(text, note))
            fs::remove(note, ignored);
}

void clear_picked_files()
{
    try {
        auto old = notes();
        std::erase_if(old, [](const fs::path& note) { return !is_old(note); });
        const auto named = old.empty() ? std::string() : all_that_is_named();
        for (const auto& note : old)
            if (!names(named, note))
                clear(note);
    } catch (const std::exception& error) {
        LOG.warning("Picked files stay: {}", error.what());
    }
}

fs::path unsaved_document_path()
{
    return get_config_dir() / "xrechnung_autosave.json";
}

fs::path unsaved_team_document_path()
{
    return get_config_dir() / "xrechnung_autosave_team.json";
}

}
