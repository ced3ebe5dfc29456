/*
 * Checks which pictures of a specification are accepted and where they end up in the PDF.
 * with_picture() puts a real image at a path and enters that path in a document; one test asks
 * specification_page() directly, the other renders the whole letter and reads the text of its last
 * page.
 */
#include "pdf/letter/specification_page.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "pdf/render/html_renderer.h"
#include "platform/process.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

namespace {

Json with_picture(Json document, const std::filesystem::path& path)
{
    std::filesystem::create_directories(path.parent_path());
    // copy_file throws if the target exists, so each call needs an unused path.
    std::filesystem::copy_file(get_resource_path("resources/tools_logo.png"), path);
    document["excel_spec"] = {{"has_spec", true}, {"path", from_path(path)}};
    return document;
}

}

TEST(Specification, OnlyPicturesOfTheProgramArePrinted)
{
    const test::TemporaryAppData data;
    const auto own = with_picture({}, specification_folder() / "RE-7" / "Preisliste.png");
    EXPECT_EQ(text_at(specification_page(own), "title"), "Preisliste");
    EXPECT_TRUE(specification_page(with_picture({}, data.scratch() / "geheim.png")).is_null());
    // The foreign path ends in the same RE-7 and Preisliste.png as the copy made for own, so that
    // copy has to come first.
    const Json colleagues
        = {{"excel_spec", {{"has_spec", true}, {"path", "C:\\Anna\\doc_assets\\RE-7\\Preisliste.png"}}}};
    EXPECT_EQ(text_at(specification_page(colleagues), "title"), "Preisliste");
}

TEST(Specification, IsTheLastPage)
{
    if (!html_renderer_available())
        GTEST_SKIP() << "weasyprint is not installed";
    const test::TemporaryAppData data;
    auto document
        = with_picture(test::sample_dunning_context(), specification_folder() / "x" / "Preisliste.png");
    document["doc"]["type"] = "INVOICE";
    const auto output = data.scratch() / "a.pdf";
    ASSERT_TRUE(render_pdf_from_snapshot(document, output));
    const auto text = platform::run_child({.arguments = {"pdftotext", output.string(), "-"}}).output;
    // pdftotext ends each page with a form feed. The search starts before the final one and so
    // finds the end of the page before; with a single page, npos + 1 is 0 and the whole text is
    // kept.
    const auto last_page = text.substr(text.rfind('\f', text.size() - 2) + 1);
    EXPECT_THAT(last_page, testing::HasSubstr("Preisliste"));
    EXPECT_THAT(last_page, testing::Not(testing::HasSubstr("IBAN")));
}

}
