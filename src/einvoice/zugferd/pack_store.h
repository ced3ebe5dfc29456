#pragma once

#include "einvoice/zugferd/pack_files.h"

#include <optional>

namespace orvedo::einvoice {

// An installed profile pack: the official schemas and rules of all ZUGFeRD profiles.
struct PackInfo {
    std::string pack_id;
    std::string pack_dir_name;
    std::string pack_version;
    std::string source_version;
    std::string installed_utc;
    size_t profile_count = 0;
    bool is_active = false;
    bool verified = false; // every file is as it was when the pack was made
    std::string pack_sha256;
    std::filesystem::path pack_dir;
    std::string source_display; // "ZUGFeRD 2.4 (deutsch) · Infopaket vom 04.12.2025"
    std::string pack_display;
    Json descriptor; // profilepack.json; its paths are relative to `pack_dir`
};

struct VerifyResult {
    std::vector<std::string> errors; // short codes, sorted
    size_t file_count = 0;
    size_t profile_count = 0;

    bool ok() const { return errors.empty(); }
};

// Never throws for a missing or damaged pack.
VerifyResult verify_pack(const std::filesystem::path& pack_dir);

// The packs of this user. Installing one does not make it active. Errors are PackError.
class ZugferdPackManager {
public:
    // Creates the store and finds packs that its index has lost.
    ZugferdPackManager();

    // A pack that is there already stays, unless its files were changed: then it is replaced.
    PackInfo install_pack(const std::filesystem::path& zip_path);
    PackInfo activate_pack(const std::string& pack_id);

    // The newest installation first. A pack whose descriptor cannot be read is left out.
    std::vector<PackInfo> list_installed_packs() const;
    std::optional<PackInfo> get_active_pack() const;
    // For all who use its files: throws "no_active_pack" or, after a change to any file,
    // "pack_verify_failed".
    PackInfo require_active_pack() const;

    const std::filesystem::path& packs_root() const { return packs_root_; }

    // Called by nothing yet: the program takes the folder of `require_active_pack`.
    // Where the official files of the active pack lie. Throws "no_active_zugferd_pack" or
    // "active_pack_payload_missing".
    std::filesystem::path resolve_active_payload_root() const;

private:
    // What the log says of an installation, as far as it got.
    struct Installation {
        Json hashes = Json::object();
        const char* commit_mode = nullptr; // none when the pack was there already
    };

    Json read_index() const;
    void write_index(Json rows) const;
    Json repair_index() const; // answers what it did, for the log
    Json row_of(const std::string& pack_id) const;
    std::filesystem::path dir_of(const std::string& pack_id) const;
    std::string active_id() const;
    PackInfo describe(const Json& row) const;
    void remember(const PackInfo& pack) const;
    PackInfo install(const std::filesystem::path& zip_path, Installation& run);
    PackInfo activate(const std::string& pack_id);
    const char* commit(const std::filesystem::path& fresh, const std::filesystem::path& target) const;

    std::filesystem::path packs_root_;
};

}
