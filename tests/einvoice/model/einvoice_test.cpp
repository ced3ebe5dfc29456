/*
 * Checks the JSON form of the invoice record, the merging of two invoices, the names of attached
 * files and the table of terms. The sample record comes from complete_invoice(), which has
 * filled() walk the table of each group. A term added to a table is thus covered at once, whereas
 * a new group has to be added to complete_invoice() by hand.
 */
#include "einvoice/model/terms.h"
#include "foundation/json_access.h"

#include <gmock/gmock.h>
#include <set>

namespace orvedo::einvoice {

namespace {

// Gives every term of the group a value of its own.
template <class Group>
Group filled(const TermGroup<Group>& terms)
{
    Group group;
    // Counts from 1 in each group, so values differ within a group but recur in others.
    int value = 0;
    for (const auto& term : terms.terms) {
        ++value;
        std::visit(
            [&](auto member) {
                // A term's member is either a text or a decimal. The umlaut tests text beyond
                // ASCII, and multiples of 101 cents, such as 3.03 for the third term, give amounts
                // with digits on both sides of the point.
                if constexpr (std::is_same_v<decltype(member), std::string Group::*>)
                    group.*member = "Wert ä " + std::to_string(value);
                else
                    group.*member = Decimal::from_cents(value * 101);
            },
            term.member);
    }
    return group;
}

// Some lists get a second entry, among them a blank Line(), so that a round trip also has to keep
// the order and the empty entries.
EInvoice complete_invoice()
{
    auto invoice = filled(INVOICE_TERMS);
    invoice.seller = filled(SELLER_TERMS);
    invoice.buyer = filled(BUYER_TERMS);
    invoice.payee = filled(PAYEE_TERMS);
    invoice.tax_representative = filled(TAX_REPRESENTATIVE_TERMS);
    invoice.delivery = filled(DELIVERY_TERMS);
    invoice.payment = filled(PAYMENT_TERMS);
    invoice.totals = filled(TOTALS_TERMS);
    invoice.preceding_invoices = {filled(PRECEDING_INVOICE_TERMS), {"RE-2", "2026-01-02"}};
    invoice.documents = {filled(DOCUMENT_TERMS)};
    invoice.allowances = {filled(ALLOWANCE_TERMS)};
    invoice.charges = {filled(CHARGE_TERMS), filled(CHARGE_TERMS)};
    invoice.vat_rows = {filled(VAT_ROW_TERMS)};
    invoice.lines = {filled(LINE_TERMS), Line()};
    invoice.lines[0].allowances = {filled(LINE_ALLOWANCE_TERMS)};
    invoice.lines[0].charges = {filled(LINE_CHARGE_TERMS)};
    invoice.lines[0].classifications = {filled(CLASSIFICATION_TERMS)};
    invoice.lines[0].attributes = {filled(ATTRIBUTE_TERMS)};
    // These three are set by hand, since no table of terms is used for them here.
    invoice.further_notes = {"Vielen Dank"};
    invoice.attachment = {{"name", "plan.pdf"}};
    invoice.extension = {{"source", "form"}};
    return invoice;
}

// Returns the message of the refusal, or an empty text if the record was accepted, which then
// fails the comparison. Exceptions of another type pass through.
std::string refusal(const Json& record)
{
    try {
        einvoice_from_json(record);
    } catch (const InvalidRecord& error) {
        return error.what();
    }
    return {};
}

}

TEST(EInvoiceJson, KeepsEveryTerm)
{
    const auto invoice = complete_invoice();
    EXPECT_EQ(einvoice_from_json(to_json(invoice)), invoice);
    // The complete form also writes empty groups, which must not come back as a blank line.
    EXPECT_EQ(einvoice_from_json(to_json(EInvoice(), JsonGroups::complete)).lines.size(), 0u);
    EXPECT_EQ(einvoice_from_json(Json::object()), EInvoice());

    std::vector<std::string> keys;
    // Needs a name of its own: items() only refers to the object, and a temporary would be gone
    // before the loop runs.
    const auto fresh = to_json(EInvoice());
    for (const auto& [key, group] : fresh.items())
        keys.push_back(key);
    // A new record still writes these four groups, in this order.
    EXPECT_THAT(keys, testing::ElementsAre("invoice", "supplier", "customer", "lines"));
    EXPECT_EQ(to_json(EInvoice(), JsonGroups::complete).size(), 19u);
}

// Some terms are also accepted in another group. The single keys of a preceding invoice or a line
// allowance become a list with one entry.
TEST(EInvoiceJson, ReadsTermsAtTheirSecondPlace)
{
    const auto invoice = einvoice_from_json({{"customer", {{"Buyerreference", "04011000-12345-34"}}},
        {"invoice", {{"PrecedingInvoicereference", "RE-1"}, {"PrecedingInvoiceissuedate", "2026-01-02"}}},
        {"payment", {{"Paymentduedate", "2026-02-01"}}},
        {"lines", {{{"Invoicelineallowanceamount", 5}, {"Invoicelineallowancereason", "Rabatt"}}}}});
    EXPECT_EQ(invoice.buyer_reference, "04011000-12345-34");
    EXPECT_EQ(invoice.due_date, "2026-02-01");
    EXPECT_THAT(invoice.preceding_invoices, testing::ElementsAre(PrecedingInvoice{"RE-1", "2026-01-02"}));
    ASSERT_EQ(invoice.lines[0].allowances.size(), 1u);
    EXPECT_EQ(invoice.lines[0].allowances[0].amount, Decimal(5));
}

TEST(EInvoiceJson, TakesWhatOlderVersionsAndOtherProgramsWrite)
{
    // Short names such as baseAmount are understood, but the full name wins: of 7 and 8, 7 is
    // taken. A null under the name of a charge does not get the allowance refused, and the single
    // attachment becomes a document with its base64 content decoded.
    const auto invoice = einvoice_from_json(
        {{"lines",
             {{{"allowances",
                 {{{"amount", 5}, {"baseAmount", 50}, {"InvoicelineallowanceVATrate", 19}},
                     {{"Invoicelineallowanceamount", 7}, {"amount", 8}}}}}}},
            {"allowances", {{{"Documentlevelallowanceamount", 2}, {"Documentlevelchargeamount", nullptr}}}},
            {"attachment", {{"file_name", "plan.pdf"}, {"base64", "eA=="}}}});
    const auto& allowances = invoice.lines.at(0).allowances;
    ASSERT_EQ(allowances.size(), 2u);
    EXPECT_EQ(allowances[0].base_amount, Decimal(50));
    EXPECT_EQ(allowances[1].amount, Decimal(7));
    EXPECT_EQ(invoice.allowances.at(0).amount, Decimal(2));
    ASSERT_EQ(invoice.documents.size(), 1u);
    EXPECT_EQ(invoice.documents[0].filename, "plan.pdf");
    EXPECT_EQ(invoice.documents[0].content, "x");
    // What was read from the older form must survive being written in the present one.
    EXPECT_EQ(einvoice_from_json(to_json(invoice)), invoice);
}

TEST(EInvoiceJson, RefusesByName)
{
    // Lines are counted from 1 in the messages. Unknown names are sorted with capitals first, so
    // Foo comes before bar although it was given second.
    const std::pair<Json, const char*> cases[] = {
        {{{"invoice", {{"bar", 1}, {"Foo", 2}}}}, "Unbekannte Felder in 'invoice': ['Foo', 'bar']"},
        {{{"supplier", {{"Name", "Lang"}}}}, "Unbekannte Felder in 'supplier': ['Name']"},
        {{{"lines", {{{"Menge", 1}}}}}, "Unbekannte Felder in 'lines[1]': ['Menge']"},
        {{{"lines", {5}}}, "lines[1] ist kein Objekt"},
        {{{"totals", {{"Paidamount", "viel"}}}}, "Keine Zahl in 'totals': Paidamount = \"viel\""},
    };
    for (const auto& [record, message] : cases)
        EXPECT_EQ(refusal(record), message);
}

TEST(MergeEInvoices, LeavesNothingOfTheFormerInvoice)
{
    auto invoice = complete_invoice();
    EInvoice next;
    next.number = "RE-7";
    next.lines = {Line()};
    // Overwriting also takes over the empty fields, so nothing of the full record may remain.
    merge(invoice, next, Merge::overwrite);
    EXPECT_EQ(invoice, next);
}

TEST(MergeEInvoices, FillsOnlyWhatIsEmpty)
{
    EInvoice form; // with the defaults of a new record and one blank line
    form.number = "RE-0";
    form.payment.account = "DE02120300000000202051";
    form.lines = {Line()};
    EInvoice document;
    document.number = "RE-1";
    document.type_code = "384";
    document.payment.bic = "BYLADEM1001";
    document.lines = {Line(), Line(), Line()};
    // Fills gaps without touching what was entered. Payment details are taken as a whole or not at
    // all: as the form has an account, the other BIC stays out.
    merge(form, document);
    EXPECT_EQ(form.number, "RE-0");
    EXPECT_EQ(form.type_code, "384") << "the default is no choice of the user";
    EXPECT_EQ(form.payment.bic, "") << "accounts are not mixed";
    // The one blank line counts as empty and is replaced; appending would give four.
    EXPECT_EQ(form.lines.size(), 3u);
}

TEST(SupportingDocuments, GetFilenamesOfTheirOwn)
{
    std::vector<SupportingDocument> documents(4);
    for (auto& document : documents)
        document.content = "x";
    documents[0].filename = documents[1].filename = "a.pdf";
    // Differs from the others only in case, yet counts as the same name. The suffix goes before
    // the extension, and the spelling is kept.
    documents[2].filename = "A.PDF";
    make_filenames_unique(documents);
    EXPECT_EQ(documents[1].filename, "a__2.pdf");
    EXPECT_EQ(documents[2].filename, "A__3.PDF");
}

TEST(Terms, AreNamedOnce)
{
    std::set<std::string> numbers;
    // Terms without a number may occur repeatedly; for the others, insert() reports a number that
    // is already there.
    for (const auto& term : all_terms())
        EXPECT_TRUE(term.number.empty() || numbers.insert(term.number).second) << term.number;
    EXPECT_EQ(term_name("BT-1"), "Rechnungsnummer");
    EXPECT_EQ(find_term("BT-44")->cii,
        "rsm:SupplyChainTradeTransaction/ram:ApplicableHeaderTradeAgreement/ram:BuyerTradeParty/ram:Name");
}

}
