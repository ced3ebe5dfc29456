/*
 * Works out which edition of ZUGFeRD an unpacked package holds. detect_publication asks three
 * sources in falling order of trust: the content of telling text files, the names below
 * "dokumentation/" and the name of the ZIP file. Version and language fall back through all three,
 * each on its own, so one record may mix sources; the date stops at the second.
 * source_version_label then makes a short label from that record.
 */
#include "einvoice/zugferd/publication.h"

#include "einvoice/zugferd/pack_files.h"
#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>
#include <regex>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

// Bounds the work of the regular expressions. The file is read whole and cut afterwards, so a
// version that stands further back is not found.
constexpr size_t READ_CHARACTERS = 300'000;
// Counts slashes and is itself excluded: "a/b/c/readme.txt" with three is read,
// "a/b/c/d/readme.txt" with four is not.
constexpr int DEEPEST_TEXT = 4;
constexpr std::string_view TEXT_EXTENSIONS[] = {".md", ".txt", ".xml", ".json"};
constexpr std::string_view TELLING_NAMES[]
    = {"metadata", "publication", "release", "version", "manifest", "info", "readme"};
// Labels that tell nothing about the edition. They are compared with a lowered request, so entries
// must be in lower case.
constexpr std::string_view GENERIC_VERSIONS[]
    = {"", "official", "official-infopaket", "official-infopaket-zip"};

const auto FLAGS = std::regex::icase | std::regex::optimize;

struct Edition {
    std::string version;
    std::string date;
    std::string language;
    std::string hint_file;

    // hint_file does not count: it only says where the values came from.
    bool is_empty() const { return version.empty() && date.empty() && language.empty(); }
};

// The order of the patterns decides when a text names both standards: "Factur-X 1.08 / ZUGFeRD
// 2.4" gives "2.4". Only two parts are kept, so "ZUGFeRD 2.3.2" gives "2.3".
std::string find_version(const std::string& text)
{
    static const std::regex ZUGFERD(R"(zugferd\D{0,6}(\d{1,3}\.\d{1,3}))", FLAGS);
    // Exactly two digits between separators, one for each part: "infopaket_zf24_de" gives "2.4",
    // while "zf243" does not match.
    static const std::regex SHORT(R"((?:^|[_\-\s])zf(\d)(\d)(?:[_\-\s.]|$))", FLAGS);
    static const std::regex FACTUR(R"(factur[-_ ]?x\D{0,6}(\d{1,3}\.\d{1,3}))", FLAGS);
    std::smatch found;
    if (std::regex_search(text, found, ZUGFERD))
        return found.str(1);
    if (std::regex_search(text, found, SHORT))
        return found.str(1) + "." + found.str(2);
    return std::regex_search(text, found, FACTUR) ? found.str(1) : "";
}

std::string find_date(const std::string& text)
{
    static const std::regex YEAR_FIRST(R"((20\d\d)[ _.\-/](\d\d)[ _.\-/](\d\d))", FLAGS);
    static const std::regex DAY_FIRST(R"((\d\d)[ _.\-/](\d\d)[ _.\-/](20\d\d))", FLAGS);
    std::smatch found;
    // Only the first match of each form is tried. If parse_date refuses it, the search goes on
    // with the day-first form: "04.12.2025" is turned round to "2025-12-04".
    if (std::regex_search(text, found, YEAR_FIRST))
        if (const auto date = parse_date(found.str(1) + "-" + found.str(2) + "-" + found.str(3)))
            return to_iso(*date);
    if (std::regex_search(text, found, DAY_FIRST))
        if (const auto date = parse_date(found.str(3) + "-" + found.str(2) + "-" + found.str(1)))
            return to_iso(*date);
    return {};
}

// The result follows the order of the list, not that of the text: "infopaket_en_de.zip" gives
// "de/en". Each code has its own search, so two neighbours may share the separator between them.
std::string find_language(const std::string& text)
{
    std::vector<std::string> found;
    for (const char* code : {"de", "en", "fr"})
        if (std::regex_search(
                text, std::regex(fmt::format(R"((?:^|[_\-\s./]){}(?:[_\-\s./]|$))", code), FLAGS)))
            found.emplace_back(code);
    return join(found, "/");
}

bool is_telling_text(const std::string& name)
{
    // Lowered before it is split, so that "README.TXT" meets the lists, which are in lower case.
    const auto path = to_path(to_lower(name));
    const auto file = from_path(path.filename());
    const auto is_in_name = [&](std::string_view word) { return file.find(word) != std::string::npos; };
    return std::ranges::count(name, '/') < DEEPEST_TEXT
        && std::ranges::find(TEXT_EXTENSIONS, from_path(path.extension())) != std::end(TEXT_EXTENSIONS)
        && std::ranges::any_of(TELLING_NAMES, is_in_name);
}

Edition edition_in_texts(const fs::path& folder, const std::vector<std::string>& names)
{
    for (const auto& name : names) {
        if (!is_telling_text(name))
            continue;
        const auto text = platform::read_file(folder / to_path(name)).text.substr(0, READ_CHARACTERS);
        // The first text that yields a version, a date or a language ends the search, even if it
        // lacks the other two; those are then taken from names and not from later texts.
        if (Edition edition{find_version(text), find_date(text), find_language(text), name};
            !edition.is_empty())
            return edition;
    }
    return {};
}

Edition edition_in_names(const std::vector<std::string>& names)
{
    Edition edition;
    std::string other_version;
    for (const auto& name : names) {
        if (!to_lower(name).starts_with("dokumentation/"))
            continue;
        const auto version = find_version(name);
        // A name that mentions ZUGFeRD beats an earlier one that does not. After
        // "Dokumentation/Factur-X_1.08.pdf", which only sets other_version,
        // "Dokumentation/ZUGFeRD_2.4.pdf" still makes the version "2.4" and takes over the hint.
        if (edition.version.empty() && !version.empty()
            && to_lower(name).find("zugferd") != std::string::npos) {
            edition.version = version;
            edition.hint_file = name;
        }
        other_version = text_or(other_version, version);
        edition.date = text_or(edition.date, find_date(name));
        edition.language = text_or(edition.language, find_language(name));
        // A date from an earlier name would have set the hint already, so edition.date can only
        // stem from this one. A name that gives just a language does not become the hint.
        if (edition.hint_file.empty() && !(version + edition.date).empty())
            edition.hint_file = name;
    }
    edition.version = text_or(edition.version, other_version);
    return edition;
}

}

Json detect_publication(const fs::path& unpacked, const std::string& zip_name, const std::string& zip_sha256)
{
    auto names = files_below(unpacked);
    // The searches take the first hit, so the order must not depend on how the file system lists
    // its folders.
    std::ranges::sort(names, {}, [](const auto& name) { return to_lower(name); });
    const auto in_texts = edition_in_texts(unpacked, names);
    const auto in_names = edition_in_names(names);
    const auto version = text_or(text_or(in_texts.version, in_names.version), find_version(zip_name));
    const auto date = text_or(in_texts.date, in_names.date);
    const auto language = text_or(text_or(in_texts.language, in_names.language), find_language(zip_name));
    const auto label = text_or(language_label(language), "unknown");
    // "metadata_priority" names the best source that gave anything, not the source of each value:
    // it is "explicit_metadata" even if the text held only the language.
    return {{"publication_family", "ZUGFeRD"}, {"official_version", version}, {"publication_date", date},
        {"language", language}, {"language_label", label}, {"source_zip_filename", zip_name},
        {"source_zip_sha256", zip_sha256},
        {"source_hint_file", text_or(in_texts.hint_file, in_names.hint_file)},
        {"metadata_priority",
            !in_texts.is_empty()       ? "explicit_metadata"
                : !in_names.is_empty() ? "package_structure"
                                       : "zip_filename"},
        {"display_label", publication_label("ZUGFeRD", version, label, date)}};
}

std::string source_version_label(const std::string& requested, const Json& publication)
{
    const auto wanted = trimmed(requested);
    if (std::ranges::find(GENERIC_VERSIONS, to_lower(wanted)) == std::end(GENERIC_VERSIONS))
        return wanted;
    std::string label = "official-infopaket";
    // Version "2.4", language "de/en" and date "2025-12-04" give
    // "official-infopaket-2-4-de-en-2025-12-04". Empty parts vanish together with their dash.
    for (const auto& part : {replace_all(text_at(publication, "official_version"), ".", "-"),
             replace_all(text_at(publication, "language"), "/", "-"),
             text_at(publication, "publication_date")})
        if (!part.empty())
            label += "-" + part;
    return label;
}

}
