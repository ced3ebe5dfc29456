/*
 * Takes sample invoices in and reads them back, to test the way from a file to a stored document.
 * take_in stores a file and returns its id, or an error code with an empty id when it refuses the
 * file. read_invoice_file gives the parsed invoice without storing it, and vendor_of turns that
 * into vendor data. Some answers depend on what the store knows by then, such as own companies,
 * earlier invoices and vendors, so the order of calls within a test matters. The VendorData tests
 * need neither sample files nor a database.
 */
#include "einvoice/incoming/intake.h"

#include "einvoice/checks/checks.h"
#include "einvoice/incoming/active_content.h"
#include "einvoice/incoming/finance_gate.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/reader.h"
#include "einvoice/incoming/vendor_data.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "parties/vendor_proposal.h"
#include "sales/files/artifact_store.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

class IntakeTest : public testing::Test {
protected:
    // GTEST_SKIP returns without a value and cannot stand in a function that returns a path, so an
    // exception ends the test when a single sample is missing.
    fs::path sample(const std::string& name)
    {
        auto file = test::standards_data(name);
        if (file.empty())
            throw std::runtime_error("skipped");
        return file;
    }
    void SetUp() override
    {
        // A skip in SetUp keeps the test body from running at all.
        if (test::standards_data("einvoices").empty())
            GTEST_SKIP() << "The standards data is absent";
    }

    test::TemporaryAppData data_;
    // Shared because take_in wants the shared pointer; the other calls get a plain reference. It
    // is declared after data_, whose folder has to be in place before the database path is asked
    // for.
    std::shared_ptr<database::SQLiteStore> store_ = std::make_shared<database::SQLiteStore>(get_db_path());
    IncomingDocuments documents_{*store_};
};

}

TEST_F(IntakeTest, KeepsTheFileWithWhatItSays)
{
    // The first two files hold the same invoice in the two XML syntaxes, so the same values must
    // come out of both.
    struct Case {
        const char* file;
        const char* source_type;
        const char* number;
        const char* vendor;
        double payable;
    } cases[] = {
        {"einvoices/xrechnung-ubl/01.01a-INVOICE_ubl.xml", "EINV_XML", "123456XX", "[Seller name]", 336.9},
        {"einvoices/xrechnung-cii/01.01a-INVOICE_uncefact.xml", "EINV_XML", "123456XX", "[Seller name]",
            336.9},
        {"zugferd/pdf/EN16931_Einfach_fx.pdf", "ZUGFERD_PDF", "471102", "Lieferant GmbH", 529.87},
    };
    for (const auto& [file, source_type, number, vendor, payable] : cases) {
        SCOPED_TRACE(file);
        const auto taken = take_in(store_, sample(file));
        ASSERT_EQ(taken.message, "");
        const auto document = documents_.get_incoming_document(taken.id).value();
        EXPECT_EQ(text_at(document, "source_type"), source_type);
        EXPECT_EQ(text_at(document, "invoice_number"), number);
        EXPECT_EQ(text_at(document, "vendor_name_raw"), vendor);
        EXPECT_EQ(number_at(document, "amount_payable"), payable);
        EXPECT_EQ(documents_.list_incoming_document_events(taken.id).size(), 2u);
        // For the PDF this is the invoice embedded in it, for the other two the file itself.
        EXPECT_FALSE(received_xml(taken.id, source_type).empty());
        // The folder used while taking the file in must be gone once the document is stored.
        EXPECT_FALSE(fs::exists(get_data_dir() / "incoming" / taken.id));
    }
    EXPECT_NE(test::read_text(get_safe_log_path()).find("incoming_pdf.stage2.completed"), std::string::npos);
}

TEST_F(IntakeTest, RefusesWhatIsHostileOrNoInvoiceFile)
{
    // The photo bears the extension .pdf, so its content must be looked at too. The hostile file
    // is refused for its external entity, before anything is read from that path.
    struct Case {
        const char* name;
        std::string content;
        const char* error_code;
    } cases[] = {
        {"hostile.xml", "<!DOCTYPE a [<!ENTITY b SYSTEM 'file:///etc/passwd'>]><Invoice>&b;</Invoice>",
            "xml_refused"},
        {"photo.pdf", "\xFF\xD8\xFF\xE0 JFIF", "pdf_refused"},
        {"empty.xml", "", "file_empty"},
        {"letter.docx", "PK", "unknown_type"},
    };
    for (const auto& [name, content, error_code] : cases) {
        const auto file = data_.scratch() / name;
        test::write_text(file, content);
        const auto taken = take_in(store_, file);
        EXPECT_EQ(taken.error_code, error_code) << taken.message;
        EXPECT_EQ(taken.id, "");
        EXPECT_NE(taken.message, "");
    }
    // A refusal must not leave a half-finished document behind.
    EXPECT_THAT(documents_.list_incoming_documents(), testing::IsEmpty());
}

// A street of 40,000 letters ended the program.
TEST_F(IntakeTest, TextsOfAnyLengthAreTakenIn)
{
    for (const auto* name : {"einvoices/xrechnung-ubl/01.10a-INVOICE_ubl.xml",
             "einvoices/xrechnung-cii/01.10a-INVOICE_uncefact.xml"})
        for (const std::string part : {"x", "1", "a 1", "#SKONTO#", "a@"}) {
            // The parts resemble what different readers look for: a digit, a street with a number,
            // a discount marker and a mail address. Repeated, they become the worst case for a
            // search that goes back and tries again.
            std::string text;
            // Stops at the first length of at least 100,000: "a 1" is repeated 33,334 times and
            // gives 100,002 characters.
            while (text.size() < 100'000)
                text += part;
            // Parsed afresh in each round, because the loop below overwrites the texts.
            const auto document = parse_foreign_xml_file(sample(name));
            const auto* root = xmlDocGetRootElement(document.get());
            // Visits the nodes below the root and fills those without child elements. Setting the
            // content of a parent would remove its children, and the file would no longer be an
            // invoice.
            for (const auto* node = root; node; node = xml_next(node, root))
                if (!xmlFirstElementChild(const_cast<xmlNode*>(node)))
                    xmlNodeSetContent(const_cast<xmlNode*>(node), BAD_CAST text.c_str());
            const auto file = data_.scratch() / "long.xml";
            fs::create_directories(file.parent_path());
            xmlSaveFile(file.c_str(), document.get());

            const auto taken = take_in(store_, file);
            EXPECT_EQ(taken.message, "") << name << " " << part;
            const auto received = read_invoice_file(file, *store_);
            // Such texts are no valid amounts or dates, so the checks must object instead of
            // failing.
            EXPECT_FALSE(check_invoice(received.invoice).empty());
            // The long street may be changed on its way but not dropped.
            EXPECT_NE(vendor_of(received).street, "");
        }
}

TEST_F(IntakeTest, APdfWithoutInvoiceIsJudgedAtOnce)
{
    const auto taken = take_in(store_, sample("zugferd/pdf/Aufmass.pdf"));
    // A PDF without an invoice is not refused like a hostile file: it gets an id, and its status
    // says what is missing.
    EXPECT_EQ(taken.error_code, "") << "it is stored all the same";
    EXPECT_EQ(taken.status, "NO_XML_ATTACHMENT");
    // Read back from the store with no check in between, so take_in must have recorded the verdict
    // itself.
    EXPECT_EQ(read_finance_gate(*store_, taken.id).validation, "NO_XML_ATTACHMENT");
}

TEST_F(IntakeTest, AmountsOfACreditNoteComeBack)
{
    const auto received
        = read_invoice_file(sample("einvoices/xrechnung-ubl/maxRechnung_creditnote.xml"), *store_);
    EXPECT_TRUE(received.gives_back);
    EXPECT_FALSE(received.invoice.lines.empty());
    // booked gives the amount as it counts for the user, so what a credit note returns comes out
    // below zero.
    EXPECT_TRUE(received.booked(received.invoice.totals.gross)->is_negative());
}

TEST_F(IntakeTest, WhatACustomerHasWrittenForTheUserIsNoCost)
{
    // Here the buyer has written the document on behalf of the seller. If the seller is the user,
    // it is income and not a cost.
    const auto file = sample("einvoices/factur-x/EN16931_Gutschrift.xml");
    const auto invoice = read_invoice_file(file, *store_).invoice;
    // Stores an own company and reads the file again. The companies stay in the store from call to
    // call, so the answers below build on each other.
    const auto is_sale_of = [&](const char* name, const std::string& vat_id) {
        parties::Company own;
        own.name = own.profile_name = name;
        own.vat_id = vat_id;
        parties::Companies(*store_).upsert_company(own);
        return read_invoice_file(file, *store_).is_own_sale;
    };
    EXPECT_FALSE(is_sale_of("Nobody", "DE111111111"));
    EXPECT_FALSE(is_sale_of(invoice.seller.name.c_str(), "DE111111111")) << "a namesake";
    // The VAT id decides even under another name, just as the same name with another id did not
    // suffice.
    EXPECT_TRUE(is_sale_of("Called otherwise", invoice.seller.vat_id));

    // By now the seller is known as the user's own company, so the buyer takes the place of the
    // vendor and the payable amount turns negative.
    const auto document = documents_.get_incoming_document(take_in(store_, file).id).value();
    EXPECT_EQ(text_at(document, "vendor_name_raw"), invoice.buyer.name);
    EXPECT_EQ(number_at(document, "amount_payable"), -invoice.totals.due->to_double());
    EXPECT_EQ(vendor_of(read_invoice_file(file, *store_)).city, invoice.buyer.city);
    // With this call both sides are own companies, and the document no longer counts as a sale.
    EXPECT_FALSE(is_sale_of("The buyer", invoice.buyer.vat_id)) << "between two of his own";
}

TEST_F(IntakeTest, FatherAndSonOfOneNameAreToldApartByTheirTaxNumbers)
{
    const auto original = sample("einvoices/factur-x/EN16931_Gutschrift.xml");
    const auto invoice = read_invoice_file(original, *store_).invoice;
    const auto file = data_.scratch() / "namesakes.xml";
    // Gives the buyer the seller's name, so the name can no longer tell the two apart.
    test::write_text(file, replace_all(test::read_text(original), invoice.buyer.name, invoice.seller.name));
    parties::Company own;
    own.name = own.profile_name = invoice.seller.name;
    // The own company has no VAT id here. A foreign tax number leaves the question at no; the
    // seller's own number turns it into yes.
    for (const auto& [tax_no, is_sale] :
        {std::pair(std::string("1/2/3"), false), {invoice.seller.tax_registration, true}}) {
        own.tax_no = tax_no;
        parties::Companies(*store_).upsert_company(own);
        EXPECT_EQ(read_invoice_file(file, *store_).is_own_sale, is_sale) << tax_no;
    }
}

TEST_F(IntakeTest, KnowsAnInvoiceThatWasSentBefore)
{
    const auto xml = take_in(store_, sample("einvoices/factur-x/EN16931_Einfach.xml"));
    EXPECT_EQ(xml.sent_before, "");
    // Changes the stored name, to show that neither the match nor the message below relies on it.
    documents_.change_incoming_document(xml.id, {{"vendor_name_raw", "as he is stored"}});
    // The same invoice arrives as a PDF and must be recognized across the two formats.
    EXPECT_EQ(take_in(store_, sample("zugferd/pdf/EN16931_Einfach_fx.pdf")).sent_before,
        "Rechnung 471102 von Lieferant GmbH");
    EXPECT_EQ(take_in(store_, sample("zugferd/pdf/BASIC_Einfach_fx.pdf")).sent_before, "");
}

TEST_F(IntakeTest, BothSyntaxesGiveTheSameVendor)
{
    const auto vendor_in
        = [&](const char* file) { return vendor_of(read_invoice_file(sample(file), *store_)); };
    const auto vendor = vendor_in("einvoices/xrechnung-ubl/01.10a-INVOICE_ubl.xml");
    // Comparing the whole JSON catches a difference in any field it contains, not just in those
    // named below.
    EXPECT_EQ(parties::to_json(vendor),
        parties::to_json(vendor_in("einvoices/xrechnung-cii/01.10a-INVOICE_uncefact.xml")));
    EXPECT_NE(vendor.name, "");
    EXPECT_NE(vendor.iban, "");
    // The VAT id stands second there.
    EXPECT_EQ(vendor_in("einvoices/factur-x/XRECHNUNG_Einfach.xml").vat_id, "DE123456789");

    parties::Vendors vendors(*store_);
    // The number is made of the part of the id before the hyphen, in capitals. Once it is taken, a
    // counter is appended, starting at 2.
    EXPECT_EQ(parties::free_vendor_number(vendors, "3f2a9c1d-77"), "IN-3F2A9C1D");
    auto known = vendor;
    known.vendor_number = "IN-3F2A9C1D";
    vendors.upsert_vendor(known);
    EXPECT_EQ(parties::free_vendor_number(vendors, "3f2a9c1d-77"), "IN-3F2A9C1D-2");
    // Asks with the vendor as it was read, before it was given a number, so other data must
    // identify it.
    EXPECT_TRUE(parties::vendor_exists(vendors, vendor));
}

TEST(VendorData, KeepsStreetAndHouseNumberApart)
{
    // A single number at the end is split off, with or without a letter, and a comma before it is
    // dropped. In "Q 7, 24" only the 24 is the house number. A range or two groups of digits stay
    // in the street, since a wrong cut would be worse than none.
    const char* cases[][3] = {
        {"Hauptstraße 12a", "Hauptstraße", "12a"},
        {"Hauptstr.,7", "Hauptstr.", "7"},
        {"Q 7, 24", "Q 7", "24"},
        {"Musterweg 12-14", "Musterweg 12-14", ""},
        {"Postfach 12 34", "Postfach 12 34", ""},
    };
    for (const auto& [line, street, number] : cases) {
        ReceivedInvoice received;
        received.invoice.seller.line1 = line;
        const auto vendor = vendor_of(received);
        EXPECT_EQ(vendor.street, street);
        EXPECT_EQ(vendor.house_no, number) << line;
    }
}

TEST(VendorData, IsTheSellersOwn)
{
    ReceivedInvoice received{.bank_name = "Sparkasse", .department = "Verkauf"};
    // A reference, so the changes made further down reach the next call of vendor_of.
    auto& invoice = received.invoice;
    invoice.seller.endpoint = "rechnung@firma.de";
    // The scheme marks the endpoint as a mail address, which is why it also serves as the
    // contact's address.
    invoice.seller.endpoint_scheme = "EM";
    invoice.payment.account = "DE89 3704 0044 0532 0130 00";
    // The coded line becomes a readable sentence: 2.50 turns into "2,5 %", without the trailing
    // zero and with a German comma, and the line break at the end is gone.
    invoice.payment_terms = "Zahlbar in 30 Tagen\n#SKONTO#TAGE=14#PROZENT=2.50#\n";
    auto vendor = vendor_of(received);
    EXPECT_EQ(vendor.endpoint_id, "rechnung@firma.de");
    EXPECT_EQ(vendor.contact_email, "rechnung@firma.de");
    EXPECT_EQ(vendor.contact_name, "Verkauf");
    EXPECT_EQ(vendor.bank_name, "Sparkasse");
    EXPECT_EQ(vendor.iban, "DE89370400440532013000");
    EXPECT_EQ(vendor.payment_terms_supplier,
        "Zahlbar in 30 Tagen\n2,5 % Skonto bei Zahlung innerhalb von 14 Tagen");

    // A payee of its own means that the account is not the seller's. The bank name has to go along
    // with the IBAN.
    invoice.payee.name = "Factoring-Bank AG";
    vendor = vendor_of(received);
    EXPECT_EQ(vendor.iban + vendor.bank_name, "") << "the account of somebody else";
}

TEST_F(IntakeTest, XmlThatABrowserWouldRunIsKnown)
{
    // Either a stylesheet instruction or an XHTML element deep in the tree is enough. A file that
    // cannot be parsed counts as able to run scripts, as nothing can be ruled out.
    const std::pair<const char*, bool> cases[] = {
        {"<Invoice><ID>1</ID></Invoice>", false},
        {"<?xml-stylesheet href='a.xsl'?><Invoice/>", true},
        {"<Invoice><s xmlns='http://www.w3.org/1999/xhtml'/></Invoice>", true},
        {"<Invoice>", true},
    };
    const auto file = data_.scratch() / "a.xml";
    for (const auto& [text, may_run] : cases) {
        test::write_text(file, text);
        EXPECT_EQ(may_run_scripts(file), may_run) << text;
    }
}

}
