#pragma once

#include "foundation/settings/settings_store.h"

#include <filesystem>
#include <string>

namespace orvedo::upkeep {

// What the user has told about his business, as texts under `company_name`, `company_address`,
// `responsible_role`, `responsibilities`, `backup_strategy`, `backup_path`, `backup_cycle`,
// `backup_test_date`, `backup_tool`, `archive_retention`, `archive_responsibility` and `retention_notes`.
using VerfahrensdokuProfile = Json;

struct VerfahrensdokuResult {
    std::filesystem::path internal_md_path;
    std::filesystem::path internal_pdf_path; // empty without a PDF
    std::filesystem::path exported_md_path;
    std::filesystem::path exported_pdf_path;
    std::filesystem::path export_dir;
    bool pdf_generated = false;
};

// Writes the procedure documentation that the tax office asks for: Markdown, on request a PDF of it, one copy
// among the program's own exports and one for the user. Earlier files of the same day are kept.
class VerfahrensdokuService {
public:
    struct Setting {
        SharedDbSettings shared_db;
        std::string default_export_dir; // the Downloads folder when empty
    };
    explicit VerfahrensdokuService(Setting setting = {}) : setting_(std::move(setting)) { }

    // The format is "md" or "pdf". A PDF that cannot be made is logged and left out; anything else that fails
    // is an exception, such as a full disk, and then the earlier files are still there.
    VerfahrensdokuResult generate_documentation(const std::string& output_format = "md",
        const VerfahrensdokuProfile& customer_profile = Json::object(),
        const std::string& export_dir = {}) const;

private:
    Setting setting_;
};

// Headings, lists and bold text are all it knows.
std::string markdown_to_html(const std::string& markdown);

}
