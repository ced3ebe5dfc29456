/*
 * Turns validation reports into plain text for people, from the HTML page or from the XML. An HTML
 * page passes through three steps in a fixed order: tags are replaced, character references
 * decoded, then lines and table cells arranged. An XML report is first searched in a general way,
 * whoever wrote it, and then read again by the readers of known reports, whose results take
 * precedence. Unreadable files and broken XML come back as a German text in place of the result.
 */
#include "einvoice/xrechnung/report_text.h"

#include "einvoice/xrechnung/report.h"
#include "foundation/files/text_encoding.h"
#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

// Counted in characters: the column for the names in rows of two cells.
constexpr size_t KEY_WIDTH = 38;
// Limits only the list; the number above it counts all problems.
constexpr size_t LISTED_PROBLEMS = 20;

// What stands for a tag in the text; every other tag becomes a blank.
constexpr std::pair<std::string_view, const char*> TAG_TEXTS[] = {
    {"br", "\n"},
    {"li", "\n- "},
    {"/li", "\n"},
    {"table", "\n"},
    {"/table", "\n"},
    {"thead", "\n"},
    {"/thead", "\n"},
    {"tbody", "\n"},
    {"/tbody", "\n"},
    {"tfoot", "\n"},
    {"/tfoot", "\n"},
    {"tr", ""},
    {"/tr", "\n"},
    {"td", ""},
    {"th", ""},
    {"/td", "\t"},
    {"/th", "\t"},
    {"h1", "\n"},
    {"h2", "\n"},
    {"h3", "\n"},
    {"h4", "\n"},
    {"h5", "\n"},
    {"h6", "\n"},
    {"/h1", "\n"},
    {"/h2", "\n"},
    {"/h3", "\n"},
    {"/h4", "\n"},
    {"/h5", "\n"},
    {"/h6", "\n"},
    {"/p", "\n"},
    {"/div", "\n"},
    {"/section", "\n"},
    {"/article", "\n"},
    {"/dl", "\n"},
    {"/dt", "\n"},
    {"/dd", "\n"},
    {"/hr", "\n"},
};

const char* text_for_tag(std::string_view name)
{
    for (const auto& [tag, text] : TAG_TEXTS) {
        if (tag == name)
            return text;
    }
    return " ";
}

// The name of the tag that begins there, in lower case, with the slash of a closing one.
std::string tag_name(std::string_view tag)
{
    // "/TD class" gives "/td" and "br/" gives "br". A comment or a doctype begins with "!" and
    // gives an empty name, which text_for_tag turns into a blank.
    size_t end = tag.starts_with('/') ? 1 : 0;
    while (end < tag.size() && std::isalnum(static_cast<unsigned char>(tag[end])))
        ++end;
    return to_lower(tag.substr(0, end));
}

std::string without_tags(const std::string& html)
{
    const std::string lowered = to_lower(html);
    // Lower case may change the length of a few letters; then the tags are looked for in the text itself.
    const std::string& searched = lowered.size() == html.size() ? lowered : html;
    std::string text;
    for (size_t at = 0; at < html.size();) {
        // The search starts two further on, so a tag has at least one character between its
        // brackets. A "<" without any ">" after it is kept as text.
        const size_t end = html[at] == '<' ? html.find('>', at + 2) : html.npos;
        if (end == html.npos) {
            text += html[at++];
            continue;
        }
        const std::string name = tag_name(std::string_view(html).substr(at + 1, end - at - 1));
        at = end + 1;
        if (name == "script" || name == "style") {
            // The content of scripts and styles is no text for people. The 3 stands for "<", "/"
            // and ">": with "script" the jump is 9 characters. Without a closing tag only the
            // opening one is dropped.
            const size_t close = searched.find("</" + name + ">", at);
            at = close == html.npos ? at : close + name.size() + 3;
        }
        text += text_for_tag(name);
    }
    return text;
}

std::vector<std::string> lines_of(std::string text)
{
    // "\r\n" has to come first, or it would turn into two line breaks and leave an empty line.
    for (const char* line_break :
        {"\r\n", "\r", "\v", "\f", "\x1C", "\x1D", "\x1E", "\u0085", "\u2028", "\u2029"})
        text = replace_all(std::move(text), line_break, "\n");
    return split(text, "\n");
}

// Cells side by side: two as a name and its value, more with bars between them.
std::string row_text(const std::string& line)
{
    std::vector<std::string> cells;
    // Empty cells are dropped before counting, so a row of three cells with one empty is shown as
    // a name and its value.
    for (const std::string& cell : split(line, "\t")) {
        if (std::string text = collapse_blanks(cell); !text.empty())
            cells.push_back(std::move(text));
    }
    if (cells.size() != 2)
        return join(cells, " | ");
    // Counts characters and not bytes, otherwise names with umlauts would push their values out of
    // line.
    const size_t width = to_code_points(cells[0]).size();
    if (width > KEY_WIDTH)
        return cells[0] + ": " + cells[1];
    // A name of 10 characters gets 29 blanks, one of 38 gets a single one, so both values begin in
    // the same column.
    return cells[0] + std::string(KEY_WIDTH - width + 1, ' ') + cells[1];
}

std::string arranged(const std::string& text)
{
    std::vector<std::string> rows;
    for (const std::string& line : lines_of(text)) {
        // Non-breaking spaces become ordinary ones first, so that a line made up of nothing else
        // counts as empty.
        const std::string content = trimmed(replace_all(line, "\u00A0", " "));
        // Several empty lines in a row shrink to one, and those before the first row vanish.
        if (std::string row = row_text(content); !row.empty())
            rows.push_back(std::move(row));
        else if (content.empty() && !rows.empty() && !rows.back().empty())
            rows.emplace_back();
    }
    return trimmed(join(rows, "\n"));
}

const Json& entity_names()
{
    // Read at the first call and kept until the program ends.
    static const Json names = read_json_file(get_resource_path("resources/html_entities.json")).value;
    return names;
}

// The character of a reference without "&" and ";"; nothing when it names none.
std::string referenced_text(std::string_view name)
{
    if (!name.starts_with('#'))
        return text_at(entity_names(), name);
    name.remove_prefix(1);
    const bool hex = name.starts_with('x') || name.starts_with('X');
    if (hex)
        name.remove_prefix(1);
    uint32_t point = 0;
    const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), point, hex ? 16 : 10);
    // The number has to fill the whole reference: "#12a" and a number beyond 32 bits name nothing,
    // so the caller leaves the text as it stands.
    if (error != std::errc() || end != name.data() + name.size())
        return {};
    // In HTML these mean the letters of Windows-1252: "&#150;" is a dash.
    if (point >= 0x80 && point < 0xA0)
        if (auto letter = decode_text(std::string(1, static_cast<char>(point))))
            return std::move(*letter);
    // Zero, values beyond Unicode and the halves of surrogate pairs are no characters of their
    // own; the replacement character stands in for them.
    if (point == 0 || point > 0x10FFFF || (point >= 0xD800 && point < 0xE000))
        point = 0xFFFD;
    return from_code_points(std::u32string(1, static_cast<char32_t>(point)));
}

struct ReportFindings {
    std::string conformance;
    std::string assessment;
    std::vector<std::string> problems;
};

// Keeps the first verdict found. "Bewertung: Annahme" gives "Annahme", a text without a colon is
// taken whole, and an empty rest leaves the field open for a later element.
void find_verdict(const std::string& text, std::initializer_list<const char*> words, std::string& verdict)
{
    for (const char* word : words) {
        if (verdict.empty() && text.find(word) != text.npos) {
            const size_t colon = text.find(':');
            verdict = colon == text.npos ? text : trimmed(text.substr(colon + 1));
        }
    }
}

// Takes the first "text" child; when that is empty or absent, the text of the assertion itself has
// to do.
std::string assertion_message(const xmlNode* assertion)
{
    for (const xmlNode* child = assertion->children; child; child = child->next) {
        if (child->type == XML_ELEMENT_NODE && xml_name(child) == "text") {
            if (std::string text = xml_own_text(child); !text.empty())
                return text;
            break;
        }
    }
    return xml_own_text(assertion);
}

// Goes by element names and words alone, so that it also works for reports whose structure is not
// known here.
ReportFindings read_foreign_report(const xmlNode* root)
{
    ReportFindings findings;
    for (const xmlNode* element = root; element; element = xml_next(element, root)) {
        if (xml_name(element) == "failed-assert") {
            if (std::string message = assertion_message(element); !message.empty())
                findings.problems.push_back(std::move(message));
        }
        const std::string text = xml_own_text(element);
        find_verdict(text, {"Konformitätsprüfung", "Conformance check"}, findings.conformance);
        find_verdict(text, {"Bewertung", "Assessment"}, findings.assessment);
    }
    return findings;
}

// The official validator's report and our own summary say more than any report of unknown make.
void read_known_report(const std::filesystem::path& path, ReportFindings& findings)
{
    const auto report = read_validation_report(path);
    // What the general search found stays only where the known reader has nothing.
    findings.conformance = text_or(report.conformance, findings.conformance);
    findings.assessment = text_or(report.assessment, findings.assessment);
    const auto known = read_findings(path);
    // Both searches may have found the same problems, so the earlier list gives way as soon as
    // there are known findings. Notices are left out below, so a report with nothing but notices
    // ends with no problems at all.
    if (!known.empty())
        findings.problems.clear();
    for (const auto& finding : known)
        if (finding.severity != Severity::info)
            findings.problems.push_back(
                finding.rule.empty() ? finding.message : finding.rule + ": " + finding.message);
}

std::string file_name(const std::filesystem::path& path)
{
    return from_path(path.filename());
}

}

std::string decode_html_references(std::string_view text)
{
    std::string decoded;
    for (size_t at = 0; at < text.size();) {
        // A reference is short; 40 characters or more up to the semicolon mean an ordinary "&". In
        // "A & B; C" the part between names nothing, so the "&" is copied and the search goes on
        // right behind it.
        const size_t end = text[at] == '&' ? text.find(';', at) : text.npos;
        const std::string character = end != text.npos && end - at < 40
            ? referenced_text(text.substr(at + 1, end - at - 1))
            : std::string();
        if (character.empty()) {
            decoded += text[at++];
        } else {
            decoded += character;
            // Goes on behind the semicolon, so the result is not decoded again: "&amp;lt;" becomes
            // "&lt;" and stays so.
            at = end + 1;
        }
    }
    return decoded;
}

std::string text_of_html(const std::string& html)
{
    // Tags have to go before the references are decoded, or "&lt;b&gt;" would be taken for a tag
    // and vanish. Arranging comes last, because decoding may bring in further blanks and line
    // breaks.
    return arranged(decode_html_references(without_tags(html)));
}

std::string extract_text_from_html(const std::filesystem::path& html_path, size_t max_chars)
{
    const platform::FileContent file = platform::read_file(html_path);
    if (!file.ok())
        return "HTML-Report konnte nicht gelesen werden: " + file.error + "\nPfad: " + from_path(html_path);
    // Tags take up part of the page, so 2000 characters more than wanted are converted: a limit of
    // 10000 reads 12000. The limit itself is applied to the finished text below.
    const std::string html = first_characters(file.text, max_chars + 2000);
    if (html.empty())
        return "HTML-Report ist leer: " + file_name(html_path);

    std::string text = text_of_html(html);
    if (text.empty())
        return "HTML-Report erkannt: " + file_name(html_path)
            + "\n\nDer Inhalt konnte nicht als Text extrahiert werden. Bitte 'Report öffnen' verwenden.";
    const std::string cut = first_characters(text, max_chars);
    // The note is added on top of max_chars, so a shortened text is slightly longer than the
    // limit.
    return cut.size() < text.size() ? cut + "\n\n... (gekürzt) ..." : text;
}

std::string extract_human_report_summary(const std::filesystem::path& xml_path)
{
    const auto unreadable = [&](const std::string& error) {
        return "Report konnte nicht gelesen werden: " + error + "\nPfad: " + from_path(xml_path);
    };
    const platform::FileContent file = platform::read_file(xml_path);
    if (!file.ok())
        return unreadable(file.error);
    ReportFindings findings;
    try {
        const XmlDocument document = parse_xml(file.text);
        findings = read_foreign_report(xmlDocGetRootElement(document.get()));
        // Must follow the general search, as it overrides or keeps what that one found. It reads
        // the file anew from its path, and its XmlError ends in the same message.
        read_known_report(xml_path, findings);
    } catch (const XmlError& error) {
        return unreadable(error.what());
    }

    std::vector<std::string> lines{
        "VALIDIERUNGS-ZUSAMMENFASSUNG", std::string(40, '='), "Datei: " + file_name(xml_path)};
    if (!findings.conformance.empty())
        lines.push_back("Konformitätsprüfung: " + findings.conformance);
    if (!findings.assessment.empty())
        lines.push_back("Bewertung: " + findings.assessment);
    lines.push_back(fmt::format("Fehlende Regeln / Asserts: {}", findings.problems.size()));
    if (!findings.problems.empty()) {
        lines.insert(lines.end(), {"", "Probleme (Auszug):"});
        // With 35 problems the line above says 35 and 20 are listed. Blanks are collapsed so that
        // each problem stays on one line.
        for (size_t i = 0; i < std::min(LISTED_PROBLEMS, findings.problems.size()); ++i)
            lines.push_back("- " + collapse_blanks(findings.problems[i]));
    }
    lines.insert(lines.end(), {"", "Hinweis: Für vollständige Darstellung 'Report öffnen' verwenden."});
    return join(lines, "\n");
}

}
