/*
 * Checks XML documents against an XSD schema with libxml2 and returns the errors as a list. `load`
 * hands out schemas from a process-wide store keyed by absolute path, and the constructor parses
 * the file for it. `check` then runs a document against the parsed schema in a context of its own.
 * Parsing and checking both send their errors through `collect` into a local list, which decides
 * the exception's text in one case and is the result in the other.
 */
#include "foundation/files/xml_schema.h"

#include "foundation/files/read_once.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <libxml/xmlIO.h>
#include <libxml/xmlschemas.h>

namespace orvedo {

namespace {

using Findings = std::vector<XmlSchemaFinding>;

// From XML_SCHEMAV_NOROOT on; the library itself knows only their numbers.
constexpr const char* TYPE_NAMES[] = {"NOROOT", "UNDECLAREDELEM", "NOTTOPLEVEL", "MISSING", "WRONGELEM",
    "NOTYPE", "NOROLLBACK", "ISABSTRACT", "NOTEMPTY", "ELEMCONT", "HAVEDEFAULT", "NOTNILLABLE",
    "EXTRACONTENT", "INVALIDATTR", "INVALIDELEM", "NOTDETERMINIST", "CONSTRUCT", "INTERNAL", "NOTSIMPLE",
    "ATTRUNKNOWN", "ATTRINVALID", "VALUE", "FACET", "CVC_DATATYPE_VALID_1_2_1", "CVC_DATATYPE_VALID_1_2_2",
    "CVC_DATATYPE_VALID_1_2_3", "CVC_TYPE_3_1_1", "CVC_TYPE_3_1_2", "CVC_FACET_VALID", "CVC_LENGTH_VALID",
    "CVC_MINLENGTH_VALID", "CVC_MAXLENGTH_VALID", "CVC_MININCLUSIVE_VALID", "CVC_MAXINCLUSIVE_VALID",
    "CVC_MINEXCLUSIVE_VALID", "CVC_MAXEXCLUSIVE_VALID", "CVC_TOTALDIGITS_VALID", "CVC_FRACTIONDIGITS_VALID",
    "CVC_PATTERN_VALID", "CVC_ENUMERATION_VALID", "CVC_COMPLEX_TYPE_2_1", "CVC_COMPLEX_TYPE_2_2",
    "CVC_COMPLEX_TYPE_2_3", "CVC_COMPLEX_TYPE_2_4", "CVC_ELT_1", "CVC_ELT_2", "CVC_ELT_3_1", "CVC_ELT_3_2_1",
    "CVC_ELT_3_2_2", "CVC_ELT_4_1", "CVC_ELT_4_2", "CVC_ELT_4_3", "CVC_ELT_5_1_1", "CVC_ELT_5_1_2",
    "CVC_ELT_5_2_1", "CVC_ELT_5_2_2_1", "CVC_ELT_5_2_2_2_1", "CVC_ELT_5_2_2_2_2", "CVC_ELT_6", "CVC_ELT_7",
    "CVC_ATTRIBUTE_1", "CVC_ATTRIBUTE_2", "CVC_ATTRIBUTE_3", "CVC_ATTRIBUTE_4", "CVC_COMPLEX_TYPE_3_1",
    "CVC_COMPLEX_TYPE_3_2_1", "CVC_COMPLEX_TYPE_3_2_2", "CVC_COMPLEX_TYPE_4", "CVC_COMPLEX_TYPE_5_1",
    "CVC_COMPLEX_TYPE_5_2", "ELEMENT_CONTENT", "DOCUMENT_ELEMENT_MISSING", "CVC_COMPLEX_TYPE_1", "CVC_AU",
    "CVC_TYPE_1", "CVC_TYPE_2", "CVC_IDC", "CVC_WILDCARD", "MISC"};
// `type_name` uses the distance from the first constant as index, so the build stops if the
// library's range has another length than the table.
static_assert(std::size(TYPE_NAMES) == XML_SCHEMAV_MISC - XML_SCHEMAV_NOROOT + 1);

// Newer versions of the library hand over a constant error.
template <typename Error>
void collect(void* findings, Error* error)
{
    // Warnings are left out, so a document with nothing but warnings counts as valid. `int2` is
    // the column, 0 when unknown. `Error` follows from the handler type that the library's setter
    // expects.
    if (error->level >= XML_ERR_ERROR)
        static_cast<Findings*>(findings)->push_back(
            {trimmed(error->message ? error->message : ""), error->line, error->int2, error->code});
}

}

std::string XmlSchemaFinding::type_name() const
{
    // The type XML_SCHEMAV_NOROOT + 3 gives "SCHEMAV_MISSING"; a type outside the range is shown
    // as its number.
    const bool is_named = type >= XML_SCHEMAV_NOROOT && type <= XML_SCHEMAV_MISC;
    return is_named ? std::string("SCHEMAV_") + TYPE_NAMES[type - XML_SCHEMAV_NOROOT] : std::to_string(type);
}

std::shared_ptr<const XmlSchema> XmlSchema::load(const std::filesystem::path& xsd)
{
    // Asked on each call, even for a schema loaded before, so that a missing file gets its own
    // message and not the one for a faulty schema.
    if (!is_file(xsd))
        throw XmlError("Das XML-Schema fehlt: " + from_path(xsd));
    static ReadOnce<std::shared_ptr<const XmlSchema>> loaded;
    // The absolute path makes relative and full spellings of one file share an entry.
    return loaded.get(
        platform::absolute_path(xsd), [&] { return std::shared_ptr<const XmlSchema>(new XmlSchema(xsd)); });
}

XmlSchema::XmlSchema(const std::filesystem::path& xsd)
{
    // A schema names others by their address on the web; only those beside it are read.
    static const bool offline = (xmlSetExternalEntityLoader(xmlNoNetExternalEntityLoader), true);
    (void)offline;
    Findings findings;
    const std::unique_ptr<xmlSchemaParserCtxt, decltype(&xmlSchemaFreeParserCtxt)> parser(
        xmlSchemaNewParserCtxt(from_path(xsd).c_str()), xmlSchemaFreeParserCtxt);
    if (parser) {
        // Must be set before parsing, or the errors would not reach `findings`. The list lives on
        // this stack frame, which is enough as the parser is freed here too.
        xmlSchemaSetParserStructuredErrors(parser.get(), collect, &findings);
        schema_.reset(xmlSchemaParse(parser.get()), xmlSchemaFree);
    }
    // Only the first error goes into the message, with its line. The list is empty when the parser
    // could not even be created.
    if (!schema_)
        throw XmlError(fmt::format("Das XML-Schema {} ist fehlerhaft: {}", from_path(xsd.filename()),
            findings.empty() ? "nicht lesbar"
                             : fmt::format("Zeile {}: {}", findings.front().line, findings.front().message)));
}

std::vector<XmlSchemaFinding> XmlSchema::check(const XmlDocument& document) const
{
    Findings findings;
    // Belongs to this call alone, so findings of different documents do not mix, while the schema
    // is shared.
    const std::unique_ptr<xmlSchemaValidCtxt, decltype(&xmlSchemaFreeValidCtxt)> run(
        xmlSchemaNewValidCtxt(schema_.get()), xmlSchemaFreeValidCtxt);
    if (!run)
        throw std::bad_alloc();
    xmlSchemaSetValidStructuredErrors(run.get(), collect, &findings);
    const int result = xmlSchemaValidateDoc(run.get(), document.get());
    // Below 0 the check itself failed, 0 means valid, and above 0 the document is invalid. An
    // invalid document without findings has to throw, since callers would take the empty list for
    // a valid one.
    if (result < 0 || (result > 0 && findings.empty()))
        throw XmlError("Die Prüfung gegen das XML-Schema ist fehlgeschlagen.");
    return findings;
}

}
