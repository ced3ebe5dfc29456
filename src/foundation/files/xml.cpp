/*
 * Parses XML with libxml2 into documents that free themselves, and gives small helpers to read
 * their elements and to escape text. `parse_xml` goes straight to the parser, while
 * `parse_foreign_xml` first checks the size, then scans the raw bytes for excessive nesting or
 * attributes, and only then parses with handlers that stop at a document type or at the first
 * fatal error. Those handlers report through the parser context, which lives for one call. The
 * helpers walk the finished tree, and some return views into it.
 */
#include "foundation/files/xml.h"

#include "foundation/files/text_encoding.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <climits>
#include <fmt/format.h>
#include <libxml/parser.h>

namespace orvedo {

namespace {

std::string_view view(const xmlChar* text)
{
    // A null pointer must not reach the constructor of `string_view`, which would look for its
    // end. The view borrows the parser's memory.
    return text ? std::string_view(reinterpret_cast<const char*>(text)) : std::string_view();
}

struct FreeParser {
    void operator()(xmlParserCtxt* parser) const { xmlFreeParserCtxt(parser); }
};
using Parser = std::unique_ptr<xmlParserCtxt, FreeParser>;

Parser make_parser()
{
    // A static is initialised once even when several threads arrive together, so the library's
    // global setup runs a single time.
    static const bool initialised = (xmlInitParser(), true);
    (void)initialised;
    return Parser(xmlNewParserCtxt());
}

// Nothing when the text is no XML document.
XmlDocument read(xmlParserCtxt* parser, std::string_view text, int options)
{
    // The parser prints nothing itself; callers fetch its last error from the context, which
    // therefore has to outlive this call.
    XmlDocument document(xmlCtxtReadMemory(parser, text.data(), static_cast<int>(text.size()), nullptr,
        nullptr, options | XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING));
    // A document without a root element counts as none, so callers can rely on a root.
    return document && xmlDocGetRootElement(document.get()) ? std::move(document) : nullptr;
}

// The parser comes here before it reads any declaration of the document type.
void stop_at_document_type(void* context, const xmlChar*, const xmlChar*, const xmlChar*)
{
    // The parser passes its own context to its handlers, and `_private` holds the address of the
    // flag in `parse_foreign_xml`.
    auto* parser = static_cast<xmlParserCtxt*>(context);
    *static_cast<bool*>(parser->_private) = true;
    xmlStopParser(parser);
}

// Nobody reads on after it, and the parser repeats a whole comment for each further fault in it.
void stop_at_fatal_error(void* context, xmlError* error)
{
    if (error->level == XML_ERR_FATAL)
        xmlStopParser(static_cast<xmlParserCtxt*>(context));
}

// The parser compares each attribute of an element with all others, and looks for an element's namespace in
// all around it.
bool is_endless(std::string_view text)
{
    constexpr int MOST_ATTRIBUTES = 1000;
    constexpr int DEEPEST = 1000;
    constexpr std::pair<std::string_view, std::string_view> WITHOUT_TAGS[]
        = {{"<!--", "-->"}, {"<![CDATA[", "]]>"}, {"<?", "?>"}};
    // Elements open at this point: "<a><b/></a>" takes it to 1, leaves it there and brings it back
    // to 0.
    int depth = 0;
    for (auto at = text.find('<'); at < text.size(); at = text.find('<', at)) {
        const auto* part = std::ranges::find_if(
            WITHOUT_TAGS, [&](const auto& kind) { return text.substr(at).starts_with(kind.first); });
        if (part != std::end(WITHOUT_TAGS)) {
            // Signs like "<" inside these parts open no element. If the end is missing, `at`
            // becomes npos and the loop is over.
            at = text.find(part->second, at + part->first.size());
            continue;
        }
        const bool closes = text.substr(at + 1, 1) == "/";
        int attributes = 0;
        // Jumps from quote to quote, since a ">" within an attribute value does not end the tag.
        // Each quoted value counts as one attribute.
        for (++at; at < text.size() && text[at] != '>'; ++at)
            if (text[at] == '"' || text[at] == '\'') {
                at = text.find(text[at], at + 1);
                // A quote that is never closed gives false, as the parser reports that fault
                // itself; the 1001st value gives true.
                if (at == text.npos || ++attributes > MOST_ATTRIBUTES)
                    return at != text.npos;
            }
        // An end tag takes one off, a start tag adds one, and a tag that ends in "/>" changes
        // nothing.
        depth += closes ? -1 : text[at - 1] != '/';
        if (depth > DEEPEST)
            return true;
    }
    return false;
}

// UTF-16 has two bytes for each letter of a tag.
bool is_endless_in_any_encoding(std::string_view bytes)
{
    using namespace std::string_view_literals;
    // UTF-16 without a byte order mark shows by the zero byte beside its first "<". The mark that
    // fits is put in front for `decode_text`: bytes that begin 3C 00 get FF FE.
    const auto mark = bytes.starts_with("<\0"sv) ? "\xFF\xFE"sv
        : bytes.starts_with("\0<"sv)             ? "\xFE\xFF"sv
                                                 : ""sv;
    if (mark.empty() && !bytes.starts_with("\xFF\xFE"sv) && !bytes.starts_with("\xFE\xFF"sv))
        return is_endless(bytes);
    return is_endless(decode_text(std::string(mark).append(bytes)).value_or(""));
}

ForeignXmlError too_large(size_t limit)
{
    return {ForeignXmlError::Reason::too_large,
        fmt::format("Die XML-Datei ist zu groß: mehr als {} MB.", limit / (1024 * 1024))};
}

}

XmlDocument parse_xml(std::string_view text)
{
    const auto parser = make_parser();
    auto document = read(parser.get(), text, 0);
    if (!document) {
        // The error belongs to the parser, so its message is copied into the exception before the
        // parser is freed.
        const xmlError* error = xmlCtxtGetLastError(parser.get());
        // It names elements, however long their names are, and goes into logs.
        throw XmlError(
            error && error->message ? first_characters(trimmed(error->message), 300) : "no XML document");
    }
    return document;
}

XmlDocument parse_foreign_xml(std::string_view bytes, size_t limit)
{
    using Reason = ForeignXmlError::Reason;
    // `read` hands the length over as an int, so INT_MAX holds even when a caller allows more.
    if (bytes.size() > std::min<size_t>(limit, INT_MAX))
        throw too_large(limit);
    // Has to come before parsing, because XML_PARSE_HUGE below relaxes the parser's own limits on
    // depth.
    if (is_endless_in_any_encoding(bytes))
        throw ForeignXmlError(
            Reason::damaged, "Die XML-Datei ist beschädigt: Sie verschachtelt Elemente ohne Ende.");
    const auto parser = make_parser();
    parser->sax->serror = stop_at_fatal_error;
    bool has_document_type = false;
    parser->_private = &has_document_type;
    // Takes the place of the library's handler, so no document type is ever built.
    parser->sax->internalSubset = stop_at_document_type;
    // Invoices carry whole files as text, longer than the parser takes by default.
    auto document = read(parser.get(), bytes, XML_PARSE_HUGE | XML_PARSE_BIG_LINES);
    // Asked before the document is looked at: stopping the parser may also leave no document, and
    // the user would read that the file is damaged.
    if (has_document_type)
        throw ForeignXmlError(Reason::document_type,
            "Die XML-Datei enthält eine Dokumenttyp-Deklaration (DOCTYPE) und wird aus Sicherheitsgründen "
            "nicht gelesen.");
    if (!document) {
        const xmlError* error = xmlCtxtGetLastError(parser.get());
        // A file of nothing but white space is reported as holding no XML, whatever the parser
        // said about it.
        if (!error || !error->message || trimmed(bytes).empty())
            throw ForeignXmlError(Reason::damaged, "Die Datei enthält kein XML.");
        // The input ended while elements were still open, as in "<a><b>".
        const bool is_cut_off = error->code == XML_ERR_TAG_NOT_FINISHED;
        throw ForeignXmlError(Reason::damaged,
            fmt::format(
                "Die XML-Datei ist {} (Zeile {}).", is_cut_off ? "unvollständig" : "beschädigt", error->line),
            error->line);
    }
    return document;
}

XmlDocument parse_foreign_xml_file(const std::filesystem::path& path, size_t limit)
{
    std::error_code error;
    // The size is asked first so that a huge file is not loaded at all. If that fails, reading
    // goes on and gives the error; `parse_foreign_xml` measures the content again.
    const auto size = is_file(path) ? std::filesystem::file_size(path, error) : 0;
    if (!error && size > limit)
        throw too_large(limit);
    const auto content = is_file(path) ? platform::read_file(path) : platform::FileContent();
    if (!content.ok())
        throw ForeignXmlError(ForeignXmlError::Reason::unreadable,
            "Die XML-Datei ist nicht lesbar: " + text_or(content.error, from_path(path)));
    return parse_foreign_xml(content.text, limit);
}

// The view points into the document and ends with it, as does that of `xml_namespace`.
std::string_view xml_name(const xmlNode* element)
{
    return view(element->name);
}

std::string_view xml_namespace(const xmlNode* element)
{
    return element->ns ? view(element->ns->href) : std::string_view();
}

std::string xml_attribute(const xmlNode* element, const char* name, const char* name_space)
{
    // Without a namespace this finds only attributes that have none: "id" does not match "x:id".
    // The value is a copy that has to be given back with `xmlFree`.
    xmlChar* value = xmlGetNsProp(
        element, reinterpret_cast<const xmlChar*>(name), reinterpret_cast<const xmlChar*>(name_space));
    std::string text = trimmed(view(value));
    xmlFree(value);
    return text;
}

std::string xml_own_text(const xmlNode* element)
{
    std::string text;
    for (const xmlNode* child = element->children; child && child->type != XML_ELEMENT_NODE;
         child = child->next) {
        // Comments are passed over without ending the text: "<a>x<!--c-->y<b/>z</a>" gives "xy".
        if (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE)
            text += view(child->content);
    }
    return trimmed(text);
}

std::string xml_whole_text(const xmlNode* node)
{
    // The library returns a new string here, unlike the content that `xml_own_text` reads in
    // place.
    const std::unique_ptr<xmlChar, decltype(xmlFree)> text(xmlNodeGetContent(node), xmlFree);
    return text ? collapse_blanks(reinterpret_cast<const char*>(text.get())) : std::string();
}

const xmlNode* xml_next(const xmlNode* element, const xmlNode* root)
{
    if (const xmlNode* child = xmlFirstElementChild(const_cast<xmlNode*>(element)))
        return child;
    // Without a child, it climbs until a node has a following sibling, and stops at `root` so as
    // not to leave its subtree. In "<r><a><b/></a><c/></r>", starting from r as root, the calls
    // give a, b, c and then null.
    for (const xmlNode* node = element; node && node != root; node = node->parent) {
        if (const xmlNode* next = xmlNextElementSibling(const_cast<xmlNode*>(node)))
            return next;
    }
    return nullptr;
}

// Works letter by letter in one pass, so the "&" of an inserted entity is not escaped again. A
// second call on the result would do that: "<" becomes "&lt;" and then "&amp;lt;".
std::string escape_html(std::string_view text)
{
    std::string result;
    result.reserve(text.size());
    for (const char letter : text)
        switch (letter) {
        case '&':
            result += "&amp;";
            break;
        case '<':
            result += "&lt;";
            break;
        case '>':
            result += "&gt;";
            break;
        case '"':
            result += "&#34;";
            break;
        case '\'':
            result += "&#39;";
            break;
        default:
            result += letter;
        }
    return result;
}

}
