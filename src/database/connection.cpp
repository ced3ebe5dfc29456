#include "database/connection.h"

#include "database/failure_text.h"
#include "database/silent_share.h"
#include "foundation/files/file_copy.h"
#include "foundation/hash.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <SQLiteCpp/Backup.h>
#include <cstring>
#include <fmt/format.h>
#include <mutex>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

SQLite::Database open_file(const std::string& name, int flags, std::chrono::milliseconds lock_wait)
{
    // Each connection belongs to one thread at a time: SQLite need not lock it for every single value.
    return SQLite::Database(
        name, flags | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, static_cast<int>(lock_wait.count()));
}

void back_up(SQLite::Database& from, SQLite::Database& to)
{
    SQLite::Backup backup(to, from);
    constexpr int PAGES = 4096;
    int state = SQLITE_OK;
    while (state == SQLITE_OK)
        state = backup.executeStep(PAGES);
    if (state != SQLITE_DONE) // somebody has held the file for as long as it was worth waiting
        throw SQLite::Exception(sqlite3_errstr(state), state);
}

// A copied header still asks for a write-ahead log; without it the copy is one file. Network drives need not
// have the shared memory that such a log is read with, unless nobody else may open the file.
void make_self_contained(const std::filesystem::path& path)
{
    auto db = open_file(from_path(path), SQLITE_OPEN_READWRITE, std::chrono::seconds(30));
    db.exec("PRAGMA locking_mode=EXCLUSIVE"); // before anything is read
    query_value(db, "PRAGMA journal_mode=DELETE");
}

// The bytes of a file that no longer reads, with what its log had not brought into it yet.
void copy_bytes(const std::filesystem::path& source, const std::filesystem::path& target)
{
    for (const char* ending : {"-wal", ""}) {
        auto from = source;
        auto to = target;
        if (!std::filesystem::exists(from += ending))
            continue;
        copy_file_atomic(from, to += ending);
    }
}

// A writer that has died in the middle leaves a journal that must be rolled back first. Whoever only reads
// cannot do that.
void roll_back_abandoned_write(const std::filesystem::path& path, std::chrono::milliseconds lock_wait)
{
    auto journal = path;
    std::error_code ignored;
    if (!std::filesystem::exists(journal += "-journal", ignored))
        return;
    try {
        auto db = open_file(from_path(path), SQLITE_OPEN_READWRITE, lock_wait);
        query_value(db, "SELECT 1 FROM sqlite_master");
    } catch (const SQLite::Exception&) { // the reader will say what is wrong
    }
}

bool has_write_ahead_log(const std::filesystem::path& path)
{
    constexpr size_t READ_VERSION = 19; // its place in the header
    const auto header = read_header(path).value_or("");
    return header.size() > READ_VERSION && header[READ_VERSION] == 2;
}

// A write-ahead log is read through an index that SQLite makes beside it. On a full disk, or in a folder that
// nobody may write to, there is none.
bool lacks_index(const SQLite::Exception& error, const std::filesystem::path& path)
{
    const int code = error.getErrorCode();
    const bool is_being_written = error.getExtendedErrorCode() == SQLITE_READONLY_ROLLBACK;
    return (code == SQLITE_CANTOPEN || code == SQLITE_READONLY || code == SQLITE_IOERR) && !is_being_written
        && has_write_ahead_log(path);
}

// Whoever has the file for himself needs no index; an empty log needs nothing at all. He keeps it no longer
// than it takes to copy what it holds: another connection may be opened before this one is closed.
SQLite::Database open_without_index(const std::filesystem::path& path, std::chrono::milliseconds lock_wait)
{
    auto log = path;
    std::error_code error;
    if (std::filesystem::file_size(log += "-wal", error) == 0 || error)
        return open_file(sqlite_read_only_uri(path) + "&immutable=1", SQLITE_OPEN_READONLY, lock_wait);
    auto copy = open_file(":memory:", SQLITE_OPEN_READWRITE, lock_wait);
    static std::mutex one_at_a_time; // two that begin together would wait for each other
    const std::lock_guard lock(one_at_a_time);
    auto db = open_file(from_path(path), SQLITE_OPEN_READWRITE, lock_wait);
    db.exec("PRAGMA locking_mode=EXCLUSIVE"); // before anything is read
    back_up(db, copy);
    copy.exec("PRAGMA query_only=ON");
    return copy;
}

SQLite::Database prepared(SQLite::Database db)
{
    db.exec("PRAGMA foreign_keys=ON");
    // KiB, taken as needed: long sorted lists read pages again and again. Reads the file's first page.
    db.exec("PRAGMA cache_size=-32000");
    return db;
}

}

SQLite::Database open_connection(
    const std::filesystem::path& path, Access access, std::chrono::milliseconds lock_wait)
{
    require_answer(path);
    if (access == Access::read) {
        roll_back_abandoned_write(path, lock_wait);
        try {
            return prepared(open_file(from_path(path), SQLITE_OPEN_READONLY, lock_wait));
        } catch (const SQLite::Exception& error) {
            if (!lacks_index(error, path))
                throw;
            return prepared(open_without_index(path, lock_wait));
        }
    }
    auto db = prepared(open_file(from_path(path), SQLITE_OPEN_READWRITE, lock_wait));
    if (access == Access::write_shared) {
        db.tryExec("PRAGMA journal_mode=DELETE");
        db.tryExec("PRAGMA synchronous=FULL");
    }
    return db;
}

std::optional<std::string> read_header(const std::filesystem::path& path)
{
    constexpr int SIZE = 100;
    std::string header(SIZE, '\0');
    sqlite3_file* file = nullptr;
    try {
        const auto db = open_file(from_path(path), SQLITE_OPEN_READONLY, {});
        sqlite3_file_control(db.getHandle(), "main", SQLITE_FCNTL_FILE_POINTER, &file);
        const int state = file->pMethods->xRead(file, header.data(), SIZE, 0);
        if (state == SQLITE_IOERR_SHORT_READ)
            return "";
        return state == SQLITE_OK ? std::optional(header) : std::nullopt;
    } catch (const SQLite::Exception&) {
        return std::nullopt;
    }
}

std::string sqlite_read_only_uri(const std::filesystem::path& path)
{
    const auto full = platform::absolute_path(path).generic_u8string();
    const std::string_view text(reinterpret_cast<const char*>(full.data()), full.size());
    std::string encoded;
    for (const char letter : text) {
        const auto byte = static_cast<unsigned char>(letter);
        const bool plain = byte < 0x80 && (std::isalnum(byte) || std::strchr("_.-~/:", letter));
        encoded += plain ? std::string(1, letter) : fmt::format("%{:02X}", byte);
    }
    if (encoded.starts_with("//"))
        encoded = "////" + encoded.substr(encoded.find_first_not_of('/'));
    else if (encoded.size() > 2 && encoded[1] == ':' && encoded[2] == '/')
        encoded = "/" + encoded;
    return "file:" + encoded + "?mode=ro";
}

void copy_database(const std::filesystem::path& source, const std::filesystem::path& target)
{
    std::filesystem::create_directories(target.parent_path());
    auto part = target;
    part += ".part-" + random_uuid().substr(0, 8);
    try {
        {
            auto from = open_connection(source, Access::read);
            auto to = open_file(
                from_path(part), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, std::chrono::seconds(30));
            back_up(from, to);
        }
        make_self_contained(part);
        std::filesystem::last_write_time(part, std::filesystem::last_write_time(source));
        platform::replace_file(part, target);
    } catch (...) {
        for (const char* ending : {"", "-wal", "-shm", "-journal"}) {
            std::error_code ignored;
            auto file = part;
            std::filesystem::remove(file += ending, ignored);
        }
        throw;
    }
}

void back_up_database(const std::filesystem::path& source, const std::filesystem::path& target)
{
    try {
        copy_database(source, target);
    } catch (const SQLite::Exception& error) {
        if (!is_damage(error))
            throw;
        copy_bytes(source, target);
    }
}

bool is_damage(const SQLite::Exception& error)
{
    return error.getErrorCode() == SQLITE_NOTADB || error.getErrorCode() == SQLITE_CORRUPT;
}

bool is_busy(const SQLite::Exception& error)
{
    return error.getErrorCode() == SQLITE_BUSY || error.getErrorCode() == SQLITE_LOCKED;
}

ProbeResult probe_shared_db(std::string_view path, Access access)
{
    if (trimmed(path).empty())
        return {false, "Kein DB-Pfad gesetzt."};
    try {
        const auto file = expand_path(trimmed(path));
        if (!std::filesystem::exists(file))
            return {false, fmt::format("Pfad nicht gefunden: {}", path)};
        auto db = open_connection(file, access, std::chrono::seconds(5));
        query_value(db, "SELECT count(*) FROM sqlite_master");
        return {true, fmt::format("Verbindung erfolgreich: {}", path)};
    } catch (const std::exception& error) {
        return {false, "Verbindung fehlgeschlagen: " + describe_failure(error)};
    }
}

}
