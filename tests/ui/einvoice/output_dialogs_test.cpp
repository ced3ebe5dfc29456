/*
 * Presses the form's output buttons in a real window and checks the file, the messages and the
 * stored invoice afterwards. press stores an invoice, opens it, may change its parties, clicks the
 * button and answers the dialogs by a timer while the click is still running. Stubs take the place
 * of the outside validators. Tests that need standards data or programs are skipped where these
 * are absent.
 */
#include "foundation/json_access.h"
#include "pdf/files/embedded_files.h"
#include "pdf/render/html_renderer.h"
#include "sales/store/sales_repository.h"
#include "support/invoice_kinds.h"
#include "support/official_bundle.h"
#include "support/official_pack.h"
#include "support/validator_stub.h"
#include "support/verapdf_stub.h"
#include "ui/editor/document_editor.h"
#include "ui/einvoice/einvoice_tab.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"

#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class EInvoiceOutput : public ui::test::WindowTest {
protected:
    EInvoiceOutput()
    {
        // A native file dialog has no Qt child widgets, so press could not find its name field.
        QApplication::setAttribute(Qt::AA_DontUseNativeDialogs);
        fs::create_directories(data_.scratch());
    }

    // In a window with the stored invoice. Answers what the messages said; each gets its last button.
    std::string press(const char* command, const fs::path& target,
        const std::function<void(sales::PartyForms&)>& change_parties = {})
    {
        App window({{"Dokumenteditor",
                        [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }},
            {"E-Rechnung",
                [](AppContext& app, QWidget* parent) { return new EInvoiceTab(app, {}, parent); }}});
        window.show();
        auto form = orvedo::test::simple_invoice();
        form.payment_terms_text = "Zahlbar in 14 Tagen";
        auto snapshot = orvedo::test::snapshot_of(form, orvedo::test::two_parties());
        const auto sales = window.repositories().sales_repo();
        sales->save_document_snapshot(snapshot);
        // Loaded again, so that the editor holds the invoice as the store returns it.
        const auto stored = sales->load_document("INVOICE", text_at(snapshot, "doc.document_number"));
        if (!stored || !window.neighbour<DocumentEditor>()->open_snapshot(*stored))
            return "The invoice was not opened";
        // Changed only after opening, so the store still has the old parties and stored_ shows
        // whether the command saved the change.
        if (change_parties) {
            auto& open = window.document_editor()->document();
            auto parties = open.parties();
            change_parties(parties);
            open.set_parties(parties);
        }
        window.select_tab("E-Rechnung");

        std::string told;
        QTimer clock;
        // The click below returns only when its dialogs are done. The timer goes on in their event
        // loops and answers whichever is in front at each tick.
        QObject::connect(&clock, &QTimer::timeout, [&] {
            auto* dialog = QApplication::activeModalWidget();
            if (auto* files = qobject_cast<QFileDialog*>(dialog)) {
                files->findChild<QLineEdit*>("fileNameEdit")
                    ->setText(QString::fromStdString(target.string()));
                // accept is protected in QFileDialog, but it can be called by name as a slot.
                QMetaObject::invokeMethod(files, "accept");
            } else if (dialog && dialog->objectName() != "progress") {
                for (const auto* label : dialog->findChildren<QLabel*>())
                    told += label->text().toStdString() + "\n";
                // The texts are collected before the click, as the dialog may be gone after it.
                dialog->findChildren<QPushButton*>().last()->click();
            }
        });
        clock.start(20);
        child<QPushButton>(*window.neighbour<EInvoiceTab>(), command)->click();
        // Read only after the command is done; an invoice that is not found gives an empty Json.
        stored_ = sales->load_document("INVOICE", text_at(snapshot, "doc.document_number")).value_or(Json());
        return told;
    }

    Json stored_; // the invoice afterwards
};

}

TEST_F(EInvoiceOutput, WritesTheAcceptedXRechnung)
{
    if (!orvedo::test::install_official_bundle(orvedo::test::Validator::placeholder))
        GTEST_SKIP() << "The standards data is absent";
    const orvedo::test::ValidatorStub validator(data_.scratch());
    // The stub has to know its answer before the button is pressed.
    validator.answer("accept");
    const auto target = data_.scratch() / "RE-1.xml";
    EXPECT_THAT(press("write_xml", target), HasSubstr("KoSIT-validiert"));
    EXPECT_THAT(orvedo::test::read_text(target), HasSubstr("<cbc:ID>RE-2026-0001</cbc:ID>"));
}

TEST_F(EInvoiceOutput, NothingIsSavedBeforeAllIsThere)
{
    const auto no_name = [](sales::PartyForms& parties) { parties.buyer.name.clear(); };
    const auto target = data_.scratch() / "RE-1.xml";
    // Without the bundle the command stops there and does not get as far as the missing name. Once
    // the bundle is installed, the same input is refused for the name.
    EXPECT_THAT(press("write_xml", target, no_name), HasSubstr("Kein aktives XRechnung-Bundle"));
    if (!orvedo::test::install_official_bundle(orvedo::test::Validator::placeholder))
        GTEST_SKIP() << "The standards data is absent";
    EXPECT_THAT(press("write_xml", target, no_name),
        HasSubstr("Beim Kunden fehlt der Name. Bitte unter „Stammdaten“ eintragen. (BT-44)"));
    // The cleared name was only in the open document. The store still has the old one, so the
    // refused command has saved nothing, and no file was begun either.
    EXPECT_EQ(text_at(stored_, "buyer.name"), "Meier & Söhne");
    EXPECT_FALSE(fs::exists(target));
}

TEST_F(EInvoiceOutput, WritesTheHybridPdf)
{
    // Rendering, Java and the official package are each needed; without one of them the result
    // would say nothing about this code.
    if (!pdf::html_renderer_available() || !platform::find_program("java")
        || !orvedo::test::install_official_pack(data_.scratch()))
        GTEST_SKIP() << "weasyprint, Java or the official package is absent";
    // The stub reports every file as compliant, so this test covers the writing and not the
    // conformity of the PDF.
    orvedo::test::install_verapdf_stub(data_.scratch(), "<r compliant=\"true\"/>");
    const auto target = data_.scratch() / "RE-1.pdf";
    EXPECT_THAT(press("write_pdf", target), HasSubstr("ZUGFeRD PDF-A erzeugt"));
    // Reads the invoice back out of the finished PDF, as the message alone would not show that it
    // was embedded.
    const auto embedded = pdf::read_embedded_invoice(target);
    ASSERT_TRUE(embedded);
    EXPECT_THAT(embedded->content, HasSubstr("RE-2026-0001"));
}
