/*
 * Builds the XMP metadata of a hybrid invoice as text. hybrid_xmp_packet walks the schemas once
 * and collects two parts for each: schema_declaration describes the properties, and schema_values
 * states them for this invoice. Both read the same PROPERTIES table, so that what is stated is
 * also declared, as PDF/A demands of properties it does not define itself. Missing or blank
 * entries in the given metadata fall back to defaults.
 */
#include "pdf/files/hybrid_metadata.h"

#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

struct Schema {
    const char* title;
    const char* uri;
    const char* prefix;
};

// The trailing "#" is part of the namespace, and a reader compares the URI to the letter.
constexpr Schema SCHEMAS[] = {
    {"Factur-X PDF/A Extension Schema", "urn:factur-x:pdfa:CrossIndustryDocument:invoice:1p0#", "fx"},
    {"ZUGFeRD PDF/A Extension Schema", "urn:ferd:pdfa:CrossIndustryDocument:invoice:1p0#", "zf"},
};

struct Property {
    const char* name;
    const char* description;
    const char* meta_key;
    // Taken when the metadata has nothing under meta_key.
    const char* otherwise;
};

constexpr Property PROPERTIES[] = {
    {"DocumentType", "Business document type", "document_type", "INVOICE"},
    {"DocumentFileName", "Embedded XML file name", "attachment_name", "factur-x.xml"},
    {"Version", "ZUGFeRD/Factur-X XMP version", "xmp_version", "1.0"},
    {"ConformanceLevel", "Profile conformance level", "profile", "EN 16931"},
};

std::string value_or(const Json& meta, const char* key, const std::string& otherwise)
{
    const auto value = trimmed_at(meta, key);
    return value.empty() ? otherwise : value;
}

std::string conformance(const Json& meta)
{
    const auto level = to_upper(trimmed_at(meta, "pdfaid_conformance"));
    // A missing entry or another letter becomes "B", the level that asks least.
    return level == "A" || level == "U" ? level : "B";
}

// The profile as the metadata name it.
std::string conformance_level(const std::string& profile)
{
    // Just one profile has its spelling adjusted: "en16931" becomes "EN 16931", while "EXTENDED"
    // stays as it is.
    return to_upper(replace_all(profile, " ", "")) == "EN16931" ? "EN 16931" : profile;
}

std::string schema_declaration(const Schema& schema)
{
    std::string properties;
    // Nothing is escaped here, since the texts come from the constant tables above.
    for (const auto& property : PROPERTIES)
        properties += fmt::format(R"(         <rdf:li rdf:parseType="Resource">
          <pdfaProperty:name>{}</pdfaProperty:name>
          <pdfaProperty:valueType>Text</pdfaProperty:valueType>
          <pdfaProperty:category>external</pdfaProperty:category>
          <pdfaProperty:description>{}</pdfaProperty:description>
         </rdf:li>
)",
            property.name, property.description);
    // fmt reads the raw string, so a literal brace in it would have to be doubled.
    return fmt::format(R"(     <rdf:li rdf:parseType="Resource">
      <pdfaSchema:schema>{}</pdfaSchema:schema>
      <pdfaSchema:namespaceURI>{}</pdfaSchema:namespaceURI>
      <pdfaSchema:prefix>{}</pdfaSchema:prefix>
      <pdfaSchema:property>
       <rdf:Seq>
{}       </rdf:Seq>
      </pdfaSchema:property>
     </rdf:li>
)",
        schema.title, schema.uri, schema.prefix, properties);
}

std::string schema_values(const Schema& schema, const Json& meta, const std::string& attachment_name)
{
    std::string values;
    for (const auto& property : PROPERTIES) {
        // A string_view compares the characters; two const char pointers would compare addresses.
        const bool names_file = std::string_view(property.name) == "DocumentFileName";
        // For the file name three sources count in turn: attachment_name in the metadata, the
        // argument, then "factur-x.xml".
        const auto otherwise = names_file && !attachment_name.empty() ? attachment_name : property.otherwise;
        // Escaped because a file name such as "A&B.xml" would otherwise break the XML.
        values += fmt::format("   <{0}:{1}>{2}</{0}:{1}>\n", schema.prefix, property.name,
            escape_html(conformance_level(value_or(meta, property.meta_key, otherwise))));
    }
    return fmt::format("  <rdf:Description rdf:about=\"\" xmlns:{}=\"{}\">\n{}  </rdf:Description>\n",
        schema.prefix, schema.uri, values);
}

}

std::string hybrid_xmp_packet(const Json& profile_meta, const std::string& attachment_name)
{
    std::string declarations;
    std::string values;
    for (const auto& schema : SCHEMAS) {
        declarations += schema_declaration(schema);
        values += schema_values(schema, profile_meta, trimmed(attachment_name));
    }
    // The placeholders are filled in order: part, conformance, declarations, values. The
    // conformance needs no escaping, as it is one of three letters.
    return fmt::format("<?xpacket begin=\"\uFEFF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
                       R"(<x:xmpmeta xmlns:x="adobe:ns:meta/" x:xmptk="Orvedo">
 <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
  <rdf:Description rdf:about="" xmlns:pdfaid="http://www.aiim.org/pdfa/ns/id/">
   <pdfaid:part>{}</pdfaid:part>
   <pdfaid:conformance>{}</pdfaid:conformance>
  </rdf:Description>
  <rdf:Description rdf:about=""
    xmlns:pdfaExtension="http://www.aiim.org/pdfa/ns/extension/"
    xmlns:pdfaSchema="http://www.aiim.org/pdfa/ns/schema#"
    xmlns:pdfaProperty="http://www.aiim.org/pdfa/ns/property#">
   <pdfaExtension:schemas>
    <rdf:Bag>
{}    </rdf:Bag>
   </pdfaExtension:schemas>
  </rdf:Description>
{} </rdf:RDF>
</x:xmpmeta>
<?xpacket end="w"?>)",
        escape_html(value_or(profile_meta, "pdfaid_part", "3")), conformance(profile_meta), declarations,
        values);
}

}
