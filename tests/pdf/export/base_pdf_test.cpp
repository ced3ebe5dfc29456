#include "pdf/export/base_pdf.h"

#include "foundation/json_access.h"
#include "pdf/render/html_renderer.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"
#include "support/sample_documents.h"
#include "support/verapdf_stub.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

class BasePdf : public testing::Test {
protected:
    void SetUp() override
    {
        // A skip in SetUp also keeps the test body from running.
        if (!html_renderer_available())
            GTEST_SKIP() << "weasyprint is not installed";
    }

    std::string store(Json document) { return repository_.save_document_snapshot(document).snapshot_id; }
    std::string issue_of(const BasePdfRequest& request)
    {
        return ensure_base_pdf(request, repository_, PDFGeneratorBridge()).issue.code;
    }

    // Comes before repository_ so that the temporary data directory is in place when the
    // repository is constructed, and goes after it.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
};

TEST_F(BasePdf, RegistersACheckedFileOnce)
{
    const auto snapshot_id = store(test::sample_invoice());
    test::install_verapdf_stub(data_.scratch(), "<r compliant=\"false\"/>");
    EXPECT_EQ(issue_of({.snapshot_id = snapshot_id, .doc_id = "RE-2026-0148"}), "pdfa_validation_failed");
    // A file that failed the check must not be registered, or a later request would be served with
    // it.
    EXPECT_FALSE(sales::artifact_exists(snapshot_id, sales::KIND_PDFA_BASE));

    test::install_verapdf_stub(data_.scratch(), "<r compliant=\"true\"/>");
    EXPECT_EQ(issue_of({.snapshot_id = snapshot_id, .doc_id = "RE-2026-0148"}), "");
    const auto file = sales::resolve_artifact_path(snapshot_id, sales::KIND_PDFA_BASE);
    ASSERT_TRUE(file);
    const auto first = test::read_text(*file);
    // No doc_id is given this time, and the unchanged content shows that the registered file is
    // used.
    EXPECT_EQ(issue_of({.snapshot_id = snapshot_id}), "") << "the checked file serves again";
    EXPECT_EQ(test::read_text(*file), first);
}

TEST_F(BasePdf, ReplacesADamagedFileOfAnIssuedInvoice)
{
    // This checker looks at the file: the loop leaves the last argument in $file, and the verdict
    // is true only if a line begins with %PDF. "damaged" therefore fails, while a newly drawn file
    // passes.
    const auto checker = data_.scratch() / "checker.sh";
    test::write_text(checker,
        "#!/bin/sh\n[ \"$1\" = --version ] && echo 'veraPDF 1.26' && exit 0\nfor file; do :; done\n"
        "grep -aq '^%PDF' \"$file\" && ok=true || ok=false\necho \"<r compliant=\\\"$ok\\\"/>\"\n");
    std::filesystem::permissions(checker, std::filesystem::perms::owner_all);
    test::use_verapdf(checker.string());
    auto invoice = test::sample_invoice();
    // The status has to be set before the document is stored, since the request refers to the
    // snapshot.
    set_path(invoice, "meta.status", "FINAL");
    const BasePdfRequest request{.snapshot_id = store(invoice), .doc_id = "RE-2026-0148"};
    ASSERT_EQ(issue_of(request), "");
    const auto file = sales::resolve_artifact_path(request.snapshot_id, sales::KIND_PDFA_BASE);
    ASSERT_TRUE(file);
    test::write_text(*file, "damaged");
    // The same request notices the damage and writes a good file to the same path.
    EXPECT_EQ(issue_of(request), "");
    EXPECT_TRUE(test::read_text(*file).starts_with("%PDF"));
}

TEST_F(BasePdf, SaysWhyThereIsNone)
{
    // The checker would reject any file, so the other codes below show that these reasons are
    // found before its verdict.
    test::install_verapdf_stub(data_.scratch(), "<r compliant=\"false\"/>");
    auto with_letter = test::sample_invoice();
    with_letter["attachments"] = {{"mode", "MERGE"}, {"items", {{{"filename", "Brief.docx"}}}}};
    const auto snapshot_id = store(with_letter);
    EXPECT_EQ(issue_of({.snapshot_id = " "}), "missing_snapshot_id");
    EXPECT_EQ(issue_of({.snapshot_id = "unknown"}), "base_pdf_not_resolved");
    EXPECT_EQ(issue_of({.snapshot_id = snapshot_id, .doc_id = "RE-2026-0148"}), "merge_attachment_non_pdf");
    // The workspace is not ready, and this is reported instead of the attachment that the same
    // snapshot has.
    EXPECT_EQ(issue_of({.snapshot_id = snapshot_id, .workspace = {true, "nicht bereit", nullptr}}),
        "team_checkout_not_ready");
    store(test::sample_invoice()); // somebody saves it meanwhile
    // The earlier id got as far as its attachment before; after the newer save it no longer
    // resolves.
    EXPECT_EQ(issue_of({.snapshot_id = snapshot_id, .doc_id = "RE-2026-0148"}), "base_pdf_not_resolved");
}

}
