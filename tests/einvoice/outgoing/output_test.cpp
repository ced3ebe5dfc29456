/*
 * Takes a stored invoice through a whole output run, from the check of requirements to the written
 * file, the archive and the log. A job is built from a snapshot that was saved first, since
 * archived files are looked up by the snapshot's id. Stubs answer for the validator and for
 * veraPDF, so a test can choose the verdict. The tests follow what a run leaves behind: an
 * untouched target after a rejection, a file with an archived copy after success, and no file when
 * the invoice is incomplete.
 */
#include "einvoice/outgoing/output_run.h"

#include "einvoice/bundles/contract.h"
#include "foundation/event_log.h"
#include "foundation/files/archive.h"
#include "foundation/hash.h"
#include "foundation/program/bundle_pointer.h"
#include "pdf/files/embedded_files.h"
#include "pdf/render/html_renderer.h"
#include "platform/process.h"
#include "sales/document/document_facts.h"
#include "sales/files/artifact_store.h"
#include "support/invoice_kinds.h"
#include "support/official_bundle.h"
#include "support/official_pack.h"
#include "support/validator_stub.h"
#include "support/verapdf_stub.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

OutputFormat zugferd(const char* profile)
{
    return {.kind = OutputKind::zugferd_pdf, .profile = profile};
}

class OutputTest : public testing::Test {
protected:
    ~OutputTest() override { remove_tree(data_.root()); }

    // A stored invoice as the window hands it to a run.
    OutputJob job_for(sales::EditorForm form = test::simple_invoice())
    {
        form.payment_terms_text = "Zahlbar in 14 Tagen";
        auto snapshot = test::snapshot_of(form, test::two_parties());
        // The job carries the same snapshot that is saved here, and the id ties the archived files
        // to it.
        const auto id = repository_->save_document_snapshot(snapshot).snapshot_id;
        return {.snapshot = std::move(snapshot), .snapshot_id = id, .repository = repository_};
    }

    // No archived file yields an empty text, which the tests can compare directly.
    static std::string archived(const OutputJob& job, const char* kind)
    {
        const auto file = sales::resolve_artifact_path(job.snapshot_id, kind);
        return file ? test::read_text(*file) : "";
    }

    // validator_ and target_ are initialised from data_.scratch(), so data_ must be declared
    // before them.
    test::TemporaryAppData data_;
    test::ValidatorStub validator_{data_.scratch()};
    std::shared_ptr<sales::SalesRepository> repository_ = std::make_shared<sales::SalesRepository>();
    fs::path target_ = data_.scratch() / "RE-1.xml";
};

}

TEST_F(OutputTest, OnlyAnAcceptedXRechnungReachesItsTarget)
{
    if (!test::install_official_bundle(test::Validator::placeholder))
        GTEST_SKIP() << "The standards data is absent";
    const auto plan = data_.scratch() / "Lageplan.pdf";
    test::write_text(plan, "a plan");
    auto form = test::simple_invoice();
    form.attachments_mode = "SEPARATE";
    // With the mode SEPARATE the file is not meant for the XML; it lands in a folder next to the
    // target, as checked below.
    form.attachments_list = Json::array({plan.string()});
    const auto job = job_for(form);
    // An older file makes it visible that a rejected run neither overwrites nor deletes what lies
    // at the target.
    test::write_text(target_, "an older file");

    validator_.answer("reject");
    auto result = write_output(job, target_);
    EXPECT_EQ(result.failure, Failure::rejected) << result.message;
    EXPECT_EQ(result.status, "REJECTED");
    EXPECT_TRUE(fs::exists(result.file)) << "for the validator's view";
    EXPECT_EQ(test::read_text(target_), "an older file");
    // A rejection is logged as EXPORT_BLOCKED with a warning, whereas an incomplete invoice ends
    // in EXPORT_GATE_ABORT with an error; the two must not be mixed up.
    EXPECT_THAT(test::read_text(get_logs_root() / "xrechnung_xml_generation.log"),
        testing::AllOf(testing::ContainsRegex("START run_id=[0-9_]+ frozen="),
            testing::ContainsRegex("UI_TO_CDM_OK run_id=[0-9_]+\n"),
            testing::ContainsRegex("EXPORT_GATE_START run_id=.* temp_report=.*_validation_report.xml\n"),
            testing::Not(testing::HasSubstr("EXPORT_GATE_ABORT")),
            testing::ContainsRegex("BUNDLE_RESOLVED run_id=[0-9_]+ active="),
            testing::ContainsRegex("XR_XML_GENERATE_OK run_id=[0-9_]+ syntax=UBL bytes="),
            testing::HasSubstr("[WARNING] EXPORT_BLOCKED run_id=")));

    validator_.answer("accept");
    result = write_output(job, target_);
    EXPECT_TRUE(result.ok()) << result.message;
    // The job's invoice has not been made final, so success comes with this one note.
    EXPECT_THAT(result.notes, testing::ElementsAre(testing::HasSubstr("noch ein Entwurf")));
    EXPECT_THAT(test::read_text(target_), testing::HasSubstr("<cbc:ID>RE-2026-0001</cbc:ID>"));
    EXPECT_TRUE(fs::exists(data_.scratch() / "RE-1_attachments" / "Lageplan.pdf"));
    EXPECT_EQ(archived(job, sales::KIND_XR_XML), test::read_text(target_));

    // target_ is a file by now, so this path leads through a file and its folder can't exist.
    result = write_output(job, target_ / "no folder" / "RE-1.xml");
    EXPECT_EQ(result.failure, Failure::not_written);
    EXPECT_THAT(
        result.message, testing::HasSubstr("\n\nDer Ordner ist keiner.\n\nNächste Aktion: Einen anderen"));
}

TEST_F(OutputTest, WhatIsMissingIsSaidBeforeAnythingRuns)
{
    auto job = job_for();
    // Nothing is installed yet, so both formats fail here, each with its own reason.
    const auto bundle = check_requirements(job.format);
    EXPECT_EQ(bundle.failure, Failure::bundle_missing);
    EXPECT_THAT(bundle.message, testing::HasSubstr("Das Bundle als ZIP-Datei installieren"));
    EXPECT_EQ(check_requirements(zugferd("EN16931")).error_code, "pack_not_active");
    if (!test::install_official_bundle(test::Validator::placeholder))
        GTEST_SKIP() << "The standards data is absent";
    EXPECT_EQ(check_requirements(job.format).message, "");
    const auto manifest = get_artefacts_dir(get_active_bundle_dir()) / BUNDLE_MANIFEST;
    // The text is kept to restore the manifest, because the run further down needs a prepared
    // bundle to get as far as judging the invoice itself.
    const auto prepared = test::read_text(manifest);
    fs::remove(manifest);
    EXPECT_EQ(check_requirements(job.format).failure, Failure::bundle_unprepared);
    test::write_text(manifest, prepared);
    // The buyer's name is the term BT-44. Emptying it must stop the run before the target is
    // written.
    job.snapshot["buyer"]["name"] = "";
    const auto result = write_output(job, target_);
    EXPECT_EQ(result.failure, Failure::incomplete);
    EXPECT_THAT(result.findings, testing::Contains(testing::Field(&Finding::term, "BT-44")));
    EXPECT_FALSE(fs::exists(target_));
    EXPECT_THAT(test::read_text(get_logs_root() / "xrechnung_xml_generation.log"),
        testing::ContainsRegex("\\[ERROR\\] EXPORT_GATE_ABORT run_id=[0-9_]+ err=invoice_incomplete"));
}

TEST_F(OutputTest, TheArchiveHoldsWhatWasWrittenLast)
{
    if (!test::install_official_bundle(test::Validator::placeholder))
        GTEST_SKIP() << "The standards data is absent";
    validator_.answer("accept");
    auto form = test::simple_invoice();
    form.status = "FINAL";
    auto job = job_for(form);
    // A trial run goes through without filing anything in the archive; a copy appears there after
    // write_output.
    EXPECT_TRUE(try_output(job).ok());
    EXPECT_EQ(archived(job, sales::KIND_XR_XML), "") << "nothing was sent";
    ASSERT_TRUE(write_output(job, target_).ok());
    const auto first = test::read_text(target_);

    // The snapshot changes while the job keeps its id, so the second file takes the place of the
    // first under that id.
    job.snapshot["invoice"]["buyer_reference"] = "K-77";
    const auto result = write_output(job, target_);
    EXPECT_EQ(result.notes.size(), 1u) << testing::PrintToString(result.notes);
    EXPECT_THAT(archived(job, sales::KIND_XR_XML), testing::HasSubstr("K-77"));
    // The replaced XML is not lost: it stays with the document's attachments, recognised by the
    // hash of the first file.
    const auto attachments
        = repository_->list_document_attachments("INVOICE", sales::document_number(job.snapshot));
    ASSERT_EQ(attachments.size(), 1u) << "the former one";
    EXPECT_EQ(attachments[0].sha256, sha256_hex(first));
}

TEST_F(OutputTest, AHybridPdfCarriesTheXmlThatWasChecked)
{
    if (!pdf::html_renderer_available() || !platform::find_program("java")
        || !test::install_official_pack(data_.scratch()))
        GTEST_SKIP() << "weasyprint, Java or the official package is absent";
    auto job = job_for();
    // The stub reports a compliant PDF, which pdfa_ok below depends on.
    test::install_verapdf_stub(data_.scratch(), "<r compliant=\"true\"/>");
    EXPECT_EQ(check_requirements(zugferd("basic wl")).failure, Failure::profile_not_for_customers);
    EXPECT_EQ(check_requirements(zugferd("EN16931")).message, "");

    job.format = zugferd("EN16931");
    const auto result = write_output(job, target_);
    ASSERT_TRUE(result.ok()) << result.message;
    EXPECT_TRUE(result.xsd_ok && *result.xsd_ok && *result.schematron_ok && *result.pdfa_ok);
    EXPECT_EQ(result.guideline_id, "urn:cen.eu:en16931:2017");
    // The pattern wants a first digit from 1 to 9, so a duration of 0 fails.
    EXPECT_THAT(test::read_text(get_safe_log_path()),
        testing::AllOf(testing::HasSubstr("zugferd_e2e_snapshot.started"),
            testing::ContainsRegex("zugferd_e2e_snapshot.completed.*\"duration_ms\": [1-9]")));
    const auto xml = sales::resolve_artifact_path(job.snapshot_id, sales::KIND_ZUGFERD_XML);
    const auto hybrid = sales::resolve_artifact_path(job.snapshot_id, sales::KIND_ZUGFERD_HYBRID_PDF);
    ASSERT_TRUE(xml && hybrid);
    EXPECT_EQ(test::read_text(*hybrid), test::read_text(result.file));
    // The XML is read back out of the PDF and compared with the archived one, so a different text
    // in either place would show.
    const auto embedded = pdf::read_embedded_invoice(*hybrid);
    ASSERT_TRUE(embedded);
    EXPECT_EQ(embedded->name, "factur-x.xml");
    EXPECT_EQ(embedded->content, test::read_text(*xml));

    const auto letter = sales::resolve_artifact_path(job.snapshot_id, sales::KIND_PDFA_BASE);
    ASSERT_TRUE(letter);
    // Joins the archived letter and XML anew, without a job. The profile comes from the XML, so
    // one without a guideline id is refused below.
    const auto joined = join_to_zugferd_pdf(*letter, *xml);
    ASSERT_TRUE(joined.ok()) << joined.message;
    EXPECT_EQ(joined.profile, "EN16931");
    EXPECT_THAT(joined.notes, testing::IsEmpty());
    EXPECT_EQ(pdf::read_embedded_invoice(joined.file)->content, embedded->content);
    test::write_text(target_, "<letter/>");
    EXPECT_EQ(join_to_zugferd_pdf(*letter, target_).error_code, "guideline_id_not_found");
}

}
