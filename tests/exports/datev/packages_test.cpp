/*
 * Builds the ZIP packages from two stored invoices, unpacks them again and checks files, manifest
 * and what was registered as handed over. The constructor prepares the invoices and work_, which
 * the tests adjust before they export. A package with bookings registers its invoices; one with
 * documents alone, or one that fails, must leave them to be booked.
 */
#include "exports/datev/packages.h"

#include "foundation/json_file.h"
#include "support/checksums.h"
#include "support/export_fixture.h"

namespace orvedo::exports {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace fs = std::filesystem;

class DatevPackagesTest : public ExportTest {
protected:
    // In file names the slash of RE/1 becomes an underscore, which makes it look like the other
    // invoice, RE_1. Only the first has a PDF, and the packages must not credit it to the second.
    DatevPackagesTest()
    {
        const auto with_pdf = save(invoice("RE/1", {{19, 100}}));
        auto other = invoice("RE_1", {{19, 50}});
        // A spreadsheet would take a leading equals sign for a formula; the list of open items has
        // to put an apostrophe before it.
        other["buyer"]["name"] = "=HYPERLINK(1)";
        save(other);
        keep(with_pdf, sales::KIND_PDF, "re.pdf", "%PDF-1.7 Rechnung");
        // The wrong extension is meant: the package must come out as paket.zip.
        work_.target = data_.scratch() / "paket.tar";
    }
    size_t registered() { return select("SELECT 1 FROM datev_export_items").size(); }
    // The one folder at the top of the package.
    fs::path unpacked(const fs::path& zip)
    {
        return fs::directory_iterator(test::unpack_and_verify(zip, data_.scratch() / "ausgepackt"))->path();
    }

    ExportJob work_ = job();
};

TEST_F(DatevPackagesTest, GiveTheAdviserBookingsAndDocuments)
{
    const auto result = export_datev_steuerberater_paket(work_);
    EXPECT_EQ(result.outcome.path.filename(), "paket.zip");
    EXPECT_THAT(result.outcome.missing, ElementsAre("Rechnung RE_1: Dazu wurde nie ein PDF gespeichert"));
    EXPECT_EQ(result.outcome.lines.at(0), "OP-Zeilen: 2");
    EXPECT_EQ(registered(), 2U);

    const auto root = unpacked(result.outcome.path);
    EXPECT_THAT(root.filename().string(), HasSubstr("Steuerberater_Paket_Hollerbusch___Wiek_OHG_202604_"));
    EXPECT_THAT(test::read_text(root / "EXTF_datev_buchungen.csv"), HasSubstr("\"RE/1\""));
    EXPECT_THAT(test::read_text(root / "reports/offene_posten.csv"), HasSubstr(";'=HYPERLINK(1);"));
    EXPECT_EQ(test::read_text(root / "belege_pdf/RE_1-20260415.pdf"), "%PDF-1.7 Rechnung");
    const auto manifest = read_json_file(root / "manifest.json").value;
    EXPECT_EQ(get_path(manifest, "counts.files"), 8);
    EXPECT_EQ(manifest["files"].size(), 8U);
    EXPECT_EQ(text_at(manifest["files"][0], "rel_path"),
        root.filename().string() + "/belege_pdf/RE_1-20260415.pdf");
}

TEST_F(DatevPackagesTest, LeaveInvoicesToBeBookedWhenOnlyDocumentsAreAskedFor)
{
    settings_ = Json::object(); // no accounts are needed
    // work_ was made before the test body ran, so it is given the emptied settings as well.
    work_.source.settings = settings_;
    const auto result = export_datev_belegpaket(work_);
    EXPECT_EQ(registered(), 0U);
    EXPECT_EQ(result.run.invoice_count, 2);
    EXPECT_FALSE(fs::exists(unpacked(result.outcome.path) / "EXTF_datev_buchungen.csv"));
}

TEST_F(DatevPackagesTest, TellWhyThereIsNone)
{
    work_.source.settings["datev"]["extf700"]["advisor_number"] = "";
    // Blockers reach the caller as an exception here, with their codes in the text, and not in a
    // result as with export_datev_extf700().
    try {
        export_datev_steuerberater_paket(work_);
        FAIL();
    } catch (const ExportError& error) {
        EXPECT_THAT(error.what(), HasSubstr("- [DATEV_ADVISOR_NUMBER_MISSING] Beraternummer fehlt."));
    }
    EXPECT_FALSE(fs::exists(data_.scratch() / "paket.zip"));
    EXPECT_EQ(registered(), 0U);
}

TEST_F(DatevPackagesTest, ComeWithTheBookingsWhenAsked)
{
    work_.target = data_.scratch() / "April.csv";
    std::vector<std::string> missing;
    // The callback runs as part of the export, and the path it returns comes back as zip_path.
    const auto result = export_datev_extf700(work_, {}, [&](const DatevExport& run) {
        return write_steuerberater_zip(work_, run, work_.target.parent_path(), missing);
    });
    EXPECT_TRUE(result.success);
    EXPECT_TRUE(fs::exists(result.zip_path));
    EXPECT_THAT(missing, ElementsAre("Rechnung RE_1: Dazu wurde nie ein PDF gespeichert"));
}

}
