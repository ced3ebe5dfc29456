/*
 * Builds small PDFs with attachments, writes them to one path and checks which attachment is read
 * back as the invoice, or for which reason the file is refused. Most tests go through write_pdf,
 * which replaces the file at that path, and then either read the invoice directly or ask refusal()
 * for the reason. Two tests make their input by hand: a stream that unpacks to far more than its
 * size on disk, and a file whose repair would take too long. The last test runs on official
 * samples and is skipped where they are not installed.
 */
#include "pdf/files/embedded_files.h"

#include "foundation/text.h"
#include "support/app_data.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <qpdf/Pl_Buffer.hh>
#include <qpdf/Pl_Flate.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFEFStreamObjectHelper.hh>
#include <qpdf/QPDFEmbeddedFileDocumentHelper.hh>
#include <qpdf/QPDFFileSpecObjectHelper.hh>
#include <qpdf/QPDFWriter.hh>

namespace orvedo::pdf {
namespace {

namespace fs = std::filesystem;
using Reason = UnreadablePdf::Reason;

class EmbeddedFiles : public testing::Test {
protected:
    test::TemporaryAppData data_;
    fs::path path_ = data_.scratch() / "invoice.pdf";

    // Unless contents names a text for it, an attachment holds its own name inside an element, so
    // a test can tell from the content which one was read. The hook runs after the writer is made
    // and before write(), the one moment at which encryption can still be set.
    void write_pdf(const std::vector<std::string>& names,
        const std::map<std::string, std::string>& contents = {},
        const std::function<void(QPDFWriter&)>& how = {})
    {
        QPDF pdf;
        pdf.emptyPDF();
        for (const auto& name : names) {
            auto stream = QPDFEFStreamObjectHelper::createEFStream(
                pdf, contents.contains(name) ? contents.at(name) : "<a>" + name + "</a>");
            QPDFEmbeddedFileDocumentHelper(pdf).replaceEmbeddedFile(
                name, QPDFFileSpecObjectHelper::createFileSpec(pdf, name, stream));
        }
        QPDFWriter writer(pdf, path_.c_str());
        if (how)
            how(writer);
        writer.write();
    }
    // An empty result means that reading ended without an exception, whether or not an invoice was
    // found.
    std::optional<Reason> refusal()
    {
        try {
            read_embedded_invoice(path_);
            return std::nullopt;
        } catch (const UnreadablePdf& error) {
            EXPECT_STRNE(error.what(), "");
            return error.reason;
        }
    }
};

TEST_F(EmbeddedFiles, TheAttachmentWhoseNameFitsBestIsTheInvoice)
{
    // A known invoice name beats a plain invoice.xml, and xrechnung.xml beats other.xml although
    // it comes later in the alphabet. Without a known name, A.xml goes before b.xml. A picture
    // alone gives no invoice, and a name with ../ in it comes back exactly as it is stored.
    const struct {
        std::vector<std::string> names;
        const char* expected;
    } cases[] = {
        {{"invoice.xml", "ZUGFeRD-invoice.xml"}, "ZUGFeRD-invoice.xml"},
        {{"b.xml", "A.xml"}, "A.xml"},
        {{"other.xml", "xrechnung.xml"}, "xrechnung.xml"},
        {{"data.xmlx", "logo.png"}, "data.xmlx"},
        {{"logo.png"}, ""},
        {{"../../x.xml"}, "../../x.xml"},
    };
    for (const auto& [names, expected] : cases) {
        write_pdf(names);
        const auto file = read_embedded_invoice(path_).value_or(EmbeddedFile());
        EXPECT_EQ(file.name, expected);
        EXPECT_EQ(file.content, *expected ? std::string("<a>") + expected + "</a>" : "");
    }
}

TEST_F(EmbeddedFiles, AHostileOrDamagedFileIsRefusedWithItsReason)
{
    EXPECT_EQ(refusal(), Reason::missing);
    test::write_text(path_, "");
    EXPECT_EQ(refusal(), Reason::damaged);
    // The file needs the password "secret" to open, and the reader is given none.
    write_pdf({"a.xml"}, {}, [](QPDFWriter& writer) {
        writer.setR6EncryptionParameters(
            "secret", "owner", true, true, true, true, true, true, qpdf_r3p_full, true);
    });
    EXPECT_EQ(refusal(), Reason::encrypted);

    // 200 MB of blanks in 200 kB.
    Pl_Buffer packed("packed");
    Pl_Flate flate("flate", &packed, Pl_Flate::a_deflate);
    const std::string blanks(1 << 20, ' ');
    for (int part = 0; part < 200; ++part)
        flate.writeString(blanks);
    // Flushes what the compressor still holds; the buffer can be taken only after this.
    flate.finish();
    QPDF pdf;
    pdf.emptyPDF();
    auto stream = QPDFEFStreamObjectHelper::createEFStream(pdf, "");
    stream.getObjectHandle().replaceStreamData(packed.getBufferSharedPointer(),
        QPDFObjectHandle::newName("/FlateDecode"), QPDFObjectHandle::newNull());
    QPDFEmbeddedFileDocumentHelper(pdf).replaceEmbeddedFile(
        "factur-x.xml", QPDFFileSpecObjectHelper::createFileSpec(pdf, "factur-x.xml", stream));
    QPDFWriter writer(pdf, path_.c_str());
    // Streams go to disk as they were handed over, so the packed data is not unpacked and written
    // in another form.
    writer.setStreamDataMode(qpdf_s_preserve);
    writer.write();
    // The file itself stays below 1 MiB, so the refusal below must come from the unpacked size of
    // 200 MiB and not from the size on disk.
    EXPECT_LT(fs::file_size(path_), 1u << 20);
    EXPECT_EQ(refusal(), Reason::too_large);
}

TEST_F(EmbeddedFiles, OfSeveralXmlFilesTheInvoiceIsTaken)
{
    // None of the three names is a known one and Aufmass.xml comes first in the alphabet, so the
    // root element of the content has to decide.
    write_pdf({"Aufmass.xml", "Rechnung.xml", "Zeiten.xml"},
        {{"Rechnung.xml", "<rsm:CrossIndustryInvoice xmlns:rsm='urn:un'/>"}});
    EXPECT_EQ(read_embedded_invoice(path_).value().name, "Rechnung.xml");
}

// Its repair would read the rest of the file anew for each of its lines.
TEST_F(EmbeddedFiles, AnEndlessRepairEndsWhenCancelled)
{
    std::string text = "%PDF-1.4\n";
    for (int line = 0; line < 500'000; ++line)
        text += "%\n";
    test::write_text(path_, text);
    constexpr int PATIENT_ANSWERS = 1000; // the repair has begun by then
    int questions = 0;
    try {
        // The callback says no 1000 times and yes from question 1001 on.
        read_embedded_invoice(path_, [&] { return ++questions > PATIENT_ANSWERS; });
        ADD_FAILURE();
    } catch (const UnreadablePdf& error) {
        EXPECT_EQ(error.reason, Reason::cancelled);
    }
    // Question 1001 is the first to be answered with yes. The limit of 1002 leaves room for one
    // more question while the reader unwinds.
    EXPECT_LE(questions, PATIENT_ANSWERS + 2) << "it goes on reading";
}

TEST_F(EmbeddedFiles, TheOfficialSamplesGiveTheirInvoices)
{
    const std::pair<const char*, const char*> cases[] = {
        {"EN16931_Elektron_Anlage_XML_fx.pdf", "factur-x.xml"},
        {"XRECHNUNG_Einfach_fx.pdf", "xrechnung.xml"},
        {"MustangRE-20171118_506_ZUGFeRD1and2.pdf", "factur-x.xml"},
        {"ZUGFeRD_1p0_COMFORT_Einfach.pdf", "ZUGFeRD-invoice.xml"},
        {"Aufmass.pdf", ""},
    };
    for (const auto& [file, attachment] : cases) {
        const auto sample = test::standards_data(std::string("zugferd/pdf/") + file);
        // The first sample that is not found ends the whole test, not just this turn of the loop.
        if (sample.empty())
            GTEST_SKIP() << "official samples not found";
        EXPECT_EQ(read_embedded_invoice(sample).value_or(EmbeddedFile()).name, attachment) << file;
    }
}

}
}
