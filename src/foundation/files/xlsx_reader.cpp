#include "foundation/files/xlsx_reader.h"

#include "foundation/files/xml.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <libxml/xmlreader.h>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <zip.h>

namespace orvedo {

namespace {

constexpr std::uint64_t BYTES_PER_MEGABYTE = 1024 * 1024;

// The parts of a workbook are the entries of a ZIP file.
class Package {
public:
    Package(const std::filesystem::path& path, const XlsxLimits& limits)
        : limits_(limits), zip_(zip_open(from_path(path).c_str(), ZIP_RDONLY, nullptr), zip_discard),
          bytes_left_(limits.megabytes * BYTES_PER_MEGABYTE)
    {
        if (!zip_)
            throw XlsxError("Die Datei ist keine lesbare Excel-Arbeitsmappe (XLSX).");
        if (static_cast<std::uint64_t>(zip_get_num_entries(zip_.get(), 0)) > limits.entries)
            throw XlsxError("Die Excel-Arbeitsmappe hat zu viele Bestandteile.");
    }

    // Nothing when there is no such part.
    std::optional<std::string> read(const std::string& name)
    {
        const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> entry(
            zip_fopen(zip_.get(), name.c_str(), ZIP_FL_NOCASE), zip_fclose);
        if (!entry)
            return std::nullopt;
        std::string text;
        char buffer[64 * 1024];
        zip_int64_t got = 0;
        while ((got = zip_fread(entry.get(), buffer, sizeof buffer)) > 0) {
            const auto count = static_cast<std::uint64_t>(got);
            if (count > bytes_left_)
                throw XlsxError(fmt::format(
                    "Die Excel-Arbeitsmappe ist zu groß: entpackt mehr als {} MB.", limits_.megabytes));
            bytes_left_ -= count;
            text.append(buffer, count);
        }
        if (got < 0)
            throw XlsxError("Die Excel-Arbeitsmappe ist beschädigt: " + name);
        return text;
    }

    XmlDocument parse(const std::string& name)
    {
        constexpr size_t LARGEST = 10 * BYTES_PER_MEGABYTE;
        const auto text = read(name);
        if (!text)
            throw XlsxError("Die Excel-Arbeitsmappe ist unvollständig: " + name + " fehlt.");
        return parse_foreign_xml(*text, LARGEST);
    }

private:
    const XlsxLimits& limits_;
    std::unique_ptr<zip_t, decltype(&zip_discard)> zip_;
    std::uint64_t bytes_left_;
};

// Walks through a large part without keeping its tree.
class Walk {
public:
    explicit Walk(const std::string& xml)
        : reader_(xmlReaderForMemory(xml.data(), static_cast<int>(xml.size()), nullptr, nullptr,
                      XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_HUGE),
            xmlFreeTextReader)
    {
    }

    bool next()
    {
        if (std::exchange(closes_empty_element_, false)) {
            type_ = XML_READER_TYPE_END_ELEMENT;
            return true;
        }
        const int result = xmlTextReaderRead(reader_.get());
        if (result < 0)
            throw XlsxError("Die Excel-Arbeitsmappe ist beschädigt.");
        type_ = xmlTextReaderNodeType(reader_.get());
        if (type_ == XML_READER_TYPE_DOCUMENT_TYPE)
            throw XlsxError("Die Excel-Arbeitsmappe enthält eine Dokumenttyp-Deklaration und wird aus "
                            "Sicherheitsgründen nicht gelesen.");
        closes_empty_element_
            = type_ == XML_READER_TYPE_ELEMENT && xmlTextReaderIsEmptyElement(reader_.get());
        return result > 0;
    }

    bool opens(std::string_view name) const
    {
        return type_ == XML_READER_TYPE_ELEMENT && this->name() == name;
    }
    bool closes(std::string_view name) const
    {
        return type_ == XML_READER_TYPE_END_ELEMENT && this->name() == name;
    }
    std::string_view text() const
    {
        const bool has_text = type_ == XML_READER_TYPE_TEXT || type_ == XML_READER_TYPE_CDATA
            || type_ == XML_READER_TYPE_WHITESPACE || type_ == XML_READER_TYPE_SIGNIFICANT_WHITESPACE;
        return has_text ? view(xmlTextReaderConstValue(reader_.get())) : std::string_view();
    }
    std::string attribute(const char* name) const
    {
        xmlChar* value = xmlTextReaderGetAttribute(reader_.get(), BAD_CAST name);
        std::string text(view(value));
        xmlFree(value);
        return text;
    }

private:
    static std::string_view view(const xmlChar* text)
    {
        return text ? std::string_view(reinterpret_cast<const char*>(text)) : std::string_view();
    }
    std::string_view name() const { return view(xmlTextReaderConstLocalName(reader_.get())); }

    std::unique_ptr<xmlTextReader, decltype(&xmlFreeTextReader)> reader_;
    int type_ = 0;
    bool closes_empty_element_ = false;
};

// Collects a cell's text or value; the pronunciation beside it, in far-eastern files, is not part of it.
class CellText {
public:
    void follow(const Walk& walk)
    {
        if (walk.opens("rPh"))
            pronounced_ = true;
        else if (walk.closes("rPh"))
            pronounced_ = false;
        else if (walk.opens("t") || walk.opens("v"))
            inside_ = true;
        else if (walk.closes("t") || walk.closes("v"))
            inside_ = false;
        else if (inside_ && !pronounced_)
            text_ += walk.text();
    }

    std::string take() { return std::exchange(text_, {}); }

private:
    std::string text_;
    bool inside_ = false;
    bool pronounced_ = false;
};

// Control characters stand as _x000D_.
std::string without_escapes(std::string text)
{
    constexpr size_t LENGTH = 7;
    for (auto at = text.find("_x"); at != std::string::npos; at = text.find("_x", at + 1)) {
        const auto digits = text.substr(at + 2, 4);
        if (text.size() < at + LENGTH || text[at + LENGTH - 1] != '_'
            || digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos)
            continue;
        text.replace(at, LENGTH, from_code_points(std::u32string(1, std::stoul(digits, nullptr, 16))));
    }
    return text;
}

struct NumberFormat {
    bool has_date = false;
    bool has_time = false;
    size_t digits = 0; // fills up with zeros to this width
};

NumberFormat read_format(std::string_view code)
{
    // What is quoted, escaped or in brackets is text, colour or language.
    std::string letters;
    for (size_t at = 0; at < code.size() && code[at] != ';'; ++at) {
        if (code[at] == '"' || code[at] == '[')
            at = std::min(code.find(code[at] == '"' ? '"' : ']', at + 1), code.size());
        else if (code[at] == '\\' || code[at] == '_' || code[at] == '*')
            ++at;
        else
            letters += code[at];
    }
    letters = to_lower(letters);
    if (letters == "general")
        return {};
    NumberFormat format;
    format.has_time = letters.find_first_of("hs") != std::string::npos;
    format.has_date = letters.find_first_of("dy") != std::string::npos
        || (!format.has_time && letters.find('m') != std::string::npos);
    if (!letters.empty() && letters.find_first_not_of('0') == std::string::npos)
        format.digits = letters.size();
    return format;
}

NumberFormat built_in_format(int id)
{
    const auto within = [id](int first, int last) { return id >= first && id <= last; };
    return {.has_date = within(14, 17) || id == 22 || within(27, 31) || within(50, 58),
        .has_time = within(18, 22) || within(32, 36) || within(45, 47)};
}

std::string date_text(double days, const NumberFormat& format, bool from_1904)
{
    using namespace std::chrono;
    constexpr double SECONDS_PER_DAY = 86'400;
    constexpr double LAST_DAY = 2'958'465; // 9999-12-31
    if (days < 0 || days > LAST_DAY)
        return shortest_text(days);
    const seconds total(std::llround(days * SECONDS_PER_DAY));
    const auto day = total / 24h;
    const hh_mm_ss clock(total % 24h);
    const auto time = fmt::format(
        "{:02}:{:02}:{:02}", clock.hours().count(), clock.minutes().count(), clock.seconds().count());
    if (!format.has_date && day == 0)
        return time;
    // The first spreadsheet programs took 1900 for a leap year, and all others follow them.
    const Date first = from_1904 ? Date(year(1904), January, std::chrono::day(1))
        : day < 60               ? Date(year(1899), December, std::chrono::day(31))
                                 : Date(year(1899), December, std::chrono::day(30));
    const auto date = to_iso(add_days(first, static_cast<int>(day)));
    return format.has_time ? date + ' ' + time : date;
}

std::string number_text(const std::string& stored, const NumberFormat& format, bool from_1904)
{
    const auto number = parse_number(stored);
    if (!number)
        return stored;
    if (format.has_date || format.has_time)
        return date_text(*number, format, from_1904);
    // Spreadsheet programs show 15 digits; what follows is binary noise.
    constexpr double LARGEST_EXACT = 1e15;
    const double shown = parse_number(fmt::format("{:.15g}", *number)).value_or(*number);
    if (shown != std::floor(shown) || std::abs(shown) >= LARGEST_EXACT)
        return fmt::format("{}", shown);
    const auto text = std::to_string(std::llround(std::abs(shown)));
    const auto zeros = format.digits > text.size() ? format.digits - text.size() : 0;
    return (shown < 0 ? "-" : "") + std::string(zeros, '0') + text;
}

class Workbook {
public:
    Workbook(const std::filesystem::path& path, const XlsxLimits& limits)
        : limits_(limits), package_(path, limits)
    {
        book_name_ = relations("").find_type("/officeDocument");
        relations_ = relations(book_name_);
        read_formats();
        read_shared_texts();
    }

    std::vector<XlsxRow> read(std::string_view sheet)
    {
        const auto text = package_.read(sheet_part(sheet));
        if (!text)
            throw XlsxError("Die Excel-Arbeitsmappe ist unvollständig: Das Tabellenblatt fehlt.");
        std::vector<XlsxRow> rows;
        XlsxRow row;
        size_t column = 0;
        std::string type, style;
        CellText value;
        for (Walk walk(*text); walk.next(); value.follow(walk)) {
            if (walk.opens("row")) {
                row = {static_cast<size_t>(parse_integer(walk.attribute("r")).value_or(row.number + 1)), {}};
                column = 0;
            } else if (walk.opens("c")) {
                column = column_of(walk.attribute("r")).value_or(column + 1);
                type = walk.attribute("t");
                style = walk.attribute("s");
                value.take();
            } else if (walk.closes("c")) {
                put(row, column, cell_text(type, style, value.take()));
            } else if (walk.closes("row") && !row.cells.empty()) {
                rows.push_back(row);
            }
        }
        return rows;
    }

private:
    struct Relation {
        std::string id, type, part;
    };
    struct Relations : std::vector<Relation> {
        // Types are addresses, which differ between the two editions of the standard up to their last word.
        std::string find_type(std::string_view ending) const
        {
            const auto found
                = std::ranges::find_if(*this, [&](auto& entry) { return entry.type.ends_with(ending); });
            return found == end() ? "" : found->part;
        }
    };

    // What a part refers to; the package itself has the empty name.
    Relations relations(const std::string& part)
    {
        const auto slash = part.rfind('/') + 1;
        const auto folder = part.substr(0, slash);
        Relations result;
        const auto document = package_.parse(folder + "_rels/" + part.substr(slash) + ".rels");
        const auto* root = xmlDocGetRootElement(document.get());
        for (const auto* entry = xml_next(root, root); entry; entry = xml_next(entry, root)) {
            const auto target = xml_attribute(entry, "Target");
            const auto path = target.starts_with('/') ? to_path(target.substr(1)) : to_path(folder + target);
            const auto name = path.lexically_normal().generic_u8string();
            result.push_back({xml_attribute(entry, "Id"), xml_attribute(entry, "Type"),
                std::string(name.begin(), name.end())});
        }
        return result;
    }

    std::string sheet_part(std::string_view wanted)
    {
        const auto document = package_.parse(book_name_);
        const auto* root = xmlDocGetRootElement(document.get());
        std::vector<const xmlNode*> sheets;
        size_t active = 0;
        for (const auto* entry = xml_next(root, root); entry; entry = xml_next(entry, root)) {
            if (xml_name(entry) == "sheet")
                sheets.push_back(entry);
            else if (xml_name(entry) == "workbookView")
                active = static_cast<size_t>(parse_integer(xml_attribute(entry, "activeTab")).value_or(0));
            else if (xml_name(entry) == "workbookPr")
                from_1904_ = is_true(xml_attribute(entry, "date1904"));
        }
        if (!wanted.empty())
            active = static_cast<size_t>(std::ranges::find(sheets, wanted, [](auto* sheet) {
                return xml_attribute(sheet, "name");
            }) - sheets.begin());
        if (active >= sheets.size())
            throw XlsxError("Die Excel-Arbeitsmappe hat das gesuchte Tabellenblatt nicht.");
        const auto id = relation_id(sheets[active]);
        const auto relation = std::ranges::find(relations_, id, &Relation::id);
        return relation == relations_.end() ? "" : relation->part;
    }

    static bool is_true(std::string_view value) { return value == "1" || value == "true"; }

    static std::string relation_id(const xmlNode* sheet)
    {
        for (const xmlAttr* attribute = sheet->properties; attribute; attribute = attribute->next)
            if (attribute->ns && attribute->children
                && std::string_view(reinterpret_cast<const char*>(attribute->name)) == "id")
                return reinterpret_cast<const char*>(attribute->children->content);
        return {};
    }

    void read_formats()
    {
        const auto name = relations_.find_type("/styles");
        if (name.empty())
            return;
        const auto document = package_.parse(name);
        const auto* root = xmlDocGetRootElement(document.get());
        std::map<std::string, NumberFormat> own;
        for (const auto* entry = xml_next(root, root); entry; entry = xml_next(entry, root)) {
            if (xml_name(entry) == "numFmt")
                own[xml_attribute(entry, "numFmtId")] = read_format(xml_attribute(entry, "formatCode"));
            if (xml_name(entry) != "xf" || xml_name(entry->parent) != "cellXfs")
                continue;
            const auto id = xml_attribute(entry, "numFmtId");
            const auto found = own.find(id);
            formats_.push_back(found != own.end()
                    ? found->second
                    : built_in_format(static_cast<int>(parse_integer(id).value_or(0))));
        }
    }

    void read_shared_texts()
    {
        const auto name = relations_.find_type("/sharedStrings");
        const auto text = name.empty() ? std::nullopt : package_.read(name);
        if (!text)
            return;
        CellText value;
        for (Walk walk(*text); walk.next(); value.follow(walk))
            if (walk.closes("si"))
                shared_texts_.push_back(without_escapes(value.take()));
    }

    // "AB12" is column 28. Nothing for what is no reference.
    static std::optional<size_t> column_of(std::string_view reference)
    {
        constexpr size_t LAST_COLUMN = 16'384;
        size_t column = 0;
        for (const char letter : reference) {
            if (letter < 'A' || letter > 'Z' || column > LAST_COLUMN)
                break;
            column = column * 26 + static_cast<size_t>(letter - 'A' + 1);
        }
        return column >= 1 && column <= LAST_COLUMN ? std::optional(column) : std::nullopt;
    }

    std::string cell_text(const std::string& type, const std::string& style, std::string value) const
    {
        const auto index = [](const std::string& text, const auto& list) {
            const auto number = parse_integer(text).value_or(-1);
            return number < 0 ? list.size() : static_cast<size_t>(number);
        };
        if (type == "s") {
            const auto at = index(value, shared_texts_);
            return at < shared_texts_.size() ? shared_texts_[at] : "";
        }
        if (type == "inlineStr" || type == "str")
            return without_escapes(std::move(value));
        if (type == "b")
            return value == "1" ? "WAHR" : "FALSCH";
        if (type == "d")
            return replace_all(std::move(value), "T", " ");
        if (type == "e" || value.empty())
            return value;
        const auto at = index(style, formats_);
        return number_text(value, at < formats_.size() ? formats_[at] : NumberFormat(), from_1904_);
    }

    void put(XlsxRow& row, size_t column, std::string text)
    {
        if (text.empty())
            return;
        if (column > row.cells.size()) {
            cells_ += column - row.cells.size();
            if (cells_ > limits_.cells)
                throw XlsxError("Das Tabellenblatt ist zu groß.");
            row.cells.resize(column);
        }
        row.cells[column - 1] = std::move(text);
    }

    const XlsxLimits& limits_;
    Package package_;
    std::string book_name_;
    Relations relations_;
    std::vector<NumberFormat> formats_;
    std::vector<std::string> shared_texts_;
    bool from_1904_ = false;
    std::uint64_t cells_ = 0;
};

}

std::vector<XlsxRow> read_xlsx(
    const std::filesystem::path& path, std::string_view sheet, const XlsxLimits& limits)
{
    try {
        return Workbook(path, limits).read(sheet);
    } catch (const XmlError& error) {
        throw XlsxError(error.what());
    }
}

}
