/*
 * Checks the way from a sales form and its parties to a flat record and back. make_record joins
 * and encodes the values, a test overwrites some of the record's texts, and settle carries these
 * into record.form and record.parties. What was not overwritten has to stay, even where the record
 * shows less than the form holds. The tests read the inner form after settle, so nothing seen
 * there is final before that call.
 */
#include "ui/einvoice/cards/form_record.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

FormRecord final_invoice()
{
    sales::EditorForm form;
    form.invoice_variant = "FINAL_INVOICE";
    form.payment_method = "BANK_TRANSFER";
    sales::PartyForms parties;
    parties.company.street = "Hellweg";
    parties.company.house_no = "18";
    parties.buyer.email = "post@nordhell.example";
    return make_record(form, parties);
}

}

TEST(FormRecord, WhatIsNotTypedStaysAsItIs)
{
    auto record = final_invoice();
    EXPECT_EQ(record.type_code, "380");
    EXPECT_EQ(record.payment_code, "30");
    EXPECT_EQ(record.seller_street, "Hellweg 18");
    // A whole copy is compared, so settle may not rewrite the variant from 380 or split "Hellweg
    // 18" anew.
    const auto before = record;
    settle(record);
    EXPECT_EQ(record, before);
}

TEST(FormRecord, ANewTextGoesWhereTheDocumentKeepsIt)
{
    auto record = final_invoice();
    record.type_code = "381";
    record.payment_code = "58";
    record.seller_street = "Hellweg 20a";
    record.buyer_mail = "amt@nordhell.example";
    settle(record);
    EXPECT_EQ(record.form.invoice_variant, "CREDIT_NOTE");
    EXPECT_EQ(record.form.payment_method, "58 - SEPA-Überweisung");
    EXPECT_EQ(record.parties.company.street, "Hellweg 20a");
    // The typed address is not taken apart: all of it goes to street. The old 18 has to go, or
    // joining would add it again.
    EXPECT_EQ(record.parties.company.house_no, "");
    EXPECT_EQ(record.parties.buyer.email, "amt@nordhell.example");
    EXPECT_EQ(record.parties.buyer.contact_email, "");
}

TEST(FormRecord, ACancellationStaysOneWhateverItsCode)
{
    sales::EditorForm form;
    form.invoice_variant = "CANCELLATION_INVOICE";
    auto record = make_record(form, {});
    // Here 381 and 384 belong to one variant, so 384 changes invoice_storno_mode. For the final
    // invoice above, 381 changed the variant itself.
    EXPECT_EQ(type_codes(record.form), (std::vector<std::string>{"381", "384"}));
    record.type_code = "384";
    settle(record);
    EXPECT_EQ(record.form.invoice_variant, "CANCELLATION_INVOICE");
    EXPECT_EQ(record.form.invoice_storno_mode, "CORRECTION");
}

TEST(FormRecord, AFinalInvoiceGetsTheMailOfItsContact)
{
    auto record = final_invoice();
    // The member pointer picks the buyer field that a typed mail goes to; email then keeps its old
    // value.
    record.buyer_mail_source = &parties::Customer::contact_email;
    settle(record);
    EXPECT_EQ(record.parties.buyer.contact_email, "") << "nothing was typed";
    record.buyer_mail = "amt@nordhell.example";
    settle(record);
    EXPECT_EQ(record.parties.buyer.contact_email, "amt@nordhell.example");
    EXPECT_EQ(record.parties.buyer.email, "post@nordhell.example");
}
