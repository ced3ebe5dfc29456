#pragma once

#include "foundation/json.h"
#include "foundation/settings/setting.h"

#include <SQLiteCpp/Database.h>
#include <filesystem>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo::database {

using Records = std::vector<Json>;

// The store refuses what it was given. The text is the reason; engine errors stay SQLite::Exception.
struct StoreError : std::runtime_error {
    using std::runtime_error::runtime_error;
};
// The file is no database: nothing is read from it and nothing written.
struct StoreDisabled : StoreError {
    using StoreError::StoreError;
};

struct StoreOptions {
    std::filesystem::path snapshots_dir; // "snapshots" beside the database when empty
    bool read_only = false;
    bool shared_mode = false; // several workstations use the file
};

// One database file: its connections, whether it may be written, and the values that concern the whole file.
// The tables of a business belong to small classes in its folder; each takes the store. The store keeps no
// connection: every operation opens its own, works in one transaction and closes it, so that any thread may
// use it.
class SQLiteStore {
public:
    // Creates or upgrades the file unless the store is read-only. A file that is no database switches the
    // store off; it is left as it is.
    explicit SQLiteStore(std::filesystem::path db_path, StoreOptions options = {});

    const std::filesystem::path& db_path() const { return db_path_; }
    bool read_only() const { return options_.read_only; }
    bool shared_mode() const { return options_.shared_mode; }

    // A connection for statements of the caller's own; waits that long for another one's lock.
    SQLite::Database conn(double timeout_sec = 30.0) const;
    // For reads that must not stall the window.
    SQLite::Database conn_readonly_fast(double timeout_sec = 2.0) const;

    // Facts about the file itself.
    std::optional<std::string> get_meta(const std::string& key) const;

    // Preferences that travel with the data.
    std::string get_setting(const std::string& key, const std::string& fallback = {}) const;
    void set_setting(const std::string& key, const std::string& value);
    // All of them or none.
    void set_settings(const std::map<std::string, std::string>& values);

    template <class Value>
    Value get(const Setting<Value>& setting) const
    {
        return setting.read(get_setting(std::string(setting.path)));
    }

    // Called by nothing yet.
    const std::filesystem::path& snapshots_dir() const { return options_.snapshots_dir; }
    // False on the working copy of a team checkout: only this workstation uses it.
    bool effective_shared_mode() const { return effective_shared_mode_; }
    // Why the store is switched off; empty while it works.
    const std::string& disabled_reason() const { return disabled_reason_; }
    void set_meta(const std::string& key, const std::string& value);

private:
    std::filesystem::path db_path_;
    StoreOptions options_;
    bool effective_shared_mode_ = false;
    std::string disabled_reason_;
};

}
