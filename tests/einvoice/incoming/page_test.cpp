#include "einvoice/incoming/page.h"

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/store.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/archive.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "support/app_data.h"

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

    bool activate_bundle()
    {
        const auto zip = test::standards_data("xrechnung-3.0.2-bundle-2026-01-31.zip");
        BundleService store;
        return !zip.empty() && saxon_problem().empty()
            && store.activate_bundle(store.install_bundle(zip).bundle_id).success
            && run_pipeline().can_write_invoices();
    }
};

TEST_F(PageTest, AnInvoiceBecomesAPageToRead)
{
    if (!activate_bundle())
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    for (const char* sample :
        {"xrechnung-cii/01.21a-INVOICE_uncefact.xml", "xrechnung-ubl/maxRechnung_creditnote.xml"}) {
        const auto page
            = draw_page({.xml = test::standards_data(std::string("einvoices/") + sample), .target = target_});
        ASSERT_TRUE(page.ok) << sample << ": " << page.message;
        QPDF pdf;
        EXPECT_NO_THROW(pdf.processFile(target_.c_str())) << sample;
    }
    EXPECT_EQ(std::distance(fs::directory_iterator(data_.scratch()), fs::directory_iterator()), 1)
        << "work files stay";
}

TEST_F(PageTest, WhatASupplierWritesRunsNoScript)
{
    if (!activate_bundle())
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    const auto invoice = data_.scratch() / "a.xml";
    auto text
        = test::read_text(test::standards_data("einvoices/xrechnung-ubl/embedded-documents-bt-125_ubl.xml"));
    text = replace_all(text, "filename=\"", "filename=\"');alert('x");
    test::write_text(invoice, text);
    const auto page = draw_page({.xml = invoice, .target = target_, .format = PageFormat::html});
    ASSERT_TRUE(page.ok) << page.message;
    const auto html = test::read_text(target_);
    EXPECT_NE(html.find("alert"), std::string::npos);
    EXPECT_EQ(html.find("alert('x"), std::string::npos);
}

TEST_F(PageTest, AFailureLeavesTheOldPageAndSaysWhy)
{
    const auto invoice = data_.scratch() / "a.xml";
    test::write_text(target_, "old");
    test::write_text(invoice, "<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><a>&b;</a>");
    EXPECT_NE(draw_page({.xml = invoice, .target = target_}).message, "");
    test::write_text(invoice, "<Invoice/>");
    EXPECT_NE(draw_page({.xml = invoice, .target = target_}).message.find("Bundle"), std::string::npos);
    EXPECT_EQ(test::read_text(target_), "old");
    EXPECT_EQ(split(trimmed(test::read_text(get_logs_root() / "xml_visualization.log")), "\n").size(), 2u);
}

}
}
