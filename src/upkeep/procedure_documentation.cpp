/*
 * Fills a Markdown template with the user's answers and the program's own facts and stores the
 * text twice, in the program's exports and in a folder of the user, on request with a PDF beside
 * each. generate_documentation has filled replace the marks and writes the result; for a PDF the
 * same text goes through markdown_to_html and page to make_pdf. New files get a temporary name in
 * their target folder and are then swapped in by put_in_place, after rotate has moved an earlier
 * file aside. Between calls the service keeps nothing but its setting.
 */
#include "upkeep/procedure_documentation.h"

#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/version.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/render/html_printer.h"
#include "platform/file.h"

#include <fmt/chrono.h>

namespace orvedo::upkeep {

namespace {

const Logger LOG("verfahrensdoku");

constexpr const char* TEMPLATE_PATH = "templates/verfahrensdoku/verfahrensdoku_template.md";
// Takes the place of an empty answer, so that the gap shows in the finished document.
constexpr const char* UNKNOWN = "Bitte ergänzen";
constexpr const char* LEGAL_NOTICE
    = "Orvedo unterstützt eine GoBD-gerechte Arbeitsweise, ersetzt jedoch weder die organisatorische"
      " Verfahrensbeschreibung des Unternehmens noch die Prüfung durch Steuerberater oder Wirtschaftsprüfer."
      " Eine pauschale GoBD-Konformitätszusage wird nicht abgegeben.";

// Key in the profile and label in the document; the order here is the order of the lines there.
constexpr std::pair<const char*, const char*> BACKUP_LINES[] = {
    {"backup_strategy", "Backup-Strategie"},
    {"backup_path", "Sicherungspfad / Medium"},
    {"backup_cycle", "Sicherungsrhythmus"},
    {"backup_test_date", "Letzter Rücksicherungstest"},
    {"backup_tool", "Externes Backup-Werkzeug / Dienstleister"},
};

constexpr const char* STYLE = R"(
body { font-family: 'Segoe UI', Arial, sans-serif; line-height: 1.55; padding: 36px; color: #243342 }
h1 { color: #163b5f; border-bottom: 2px solid #163b5f; padding-bottom: 8px }
h2 { color: #163b5f; margin-top: 28px; border-bottom: 1px solid #d6dee6; padding-bottom: 4px }
h3 { color: #315a7d; margin-top: 22px }
p, li { margin-bottom: 8px }
ul { margin-top: 8px }
.footer { margin-top: 36px; font-size: 11px; color: #5f6f7f; border-top: 1px solid #d6dee6; padding-top: 10px }
)";

// Makes a part of a file name from ASCII letters and digits. Each run of other characters becomes
// one underscore, and none stands at the start or the end: "Alpha & Beta Ltd." gives
// "alpha_beta_ltd". A name without a usable character gives "unternehmen".
std::string company_slug(const std::string& company)
{
    std::string slug;
    for (const char character : write_out_umlauts(to_lower(trimmed(company)))) {
        if (is_digit(character) || is_ascii_letter(character))
            slug += character;
        else if (!slug.empty() && slug.back() != '_')
            slug += '_';
    }
    // The loop never writes two underscores in a row, so taking off one is enough.
    if (!slug.empty() && slug.back() == '_')
        slug.pop_back();
    return text_or(slug, "unternehmen");
}

// Makes one list item of each line that is not blank. Carriage returns go first, so that Windows
// line ends leave nothing behind. Blank text gives an empty string, for which filled puts in the
// placeholder.
std::string as_list(const std::string& text)
{
    std::vector<std::string> lines;
    for (const auto& line : split(replace_all(text, "\r", ""), "\n"))
        if (const auto content = trimmed(line); !content.empty())
            lines.push_back("- " + content);
    return join(lines, "\n");
}

// Lists just the backup answers that were given. Without one it returns the placeholder already as
// a list item, which is why filled does not pass this value through or_unknown.
std::string backup_notes(const VerfahrensdokuProfile& profile)
{
    std::vector<std::string> lines;
    for (const auto& [key, label] : BACKUP_LINES)
        if (const auto value = trimmed_at(profile, key); !value.empty())
            lines.push_back(fmt::format("- {}: {}", label, value));
    return lines.empty() ? std::string("- ") + UNKNOWN : join(lines, "\n");
}

// The path decides first: without one the mode is local even when the shared database is switched
// on.
std::string storage_mode(const SharedDbSettings& shared_db)
{
    if (trimmed(shared_db.db_path).empty())
        return "Local DB";
    return shared_db.enabled ? "Shared Database" : "Shared Database (provisioniert, nicht aktiviert)";
}

// The folder chosen for this call wins over the one from the settings; with both empty it is
// Downloads in the user's home.
std::filesystem::path user_folder(const std::string& chosen, const std::string& preferred)
{
    for (const auto& folder : {chosen, trimmed(preferred)})
        if (!folder.empty())
            return expand_path(folder);
    return expand_path("~") / "Downloads";
}

// The earlier file is kept under the time of its last change.
void rotate(const std::filesystem::path& path)
{
    std::error_code error;
    if (!std::filesystem::exists(path, error))
        return;
    const auto changed = std::chrono::file_clock::to_sys(std::filesystem::last_write_time(path, error));
    const auto seconds = std::chrono::system_clock::to_time_t(
        std::chrono::time_point_cast<std::chrono::system_clock::duration>(changed));
    auto kept = path;
    // Sets kept to the name with this stamp and tells whether that name is in use. When the search
    // below ends, kept holds the last name tried, which is the free one.
    const auto name_with = [&](const std::string& stamp) {
        kept.replace_filename(
            to_path(from_path(path.stem()) + "_prev_" + stamp + from_path(path.extension())));
        return std::filesystem::exists(kept, error);
    };
    bool taken = name_with(fmt::format("{:%Y%m%d_%H%M%S}", fmt::localtime(seconds)));
    // If the name with the time of change is taken, the current time is tried instead: first the
    // plain stamp, then with _2, _3 and so on until a name is free.
    for (int number = 1; taken; ++number)
        taken = name_with(file_stamp() + (number > 1 ? "_" + std::to_string(number) : ""));
    platform::rename_path(path, kept, error);
    if (error)
        LOG.warning("Rotation fehlgeschlagen für {}: {}", from_path(path), error.message());
}

// The earlier file must be rotated away first, since replace_file puts the new one in its place.
void put_in_place(const std::filesystem::path& made, const std::filesystem::path& target)
{
    rotate(target);
    platform::replace_file(made, target);
}

std::string page(const std::string& markdown, const std::string& generation_date)
{
    // The style sheet is an argument and not part of the format string, because fmt would read its
    // braces as fields.
    return fmt::format(
        "<!DOCTYPE html>\n<html lang=\"de\"><head><meta charset=\"utf-8\"><title>Verfahrensdokumentation"
        "</title><style>{}</style></head><body>\n{}\n<div class=\"footer\">Generiert am {} mit Orvedo."
        "</div></body></html>\n",
        STYLE, markdown_to_html(markdown), generation_date);
}

std::string read_template()
{
    const auto path = get_resource_path(TEMPLATE_PATH);
    auto content = platform::read_file(path);
    if (!content.ok())
        throw std::runtime_error("Template nicht gefunden: " + from_path(path));
    return std::move(content.text);
}

// Replaces each mark such as {{PRODUCT_NAME}} wherever it occurs. A mark that has no entry in the
// table stays in the text, so a new one in the template needs its line here.
std::string filled(std::string text, const VerfahrensdokuProfile& profile,
    const VerfahrensdokuService::Setting& setting, const std::filesystem::path& export_dir,
    const std::string& generation_date)
{
    const auto or_unknown = [](const std::string& answer) { return text_or(answer, UNKNOWN); };
    const std::pair<const char*, std::string> values[] = {
        {"GENERATION_DATE", generation_date},
        {"MANUFACTURER_NAME", "OV Services GmbH"},
        {"PRODUCT_NAME", APP_NAME},
        {"PRODUCT_VERSION", VERSION},
        {"DATA_STORAGE_MODE", storage_mode(setting.shared_db)},
        {"ACTIVE_MODULES", "Dokumentenverwaltung, PDF, E-Rechnung, DATEV-Export, GoBD-Export"},
        {"INTERNAL_ARTIFACT_ROOT", R"(%LOCALAPPDATA%\Orvedo\exports\gobd\verfahrensdoku)"},
        {"USER_EXPORT_DIR", from_path(export_dir)},
        {"CUSTOMER_COMPANY", or_unknown(text_at(profile, "company_name"))},
        {"CUSTOMER_ADDRESS", or_unknown(as_list(text_at(profile, "company_address")))},
        {"RESPONSIBLE_ROLE", or_unknown(trimmed_at(profile, "responsible_role"))},
        {"RESPONSIBILITIES", or_unknown(as_list(text_at(profile, "responsibilities")))},
        {"BACKUP_NOTES", backup_notes(profile)},
        {"ARCHIVE_RETENTION", or_unknown(text_at(profile, "archive_retention"))},
        {"ARCHIVE_RESPONSIBILITY", or_unknown(text_at(profile, "archive_responsibility"))},
        {"RETENTION_NOTES", or_unknown(as_list(text_at(profile, "retention_notes")))},
        {"LEGAL_NOTICE", LEGAL_NOTICE},
    };
    for (const auto& [key, value] : values)
        text = replace_all(text, std::string("{{") + key + "}}", value);
    return text;
}

// In the program's folder and as a copy for the user. Earlier files move when both new ones are there.
void make_pdf(
    const std::string& html, const std::filesystem::path& internal, const std::filesystem::path& exported)
{
    auto made = internal, copy = exported;
    made += ".new";
    copy += ".copy"; // the user may have chosen the program's folder
    pdf::print_html({html}, made);
    try {
        platform::copy_file_with_time(made, copy);
    } catch (...) {
        // The overload with an error code does not throw, so a failed removal cannot hide the
        // exception that is on its way.
        std::error_code ignored;
        std::filesystem::remove(made, ignored);
        throw;
    }
    put_in_place(made, internal);
    put_in_place(copy, exported);
}

// "**so**"; what stays open is no mark.
std::string with_stressed_words(const std::string& line)
{
    // Splitting puts the stressed text at odd positions: "a **b** c" gives "a ", "b" and " c", so
    // part 1 gets the opening tag before it and part 2 the closing one. An odd part that is also
    // the last has no closing mark, so "a ** b" gets its asterisks back.
    const auto parts = split(line, "**");
    auto html = parts.front();
    for (size_t i = 1; i < parts.size(); ++i)
        html += (i % 2 == 0 ? "</strong>" : i + 1 == parts.size() ? "**" : "<strong>") + parts[i];
    return html;
}

}

std::string markdown_to_html(const std::string& markdown)
{
    constexpr std::pair<std::string_view, const char*> HEADINGS[]
        = {{"# ", "h1"}, {"## ", "h2"}, {"### ", "h3"}};
    // The ampersand must come first, or the entities made for the angle brackets would be escaped
    // again. Afterwards a "<" can only come from this function, and the test of the blocks below
    // relies on that.
    auto text = replace_all(replace_all(replace_all(markdown, "&", "&amp;"), "<", "&lt;"), ">", "&gt;");
    std::string html;
    bool in_list = false;
    for (auto& line : split(text, "\n")) {
        // The blank belongs to the mark, so "## x" does not match the first entry and the order of
        // the entries does not matter.
        for (const auto& [mark, tag] : HEADINGS)
            if (line.starts_with(mark)) {
                line = fmt::format("<{0}>{1}</{0}>", tag, line.substr(mark.size()));
                break;
            }
        line = with_stressed_words(line);
        const bool item = line.starts_with("- ");
        // The list tag is written only where items begin or end, so neighbouring items share one
        // list.
        if (item != in_list)
            html += item ? "<ul>" : "</ul>";
        in_list = item;
        html += (item ? "<li>" + line.substr(2) + "</li>" : line) + "\n";
    }
    // A list that runs to the last line has met no other line to close it.
    if (in_list)
        html += "</ul>";

    std::vector<std::string> blocks;
    for (const auto& part : split(html, "\n\n")) {
        const auto block = trimmed(part);
        // A block that begins with a heading or a list is kept as it is; another one becomes a
        // paragraph in which single line ends turn into breaks.
        if (block.starts_with("<h") || block.starts_with("<ul>"))
            blocks.push_back(block);
        else if (!block.empty())
            blocks.push_back("<p>" + replace_all(block, "\n", "<br>\n") + "</p>");
    }
    return join(blocks, "\n");
}

VerfahrensdokuResult VerfahrensdokuService::generate_documentation(const std::string& output_format,
    const VerfahrensdokuProfile& profile, const std::string& export_dir) const
{
    // Read first, so that a missing template ends the call before a folder or file is made.
    const auto content = read_template();
    const auto internal_dir = get_exports_root() / "gobd" / "verfahrensdoku";
    VerfahrensdokuResult result;
    result.export_dir = user_folder(export_dir, setting_.default_export_dir);
    for (const auto& folder : {internal_dir, result.export_dir})
        std::filesystem::create_directories(folder);
    // The name carries only the day, so a second run for the same company on that day meets the
    // earlier file, which put_in_place then rotates.
    const auto name = fmt::format("verfahrensdokumentation_{}_{}",
        company_slug(text_at(profile, "company_name")), file_stamp().substr(0, 8));
    // In an ISO time the date and the T fill the first eleven characters, so the next five are
    // hour and minute, such as 14:07.
    const auto generation_date = to_german(today()) + " " + local_now_iso().substr(11, 5);
    const auto text = filled(content, profile, setting_, result.export_dir, generation_date);

    result.internal_md_path = internal_dir / (name + ".md");
    result.exported_md_path = result.export_dir / (name + ".md");
    // The Markdown is in place before the PDF is tried, so it remains when printing fails.
    for (const auto& path : {result.internal_md_path, result.exported_md_path}) {
        auto made = path;
        platform::write_file_atomic(made += ".new", text);
        put_in_place(made, path);
    }
    // Upper and lower case do not matter, and whatever is not "pdf" gives Markdown only.
    if (to_lower(output_format) != "pdf")
        return result;

    const auto internal = internal_dir / (name + ".pdf");
    const auto exported = result.export_dir / (name + ".pdf");
    try {
        make_pdf(page(text, generation_date), internal, exported);
        // Set after make_pdf has returned, so the result does not name a PDF that was not made.
        result.internal_pdf_path = internal;
        result.exported_pdf_path = exported;
        result.pdf_generated = true;
    } catch (const pdf::HtmlPrintError& error) {
        // Only a failed print ends here; an error in copying or replacing goes on to the caller.
        LOG.error("PDF-Generierung fehlgeschlagen: {}", error.what());
    }
    return result;
}

}
