#include "database/store.h"
#include "einvoice/incoming/finance_gate.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/stored_checks.h"
#include "ui/review/received_page.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"

#include <QLabel>
#include <QPushButton>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class ReceivedPageTest : public ui::test::WindowTest {
protected:
    ReceivedPageTest()
        : window_({{"E-Rechnung",
            [](AppContext& app, QWidget*) {
                return new ReceivedInvoicePage(app, ReceivedKind::xrechnung);
            }}}),
          page_(*window_.neighbour<ReceivedInvoicePage>())
    {
        window_.resize(1440, 900);
        window_.show();
        window_.select_tab("E-Rechnung");
    }

    std::string take_in(const char* name)
    {
        const auto file = orvedo::test::standards_data(std::string("einvoices/") + name);
        return file.empty() ? "" : einvoice::take_in(store(), file).id;
    }
    std::shared_ptr<database::SQLiteStore> store() { return window_.repositories().repo(); }
    QPushButton* button(const char* name) const { return child<QPushButton>(page_, name); }

    App window_;
    ReceivedInvoicePage& page_;
};

}

TEST_F(ReceivedPageTest, AStoredVerdictOpensWithItsDocument)
{
    const auto id = take_in("xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    if (id.empty())
        GTEST_SKIP();
    einvoice::store_check(*store(), id, {.status = "GREEN", .kosit_status = "ACCEPTABLE"});
    ASSERT_TRUE(page_.open_document(id));
    EXPECT_EQ(child<QLabel>(page_, "verdict")->text(), "KoSIT: OK");

    button("accept")->click();
    EXPECT_TRUE(einvoice::read_finance_gate(*store(), id).is_open());
    EXPECT_FALSE(button("accept")->isEnabled());
    button("reject")->click();
    EXPECT_FALSE(einvoice::read_finance_gate(*store(), id).is_open());
}

TEST_F(ReceivedPageTest, NothingIsInheritedFromAnotherDocument)
{
    const auto id = take_in("xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    if (id.empty())
        GTEST_SKIP();
    einvoice::store_check(*store(), id, {.status = "RED", .kosit_status = "REJECTED"});
    ASSERT_TRUE(page_.open_document(id));
    EXPECT_FALSE(page_.open_document("unknown"));
    EXPECT_EQ(child<QLabel>(page_, "verdict")->text(), "KoSIT: Fehler") << "the page stays as it was";

    einvoice::IncomingDocuments(*store()).delete_incoming_document(id);
    window_.received_document_changed(id);
    EXPECT_EQ(child<QLabel>(page_, "verdict")->text(), "KoSIT: —");
    EXPECT_FALSE(button("check_file")->isEnabled());
}
