/*
 * Feeds the parser for foreign XML with documents it must refuse, by reason, by line and within a
 * time limit, and with odd ones it must accept. What XmlWriter produces goes through the same
 * parser, which shows that texts survive the round trip. The schema test shares one loaded schema
 * among threads and then replaces its file to see that the change is noticed.
 */
#include "foundation/files/xml.h"

#include "foundation/files/xml_schema.h"
#include "foundation/files/xml_writer.h"
#include "support/app_data.h"

#include <ctime>
#include <fmt/format.h>
#include <functional>
#include <gmock/gmock.h>
#include <thread>

namespace orvedo {
namespace {

using testing::HasSubstr;

TEST(ForeignXml, IsRefusedWithTheReason)
{
    using Reason = ForeignXmlError::Reason;
    struct {
        std::string text;
        Reason reason;
        int line;
    } const cases[] = {
        {"<!DOCTYPE a [<!ENTITY x SYSTEM 'file:///etc/passwd'>]><a>&x;</a>", Reason::document_type, 0},
        {"<?xml version='1.0'?>\n<!-- x -->\n<!DOCTYPE a SYSTEM 'http://localhost/a.dtd'><a/>",
            Reason::document_type, 0},
        {"<a>\n<b></a>", Reason::damaged, 2},
        {"", Reason::damaged, 0},
        {"Rechnung", Reason::damaged, 1},
        {"<a>" + std::string(2000, 'x') + "</a>", Reason::too_large, 0},
    };
    for (const auto& [text, reason, line] : cases)
        try {
            // Only the last text is longer than 1000 characters, so the size cannot hide the
            // reason of the others.
            parse_foreign_xml(text, 1000);
            ADD_FAILURE() << text;
        } catch (const ForeignXmlError& error) {
            EXPECT_EQ(error.reason, reason) << text;
            EXPECT_EQ(error.line, line) << text;
        }
    EXPECT_THROW(parse_foreign_xml_file("/missing.xml"), ForeignXmlError);
}

TEST(ForeignXml, MayCarryLargeFilesAsText)
{
    // libxml2 refuses a text node above 10,000,000 characters unless told to allow huge ones. The
    // document type inside the comment is mere text and must not lead to a refusal.
    const auto document
        = parse_foreign_xml("<a><!-- <!DOCTYPE b> -->" + std::string(12'000'000, 'x') + "</a>");
    EXPECT_EQ(xml_own_text(xmlDocGetRootElement(document.get())).size(), 12'000'000u);
}

TEST(ForeignXml, TakesNoTimeToRefuseWhatWouldKeepTheParserBusy)
{
    const auto repeated = [](int times, const std::function<std::string(int)>& part) {
        std::string text;
        for (int i = 0; i < times; ++i)
            text += part(i);
        return text;
    };
    // Each name differs, since a repeated attribute would be refused as damaged whatever their
    // number.
    const auto attributes = repeated(200'000, [](int i) { return fmt::format(" a{}='1'", i); });
    const auto tag = "<a" + attributes + "/>";
    // The cases after the first put the same load where a simple count would miss it: behind a >
    // in quotes, behind unpaired quotes in a comment, a section and an instruction, in two-byte
    // characters, or in nesting instead of attributes.
    const std::pair<const char*, std::string> cases[] = {
        {"attributes", tag},
        {"'>' in quotes ends no tag", "<a z='>' y=\">'\"" + attributes + "/>"},
        {"behind a comment and a section", "<a><!-- <b ' --><![CDATA[<b \"]]><?b '?>" + tag + "</a>"},
        {"UTF-16",
            "<"
                + repeated(int(tag.size()) - 1,
                    [&](int i) {
                        // Puts a zero before each following character; with the < in front and the
                        // zero at the end, that makes little-endian UTF-16 without a mark.
                        return std::string{'\0', tag[i + 1]};
                    })
                + '\0'},
        {"comment", "<a><!--" + std::string(700'000, '-') + "--></a>"},
        {"elements in elements",
            "<a xmlns:x='b' xmlns:y='c'>" + repeated(100'000, [](int) { return "<x:a><y:b/>"; })
                + repeated(100'000, [](int) { return "</x:a>"; }) + "</a>"},
    };
    for (const auto& [name, text] : cases) {
        const auto start = std::clock(); // of this process alone: other tests run beside it
        EXPECT_THROW(parse_foreign_xml(text), ForeignXmlError) << name;
        EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 3.0) << name;
    }
    // The same traps in a small document: quotes and brackets out of place must not cause a
    // refusal.
    EXPECT_NO_THROW(parse_foreign_xml("<a b='>' c=\"'\"><!-- <b ' --> ' </a>"));
}

TEST(XmlWriter, WritesWhatTheParserReads)
{
    // Holds a non-joiner between Persian letters and a variation selector after the heart, which
    // must both survive.
    const std::string value
        = "Müller & \u0646\u06CC\u06A9\u200C\u0646\u0627\u0645 <GmbH> \"x\"\n\tzwei ❤\uFE0F";
    XmlWriter xml;
    xml.open("Invoice").name_space("", "urn:invoice").name_space("cbc", "urn:basic");
    // U+FFFE and the vertical tab are not allowed in XML, and the joiner has nothing before it to
    // join. All three are dropped, so the text read back equals value alone.
    xml.open("cbc:Note").attribute("languageID", value).text("\uFFFE\u200D" + value + "\v").close();
    xml.element("cbc:ID", "1");
    // Also closes Invoice, which is still open here.
    const auto text = xml.finish();
    EXPECT_THAT(text, HasSubstr("\n  <cbc:ID>1</cbc:ID>\n</Invoice>\n"));

    const auto document = parse_foreign_xml(text);
    const auto* root = xmlDocGetRootElement(document.get());
    EXPECT_EQ(xml_namespace(root), "urn:invoice");
    const auto* note = xml_next(root, root);
    EXPECT_EQ(xml_namespace(note), "urn:basic");
    // A parser turns a raw line break or tab in an attribute into a blank, so equality shows that
    // the writer escapes them.
    EXPECT_EQ(xml_attribute(note, "languageID"), value);
    EXPECT_EQ(xml_own_text(note), value);
}

TEST(XmlSchema, ChecksOnSeveralThreads)
{
    const test::TemporaryAppData app_data;
    const auto path = app_data.scratch() / "invoice.xsd";
    // Lies beside invoice.xsd because the include names it by a relative path.
    test::write_text(app_data.scratch() / "amount.xsd",
        "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>"
        "<xs:simpleType name='Amount'><xs:restriction base='xs:decimal'/></xs:simpleType></xs:schema>");
    test::write_text(path,
        "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:include schemaLocation='amount.xsd'/>"
        "<xs:element name='Invoice'><xs:complexType><xs:sequence>"
        "<xs:element name='Total' type='Amount' maxOccurs='9'/></xs:sequence></xs:complexType></xs:element>"
        "</xs:schema>");
    const auto schema = XmlSchema::load(path);
    EXPECT_EQ(XmlSchema::load(path), schema);

    const auto good = parse_xml("<Invoice><Total>12.50</Total></Invoice>");
    const auto bad = parse_xml("<Invoice>\n<Total>12,50</Total>\n<Sum/></Invoice>");
    std::vector<std::thread> threads;
    // The threads share the schema and both parsed documents by reference, so checking must not
    // alter any of them. A failed ASSERT leaves only its own thread's function.
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int run = 0; run < 50; ++run) {
                EXPECT_TRUE(schema->check(good).empty());
                const auto findings = schema->check(bad);
                ASSERT_GE(findings.size(), 2u);
                EXPECT_EQ(findings.front().line, 2);
                EXPECT_THAT(findings.front().message, HasSubstr("12,50"));
                EXPECT_EQ(findings.back().line, 3);
            }
        });
    // Joined before the file is rewritten and before the shared objects go; destroying a thread
    // that was not joined would end the program.
    for (auto& thread : threads)
        thread.join();

    // Same path as before, now with an element that has neither name nor ref. The error shows that
    // load does not simply hand out the schema it gave for this path earlier.
    test::write_text(
        path, "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element/></xs:schema>");
    EXPECT_THROW(XmlSchema::load(path), XmlError);
}

}
}
