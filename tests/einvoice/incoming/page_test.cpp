/*
 * Draws invoices as PDF or HTML and looks at the page, the logs and the files left behind.
 * draw_page gets an XML file and a target and returns ok or a message. Most tests first activate
 * the official bundle, which needs Java and Saxon, and skip if that fails; the failure test relies
 * on no bundle being active. Both kinds of outcome leave events in the logs, which are read as
 * text afterwards.
 */
#include "einvoice/incoming/page.h"

#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/view_log.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/event_log.h"
#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "support/official_bundle.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <qpdf/QPDF.hh>

namespace orvedo::einvoice {
namespace {

namespace fs = std::filesystem;

class PageTest : public testing::Test {
protected:
    test::TemporaryAppData data_;
    fs::path target_ = data_.scratch() / "RE 1.pdf";

    ~PageTest() override { remove_tree(data_.root()); }

    // Asks for Java and Saxon first, so nothing is installed when they are missing. A placeholder
    // will do for the validator, as drawing a page does not use it.
    static bool activate_bundle()
    {
        return saxon_problem().empty() && test::install_official_bundle(test::Validator::placeholder);
    }
};

TEST_F(PageTest, AnInvoiceBecomesAPageToRead)
{
    if (!activate_bundle())
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    // One sample for each XML syntax, both drawn to the same target, so the second page has to
    // replace the first.
    for (const char* sample :
        {"xrechnung-cii/01.21a-INVOICE_uncefact.xml", "xrechnung-ubl/maxRechnung_creditnote.xml"}) {
        const auto page
            = draw_page({.xml = test::standards_data(std::string("einvoices/") + sample), .target = target_});
        ASSERT_TRUE(page.ok) << sample << ": " << page.message;
        // QPDF throws on a file that it cannot read as a PDF, which an existing but broken page
        // would not reveal otherwise.
        QPDF pdf;
        EXPECT_NO_THROW(pdf.processFile(target_.c_str())) << sample;
    }
    // The samples lie elsewhere, so the finished page is the only entry allowed here.
    EXPECT_EQ(std::distance(fs::directory_iterator(data_.scratch()), fs::directory_iterator()), 1)
        << "work files stay";
    EXPECT_NE(
        test::read_text(get_safe_log_path()).find("incoming_visualization_pdf.completed"), std::string::npos);
}

TEST_F(PageTest, VerdictAndPageTakeThreeStartsOfJava)
{
    if (!activate_bundle())
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    // Must be in place before the check, which would otherwise meet the placeholder.
    const test::PlayedValidator validator(data_.scratch());
    const auto invoice = test::standards_data("einvoices/xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    const auto store = std::make_shared<database::SQLiteStore>(get_db_path());
    const auto received = check_received(store, take_in(store, invoice).id);
    const auto page = draw_page({.xml = invoice, .target = target_});
    EXPECT_EQ(received.status, "GREEN") << received.message;
    EXPECT_TRUE(page.ok) << page.message;
    // Each start leaves a line with a 1, so an additional one would show up as a fourth line.
    EXPECT_EQ(test::read_text(validator.starts), "1\n1\n1\n");
}

TEST_F(PageTest, WhatASupplierWritesRunsNoScript)
{
    if (!activate_bundle())
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    const auto invoice = data_.scratch() / "a.xml";
    auto text
        = test::read_text(test::standards_data("einvoices/xrechnung-ubl/embedded-documents-bt-125_ubl.xml"));
    // Puts a quote and a bracket at the front of the file name. Copied unchanged into a script
    // string, they would end it and call alert.
    text = replace_all(text, "filename=\"", "filename=\"');alert('x");
    test::write_text(invoice, text);
    const auto page = draw_page({.xml = invoice, .target = target_, .format = PageFormat::html});
    ASSERT_TRUE(page.ok) << page.message;
    const auto html = test::read_text(target_);
    // Proves that the name reached the page at all; without it the next check could pass for the
    // wrong reason.
    EXPECT_NE(html.find("alert"), std::string::npos);
    EXPECT_EQ(html.find("alert('x"), std::string::npos);
}

TEST_F(PageTest, AFailureLeavesTheOldPageAndSaysWhy)
{
    const auto invoice = data_.scratch() / "a.xml";
    test::write_text(target_, "old");
    // The first attempt fails on the external entity, the second below gets past the reading and
    // fails for want of a bundle.
    test::write_text(invoice, "<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a>&b;</a>");
    EXPECT_NE(draw_page({.xml = invoice, .target = target_}).message, "");
    test::write_text(invoice, "<Invoice/>");
    EXPECT_NE(draw_page({.xml = invoice, .target = target_}).message.find("Bundle"), std::string::npos);
    // Checked after both attempts, so neither may touch the target before a new page is complete.
    EXPECT_EQ(test::read_text(target_), "old");
    // The log holds one JSON object per line. Each attempt must leave a start and an error, in
    // this order.
    std::vector<std::string> events;
    for (const auto& line : split(trimmed(test::read_text(get_logs_root() / "xml_visualization.log")), "\n"))
        events.push_back(text_at(parse_json(line).value(), "event"));
    EXPECT_EQ(join(events, " "), "pdf_save_start pdf_save_error pdf_save_start pdf_save_error");
    EXPECT_NE(
        test::read_text(get_safe_log_path()).find("incoming_visualization_pdf.failed"), std::string::npos);
}

TEST_F(PageTest, WithoutJavaTheLogSaysSoAndNamesNoFolder)
{
    if (!activate_bundle())
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    // PATH may change only now, because activating the bundle needs Java itself. The scratch
    // folder holds no java, so the search for it fails.
    const auto former_path = platform::environment("PATH");
    ::setenv("PATH", data_.scratch().c_str(), 1);
    const auto invoice = test::standards_data("einvoices/xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    EXPECT_EQ(draw_page({.xml = invoice, .target = target_}).message, JAVA_NEEDED);
    ::setenv("PATH", former_path.c_str(), 1);
    // Holds a bare drive path and a quoted share path. In the log both become <PATH>: the comma
    // after the first is swallowed with it, while the quotes around the second stay.
    const std::runtime_error error(R"(Saxon failed on C:\Users\x\data\a.xml, "\\server\share\f.xml" fehlt)");
    log_view_step("preview_error", {{"xml_file", "a.xml"}}, &error);
    const auto log = test::read_text(get_logs_root() / "xml_visualization.log");
    EXPECT_NE(log.find(R"("event": "pdf_save_blocked_java_missing", "java_ok": false)"), log.npos) << log;
    EXPECT_NE(log.find(R"("error": "Saxon failed on <PATH> \"<PATH>\" fehlt")"), log.npos) << log;
}

}
}
