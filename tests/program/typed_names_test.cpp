/*
 * Types names and codes into the combo boxes of a whole window that shows a stored draft, and
 * checks what then reaches the document and the database. The fixture stores a company, a customer
 * and a draft invoice, opens that invoice in the editor and saves it once. The tests write through
 * type(), try to save or to issue, and read the outcome from the editor's document, from the
 * messages that accept_messages returns or from the stored record. The tabs "Dokumenteditor" and
 * "E-Rechnung" share one document, so a name left open in one of them also counts in the other.
 */
#include "../../src/tabs.h"

#include "foundation/json_access.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/store/sales_repository.h"
#include "support/sample_documents.h"
#include "ui/editor/answers.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/output.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QLineEdit>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::accept_messages;
using orvedo::ui::test::child;
using testing::HasSubstr;

namespace {

// A stored draft in the whole window, whose fields are typed into.
class TypedNames : public ui::test::WindowTest {
protected:
    TypedNames()
    {
        const database::SQLiteStore store(documents_.db_path());
        parties::Companies(store).upsert_company({.name = "Nord GmbH", .city = "Kiel"});
        parties::Customers(store).upsert_customer({.customer_number = "K1", .name = "Weber GmbH"});
        auto draft = orvedo::test::sample_invoice();
        draft["doc"]["status"] = draft["meta"]["status"] = "DRAFT";
        documents_.save_document_snapshot(draft);
        window_ = std::make_unique<App>(tabs());
        window_->show();
        EXPECT_TRUE(editor().open_snapshot(*documents_.load_document("INVOICE", number())));
        EXPECT_TRUE(editor().save());
    }

    DocumentEditor& editor() const { return *window_->neighbour<DocumentEditor>(); }
    static std::string number() { return orvedo::test::sample_invoice()["doc"]["document_number"]; }
    // setText() does not emit editingFinished(), so the signal that ends an entry is sent by hand.
    // Processing the events lets work that the field has queued run before the test looks.
    static void type(const QComboBox& field, const char* text)
    {
        field.lineEdit()->setText(text);
        emit field.lineEdit()->editingFinished();
        QApplication::processEvents();
    }
    void issue() const
    {
        auto* status = child<QComboBox>(editor(), "status");
        // The entry is found by its data and not by the text on show. setCurrentIndex() does not
        // emit activated(), which Qt keeps for a choice by the user, so that signal follows by
        // hand.
        status->setCurrentIndex(status->findData("FINAL"));
        emit status->activated(status->currentIndex());
    }

    // Declared before the window and therefore destroyed after it.
    sales::SalesRepository documents_;
    std::unique_ptr<App> window_;
};

}

TEST_F(TypedNames, NothingIsMadeOfADocumentBesideANameThatIsNotItsOwn)
{
    const auto before = editor().document().parties();
    // Saving, issuing, making the PDF and showing the e-invoice have to stop alike, with a message
    // that says whose name the document holds.
    const std::function<void()> ways[]
        = {[&] { EXPECT_FALSE(editor().save()); }, [&] { issue(); }, [&] { editor().generate_pdf(); },
            [&] { show_einvoice_form(editor().document(), EInvoiceView::xrechnung); }};
    for (const auto& [tab, name, own] : {std::tuple("Dokumenteditor", "customer", before.buyer.name),
             std::tuple("E-Rechnung", "customer_name", before.buyer.name),
             std::tuple("E-Rechnung", "supplier_name", before.company.name)}) {
        window_->select_tab(tab);
        auto& field = *child<QComboBox>(*window_, name);
        type(field, "Neumann GmbH");
        EXPECT_TRUE(QTest::qWaitFor([&] { return is_invalid(&field); })) << name;
        EXPECT_EQ(field.currentText(), "Neumann GmbH");
        // The wrong name stays in the field while the document keeps its parties; "before" is a
        // copy, so a change would show here.
        EXPECT_EQ(editor().document().parties(), before) << name;
        for (const auto& way : ways)
            EXPECT_THAT(accept_messages(way), HasSubstr("Im Dokument steht: " + own)) << name;
        EXPECT_EQ(text_at(*documents_.load_document("INVOICE", number()), "meta.status"), "DRAFT");

        // Emptying the field is the way back: it shows the document's own name again, loses its
        // mark, and saving works.
        type(field, "");
        EXPECT_EQ(field.currentText().toStdString(), own);
        EXPECT_TRUE(QTest::qWaitFor([&] { return !is_invalid(&field); })) << name;
        accept_messages([&] { EXPECT_TRUE(editor().save()) << name; });
    }
}

TEST_F(TypedNames, AStoredOneIsTakenAsAWhole)
{
    window_->select_tab("E-Rechnung");
    // The beginning of a name in small letters is enough: "weber" finds "Weber GmbH". The number
    // K1 and the city Kiel show that the rest of the record came along with the name.
    type(*child<QComboBox>(*window_, "customer_name"), "weber");
    type(*child<QComboBox>(*window_, "supplier_name"), "nord gmbh");
    EXPECT_EQ(editor().document().parties().buyer.customer_number, "K1");
    EXPECT_EQ(editor().document().parties().company.city, "Kiel");

    type(*child<QComboBox>(*window_, "customer_name"), "Neumann GmbH");
    // Stored after the name was typed, so the save has to look the name up again to arrive at K2.
    parties::Customers(*window_->repositories().repo())
        .upsert_customer({.customer_number = "K2", .name = "Neumann GmbH"});
    accept_messages([&] { EXPECT_TRUE(editor().save()) << "he is stored by now"; });
    EXPECT_EQ(editor().document().parties().buyer.customer_number, "K2");

    type(*child<QComboBox>(*window_, "supplier_name"), "West GmbH");
    parties::Companies(*window_->repositories().repo()).upsert_company({.name = "West GmbH", .city = "Köln"});
    accept_messages([&] { EXPECT_TRUE(editor().save()) << "so is the company"; });
    EXPECT_EQ(editor().document().parties().company.city, "Köln");
}

TEST_F(TypedNames, NobodyIsHeldByANameThatHeHasSettled)
{
    const auto& own = editor().document().parties().buyer.name;
    const auto& customer = *child<QComboBox>(*window_, "customer");
    // Each entry is a way to settle a refused name. The first two settle a customer; the last
    // changes the document's type and goes with a name typed for the supplier.
    const std::pair<const char*, std::function<void()>> ways[]
        = {{"typed as the document has it", [&] { type(customer, own.c_str()); }},
            {"entered under „Stammdaten“",
                [&] { child<QLineEdit>(*window_, "buyer_name")->setText("Neumann GmbH"); }},
            {"the field is closed", [&] { editor().document().change_doc_type("OC"); }}};
    for (const char* city : {"Kiel", "Ulm"})
        parties::Customers(*window_->repositories().repo()).upsert_customer({.name = own, .city = city});
    // The customers were written past the editor, so its lists have to be read again before their
    // names can be matched.
    editor().document().refresh_lists();
    for (const auto& [name, settle] : ways) {
        window_->select_tab("E-Rechnung");
        // This compares pointers, not texts. It works because name is bound to the entry of ways
        // itself.
        type(*child<QComboBox>(*window_, name == ways[2].first ? "supplier_name" : "customer_name"),
            "Neumann GmbH");
        window_->select_tab("Dokumenteditor");
        settle();
        accept_messages([&] { EXPECT_TRUE(editor().save()) << name; });
        EXPECT_TRUE(QTest::qWaitFor([&] { return !is_invalid(&customer); })) << name;
    }
}

TEST_F(TypedNames, WhoIsEnteredInTheEInvoiceFormHasTheNameThatIsTypedThere)
{
    editor().new_document("INVOICE");
    window_->select_tab("E-Rechnung");
    // The second name has to replace the first, although neither belongs to a stored customer.
    for (const auto* name : {"Nuemann", "Neumann"}) {
        type(*child<QComboBox>(*window_, "customer_name"), name);
        EXPECT_EQ(editor().document().parties().buyer.name, name);
    }
}

// For every field that takes a code, wherever it shows the open document.
TEST_F(TypedNames, ARefusedCodeIsToldOnceBeforeTheDocumentIsUsed)
{
    const auto type_wrong = [](const CodeBox& field) { type(field, "Atlantis"); };
    const auto fields = window_->findChildren<CodeBox*>();
    // Without a minimum the loop would also pass if no field were found.
    EXPECT_GT(fields.size(), 15);
    for (const auto* field : fields) {
        type_wrong(*field);
        EXPECT_THAT(accept_messages([&] { EXPECT_FALSE(editor().save()); }), HasSubstr("Atlantis"))
            << from_qt(field->objectName());
        // The second save goes through without a message: the refusal has been told and does not
        // hold the document any longer.
        EXPECT_EQ(accept_messages([&] { EXPECT_TRUE(editor().save()); }), "");
    }
    type_wrong(*fields.front());
    EXPECT_THAT(accept_messages([&] { issue(); }), HasSubstr("Atlantis"));
    EXPECT_EQ(text_at(*documents_.load_document("INVOICE", number()), "meta.status"), "DRAFT");

    // Opening a document has to drop a refusal that is still waiting, even if the same invoice is
    // opened again.
    type_wrong(*fields.front());
    ASSERT_TRUE(editor().open_snapshot(*documents_.load_document("INVOICE", number())));
    EXPECT_EQ(accept_messages([&] { EXPECT_TRUE(editor().save()); }), "") << "typed for the former document";
}
