/*
 * Exercises the steps that change a finished PDF or put files beside it: merging attachments,
 * copying them into a folder, switching off image interpolation and embedding the invoice XML.
 * Each test makes its input in the temporary folder, runs the step on real files and opens the
 * result again with qpdf or compares its bytes. make_pdf plants marks that the tests look for
 * later, namely an interpolated image on each page and an output intent in the catalog. Failures
 * are tested as well, with a full disk and with unusable input, to see what is left on disk
 * afterwards.
 */
#include "pdf/files/hybrid.h"
#include "pdf/files/hybrid_metadata.h"
#include "pdf/files/pdf_incremental.h"
#include "pdf/render/html_renderer.h"
#include "pdf/render/pdf_merge.h"

#include "support/app_data.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>
#include <qpdf/QPDFEmbeddedFileDocumentHelper.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>

namespace orvedo::pdf {

using testing::ElementsAre;
using testing::HasSubstr;

namespace fs = std::filesystem;

class PdfFiles : public testing::Test {
protected:
    // The two ways in which a PDF can list its objects. An update appended to a file has to
    // continue either of them.
    enum class Table { classic, stream };

    // A file of blank pages; each shows one interpolated image.
    fs::path make_pdf(const char* name, int pages, Table table = Table::classic) const
    {
        QPDF pdf;
        pdf.emptyPDF();
        for (int i = 0; i < pages; ++i) {
            // One byte is exactly the data of an image of 1 x 1 pixel with 8 bits of grey.
            auto image = QPDFObjectHandle::newStream(&pdf, "x");
            image.replaceDict(
                QPDFObjectHandle::parse("<< /Type /XObject /Subtype /Image /Width 1 /Height 1 "
                                        "/ColorSpace /DeviceGray /BitsPerComponent 8 /Interpolate true >>"));
            auto page = pdf.makeIndirectObject(QPDFObjectHandle::parse(
                "<< /Type /Page /MediaBox [ 0 0 100 100 ] /Resources << /XObject << >> >> >>"));
            page.getKey("/Resources").getKey("/XObject").replaceKey("/Im0", image);
            QPDFPageDocumentHelper(pdf).addPage(page, false);
        }
        // Lets the merge test see that the catalog of the first document survives.
        pdf.getRoot().replaceKey("/OutputIntents", QPDFObjectHandle::parse("[ << /S /GTS_PDFA1 >> ]"));
        const auto path = data_.scratch() / name;
        QPDFWriter writer(pdf, path.c_str());
        // Objects packed into object streams can be listed only in a cross-reference stream, so
        // this setting also decides the kind of table.
        writer.setObjectStreamMode(table == Table::classic ? qpdf_o_disable : qpdf_o_generate);
        // Keeps the image data at its single raw byte, which the interpolation test counts again
        // later.
        writer.setStreamDataMode(qpdf_s_preserve);
        writer.write();
        return path;
    }

    static size_t page_count(const fs::path& path)
    {
        QPDF pdf;
        pdf.processFile(path.c_str());
        return QPDFPageDocumentHelper(pdf).getAllPages().size();
    }

    test::TemporaryAppData data_;
};

TEST_F(PdfFiles, MergesAttachedPdfsBehindTheDocument)
{
    // The document is also listed among its own attachments and is both source and target of the
    // merge.
    const auto document = make_pdf("invoice.pdf", 2);
    make_pdf("plan.PDF", 3);
    test::write_text(data_.scratch() / "broken.pdf", "no pdf");
    test::write_text(data_.scratch() / "letter.docx", "text");
    const Json items
        = {"plan.PDF", {{"filename", "missing.pdf"}}, "broken.pdf", "letter.docx", document.string()};
    const auto folder = data_.scratch().string();

    // With a mode other than merging the document keeps its two pages, although the same items are
    // given.
    merge_pdf_attachments({{"mode", "LISTE"}, {"default_dir", folder}, {"items", items}}, document, document);
    EXPECT_EQ(page_count(document), 2u);
    // The names returned are those that could not be merged: one does not exist, one is no PDF by
    // its extension and one by its content. The document itself is passed over without being
    // reported.
    EXPECT_THAT(merge_pdf_attachments(
                    {{"mode", "merge"}, {"default_dir", folder}, {"items", items}}, document, document),
        testing::UnorderedElementsAre("missing.pdf", "letter.docx", "broken.pdf"));
    // 2 pages of the document and 3 of plan.PDF; with the document merged into itself there would
    // be 7. The upper-case extension is accepted.
    EXPECT_EQ(page_count(document), 5u);
    QPDF merged;
    merged.processFile(document.c_str());
    EXPECT_TRUE(merged.getRoot().hasKey("/OutputIntents"));
}

TEST_F(PdfFiles, CopiesSeparateAttachmentsBesideTheDocument)
{
    const auto plan = data_.scratch() / "plan.txt";
    test::write_text(plan, "plan");
    const Json attachments = {{"mode", "SEPARATE"}, {"items", {{{"path", plan.string()}}, "missing.txt"}}};
    EXPECT_THAT(
        export_separate_attachments(attachments, data_.scratch() / "RE-1.pdf"), ElementsAre("missing.txt"));
    // The first run has already written plan.txt, so this one has to find a free name and takes
    // plan__2.txt.
    export_separate_attachments(attachments, data_.scratch() / "RE-1.pdf");
    const auto folder = data_.scratch() / "RE-1_attachments";
    EXPECT_EQ(test::read_text(folder / "plan__2.txt"), "plan");
    // The manifest describes the latest run alone: it has no line for plan.txt from the first run
    // and none for the missing file.
    EXPECT_EQ(test::read_text(folder / "attachments_manifest.txt"),
        plan.string() + " -> " + (folder / "plan__2.txt").string());

    const auto disk = data_.scratch() / "disk";
    test::on_small_disk(disk, 1, [&] {
        // With no space left the copy fails midway. The reason is added to the name in the result,
        // and no partial plan.txt may stay behind.
        test::fill_disk(disk);
        EXPECT_THAT(export_separate_attachments(attachments, disk / "RE-1.pdf"),
            ElementsAre("missing.txt", "plan.txt (Auf dem Laufwerk ist kein Platz mehr.)"));
        EXPECT_FALSE(fs::exists(disk / "RE-1_attachments/plan.txt"));
    });
}

TEST_F(PdfFiles, ClearsInterpolationWithoutTouchingEarlierBytes)
{
    for (const auto table : {Table::classic, Table::stream}) {
        const auto path = make_pdf("images.pdf", 2, table);
        const auto before = test::read_text(path);
        // The change is appended as an incremental update. The old bytes stay where they are, so
        // the offsets recorded in them remain valid.
        sanitize_pdfa_image_interpolate(path);
        const auto after = test::read_text(path);
        ASSERT_GT(after.size(), before.size());
        EXPECT_TRUE(after.starts_with(before));

        QPDF pdf;
        pdf.processFile(path.c_str());
        for (auto& page : QPDFPageDocumentHelper(pdf).getAllPages()) {
            auto image = page.getImages()["/Im0"];
            EXPECT_FALSE(image.getDict().getKey("/Interpolate").getBoolValue());
            // The new image dictionary must still come with the old data, unchanged in length.
            EXPECT_EQ(image.getRawStreamData()->getSize(), 1u);
        }
        // qpdf warns when it has to repair a file, so silence shows that the appended table and
        // its offsets are right.
        EXPECT_FALSE(pdf.anyWarnings());

        sanitize_pdfa_image_interpolate(path);
        EXPECT_EQ(test::read_text(path), after) << "nothing is left to change";
    }
}

TEST_F(PdfFiles, EmbedsTheInvoiceBesideOtherAttachments)
{
    const auto plain = make_pdf("base.pdf", 1);
    const auto xml = data_.scratch() / "cii.xml";
    // Nothing here creates the folder "out"; embedding has to do it.
    const auto hybrid = data_.scratch() / "out/hybrid.pdf";
    test::write_text(xml, "<a/>");
    embed_attachment({.base_pdf = plain,
        .attachment_xml = xml,
        .output_pdf = data_.scratch() / "terms.pdf",
        .attachment_name = "terms.xml",
        .af_relationship = "/Supplement"});
    // Takes the result of the first embedding as its base and leaves name and relationship to
    // their defaults, factur-x.xml and /Alternative.
    embed_attachment({.base_pdf = data_.scratch() / "terms.pdf",
        .attachment_xml = xml,
        .output_pdf = hybrid,
        .profile_meta = {{"profile", "EXTENDED & more"}}});

    QPDF pdf;
    pdf.processFile(hybrid.c_str());
    std::vector<std::string> names;
    for (const auto& [name, file] : QPDFEmbeddedFileDocumentHelper(pdf).getEmbeddedFiles())
        names.push_back(name);
    // These names come out of a sorted map. The /AF array below keeps the order of embedding
    // instead, with terms.xml first.
    EXPECT_THAT(names, ElementsAre("factur-x.xml", "terms.xml"));
    auto associated = pdf.getRoot().getKey("/AF");
    ASSERT_EQ(associated.getArrayNItems(), 2);
    EXPECT_EQ(associated.getArrayItem(0).getKey("/AFRelationship").getName(), "/Supplement");
    auto invoice = associated.getArrayItem(1);
    EXPECT_EQ(invoice.getKey("/AFRelationship").getName(), "/Alternative");
    EXPECT_EQ(invoice.getKey("/EF").getKey("/F").getDict().getKey("/Subtype").getName(), "/application/xml");

    // Raw data is read on purpose: the searches below succeed only if the packet is stored
    // uncompressed.
    const auto metadata = pdf.getRoot().getKey("/Metadata").getRawStreamData();
    const std::string xmp(reinterpret_cast<const char*>(metadata->getBuffer()), metadata->getSize());
    EXPECT_THAT(xmp, HasSubstr("<pdfaid:part>3</pdfaid:part>"));
    // The profile is free text and has to be escaped for XML. A known profile such as EN16931 is
    // written with a blank, as the last check shows.
    EXPECT_THAT(xmp, HasSubstr("<fx:ConformanceLevel>EXTENDED &amp; more</fx:ConformanceLevel>"));
    EXPECT_THAT(xmp, HasSubstr("<zf:DocumentFileName>factur-x.xml</zf:DocumentFileName>"));
    EXPECT_THAT(hybrid_xmp_packet({{"profile", "EN16931"}}, {}),
        HasSubstr("<fx:ConformanceLevel>EN 16931</fx:ConformanceLevel>"));
}

TEST_F(PdfFiles, AFailedEmbeddingLeavesTheEarlierHybrid)
{
    const auto base = make_pdf("base.pdf", 1);
    const auto xml = data_.scratch() / "cii.xml";
    const auto empty = data_.scratch() / "empty.xml";
    // The long folder name makes the path more than 180 characters long; the message must still
    // show the file name and the reason.
    const auto text = data_.scratch() / std::string(180, 'x') / "text.pdf";
    const auto output = data_.scratch() / "hybrid.pdf";
    test::write_text(xml, "<a/>");
    test::write_text(empty, "");
    test::write_text(text, "no pdf");
    test::write_text(output, "the good one");
    // Each case spoils one input and leaves the other usable, so the message has to name the right
    // one.
    struct {
        fs::path base;
        fs::path xml;
        const char* message;
    } cases[] = {
        {data_.scratch() / "nothing.pdf", xml, "base_pdf_missing"},
        {base, data_.scratch() / "nothing.xml", "cii_xml_missing"},
        {empty, xml, "base_pdf_empty"},
        {base, empty, "cii_xml_empty"},
        {text, xml, "text.pdf: unable to find trailer"},
    };
    for (const auto& [base_pdf, attachment, message] : cases) {
        try {
            embed_attachment({.base_pdf = base_pdf, .attachment_xml = attachment, .output_pdf = output});
            ADD_FAILURE() << message;
        } catch (const PdfPostprocessorError& error) {
            EXPECT_THAT(error.what(), HasSubstr(message));
        }
    }
    // Checked after all five attempts: not one of them may have emptied, replaced or removed the
    // output.
    EXPECT_EQ(test::read_text(output), "the good one");
}

}
