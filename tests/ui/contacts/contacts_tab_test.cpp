/*
 * Plays the user in the contacts tab of a real window: searching, editing, answering dialogs and
 * navigating, with the outcome checked in the list and in the store. Dialogs are modal and block
 * the call that opens them, so a test first queues its answers and then triggers the action; when
 * the action returns, the dialogs are done. The list fills with a delay and is therefore polled.
 * Besides the contacts there is only a finance tab, and one test relies on the workflow tab being
 * absent.
 */
#include "ui/widgets/application.h"

#include "einvoice/incoming/incoming_documents.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/contacts/contacts_tab.h"
#include "ui/contacts/saved_views.h"
#include "ui/contracts/finance_access.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// Gives the open items button a tab to go to; what it is asked to open does not matter here.
class Finance final : public QWidget, public FinanceAccess {
public:
    using QWidget::QWidget;
    void open(const FinanceTarget&) override { }
};

class Contacts : public ui::test::WindowTest {
protected:
    Contacts()
    {
        parties::Customers customers(store());
        customers.upsert_customer({.customer_number = "K1", .name = "Müller GmbH", .city = "Ulm"});
        customers.upsert_customer({.customer_number = "K2", .name = "Adler"});
        parties::Vendors(store()).upsert_vendor({.vendor_number = "L1", .name = "Holz"});
        window_.resize(1280, 800);
        window_.show();
        window_.select_tab("Kontakte");
        // Three contacts are stored, but the view at the start leaves the vendor out.
        EXPECT_TRUE(shows(2));
    }

    database::SQLiteStore& store() { return *window_.repositories().repo(); }
    DocumentListView& list() { return *child<DocumentListView>(tab_, "contacts"); }
    bool shows(int count)
    {
        return QTest::qWaitFor([&] { return list().shown_count() == count; });
    }
    std::string selected()
    {
        const auto rows = list().get_selected();
        return rows.empty() ? "" : text_at(rows.front(), "number");
    }
    bool selects(const std::string& number)
    {
        return QTest::qWaitFor([&] { return selected() == number; });
    }
    void choose(const char* box, const char* text)
    {
        auto* list = child<QComboBox>(tab_, box);
        list->setCurrentText(text);
        // Setting the text in code does not emit activated, which Qt sends only for a choice by
        // the user.
        emit list->activated(list->currentIndex());
    }

    using Answer = std::function<void(QWidget& dialog)>;
    // What the user does in the dialogs that come up, one after the other.
    void answer(std::vector<Answer> answers)
    {
        awaited_ = int(answers.size());
        // Runs inside the event loop of the dialog that is up. While no dialog is there, or still
        // the one just answered, it queues itself again with the same answers.
        QTimer::singleShot(0, &window_, [this, answers]() mutable {
            auto* dialog = QApplication::activeModalWidget();
            if (!dialog || dialog == last_dialog_) // the one before is just closing
                return answer(answers);
            last_dialog_ = dialog;
            const auto first = answers.front();
            answers.erase(answers.begin());
            --awaited_;
            // The next answer is queued before this one is carried out, because the click in
            // first() may open a further dialog and not return until that is closed.
            if (!answers.empty())
                answer(answers);
            first(*dialog);
            // Once the step has returned, the same form may be answered again, as after a message
            // that sent the user back to it.
            last_dialog_ = nullptr;
        });
    }
    // Fields that are not named keep their content, and an empty map only presses the button. The
    // map is ordered by pointer, so the fields are not necessarily filled in the order written.
    static Answer fill_in(std::map<const char*, QString> texts, const char* button = "save")
    {
        return [texts, button](QWidget& dialog) {
            for (const auto& [field, text] : texts) {
                auto* edit = child<QLineEdit>(dialog, field);
                edit->clear();
                QTest::keyClicks(edit, text);
            }
            child<QPushButton>(dialog, button)->click();
        };
    }
    static Answer reads(const char* expected, const char* button = "message_ok")
    {
        return [expected, button](QWidget& dialog) {
            EXPECT_TRUE(child<QLabel>(dialog, "message_text")->text().contains(expected));
            child<QPushButton>(dialog, button)->click();
        };
    }

    // Must stay declared ahead of tab_ and contacts_, which are taken from it.
    App window_{{
        {"Kontakte", [](AppContext& app, QWidget* parent) { return new ContactsTab(app, parent); }},
        {"Finanzen", [](AppContext&, QWidget* parent) { return new Finance(parent); }},
    }};
    QWidget& tab_ = *window_.tab_widget("Kontakte");
    ContactsAccess& contacts_ = dynamic_cast<ContactsAccess&>(tab_);
    QWidget* last_dialog_ = nullptr;
};

}

TEST_F(Contacts, ARefusedNumberKeepsWhatWasTyped)
{
    // The second filling gives only a number. That the name is stored with it shows that the form
    // came back as it was left.
    answer({fill_in({{"number", "K1"}, {"name", "Neu & Co"}}), reads("gehört bereits zu „Müller GmbH“"),
        fill_in({{"number", "K3"}})});
    child<QPushButton>(tab_, "new_contact")->findChild<QMenu*>()->actions().front()->trigger();
    EXPECT_EQ(parties::Customers(store()).find_customer("K3")->name, "Neu & Co");
    EXPECT_EQ(parties::Customers(store()).find_customer("K1")->name, "Müller GmbH");
    EXPECT_TRUE(selects("K3"));

    const auto escape = [](QWidget& dialog) { static_cast<QDialog&>(dialog).reject(); };
    // Giving up a form with unsaved input must lead to a message of its own before the input is
    // lost.
    answer({fill_in({{"number", "K1"}, {"name", "Neu"}}), reads("gehört bereits zu"), escape,
        reads("noch nicht gespeichert")});
    child<QPushButton>(tab_, "new_contact")->findChild<QMenu*>()->actions().front()->trigger();
}

TEST_F(Contacts, WhoIsTypedOverStaysUnlessItIsHimself)
{
    parties::Customers customers(store());
    const auto open = [&](const char* number) {
        // Reloads first, since the store is changed behind the tab; the row may take a while to
        // appear.
        child<QPushButton>(tab_, "reload")->click();
        ASSERT_TRUE(QTest::qWaitFor(
            [&] { return list().select_where([&](const Json& row) { return row["number"] == number; }); }));
        list().on_double_click({});
    };
    const auto numbers = [&] {
        std::vector<std::string> numbers;
        for (const auto& customer : customers.find_namesakes("Adler"))
            numbers.push_back(customer.customer_number + customer.phone);
        return join(numbers, " ");
    };
    auto adler = customers.find_customer("K2").value();
    adler.phone = "44";
    customers.upsert_customer(adler);
    const char* QUESTION = "Geöffnet war „Adler“ (K2). Ist „Adler“ (K3) ein weiterer Kontakt";
    // Cancel leads back to the form, where saving unchanged asks the same question again.
    // Confirming it then adds K3 and leaves K2 with its phone.
    answer({fill_in({{"number", "K3"}, {"phone", "55"}}), reads(QUESTION, "message_cancel"), fill_in({}),
        reads(QUESTION)});
    open("K2");
    EXPECT_EQ(numbers(), "K244 K355") << "the next one of that name";
    // Answering no means that it is the same contact: K3 becomes K4 and takes the new phone.
    answer({fill_in({{"number", "K4"}, {"phone", "66"}}), reads("ein weiterer Kontakt", "message_no")});
    open("K3");
    EXPECT_EQ(numbers(), "K244 K466") << "the same with other data";
    // No question is expected here, as the phone stays and an empty field is filled.
    answer({fill_in({{"number", "K5"}, {"contact_name", "Eva Adler"}})});
    open("K4");
    EXPECT_EQ(numbers(), "K244 K566") << "who was only renumbered and completed";
    EXPECT_EQ(customers.list_customers().size(), 3u);
}

TEST_F(Contacts, TheViewIsDeletedThatWasNamed)
{
    auto views = ContactsSavedViews::read(&store());
    views.change(&store(), [](auto& changed) {
        changed.put("Meine", {});
        changed.put("Andere", {});
    });
    auto& rebound = dynamic_cast<RuntimeRepoConsumer&>(tab_);
    // Makes the tab read the two views just stored.
    rebound.on_runtime_repo_rebind();
    emit child<QComboBox>(tab_, "views")->textActivated("Meine");
    // The box was last used for Meine, while the navigation names Andere; the deletion must go by
    // the latter.
    dynamic_cast<NavigationTarget&>(tab_).apply_navigation_payload({{"view_name", "Andere"}});
    answer({[&](QWidget& question) {
        // Reloads the views while the question is open, which must not change the view that gets
        // deleted.
        rebound.on_runtime_repo_rebind(); // the share answers again
        reads("Andere")(question);
    }});
    child<QPushButton>(tab_, "delete_view")->click();
    const auto left = ContactsSavedViews::read(&store());
    EXPECT_TRUE(left.find("Meine"));
    EXPECT_FALSE(left.find("Andere"));
}

TEST_F(Contacts, AnUnknownCountryIsNotStored)
{
    ASSERT_TRUE(list().select_where([](const Json& row) { return row["number"] == "K1"; }));
    const auto type_countries = [](QWidget& dialog) {
        auto* country = child<QComboBox>(dialog, "country_code")->lineEdit();
        // The first name is known and sets AT; the second is not and must leave AT in place.
        for (const auto* typed : {"Österreich", "Atlantis"}) {
            country->setText(typed);
            emit country->editingFinished();
        }
        // The first click finds another one typed: the dialog stays, and says so.
        EXPECT_TRUE(QTest::qWaitFor([&] {
            // Focus only moves within an active window, and the click on save has to take it from
            // the country field to end the editing there.
            dialog.activateWindow();
            return dialog.isActiveWindow();
        }));
        country->setFocus();
        country->setText("Atlantis");
        auto* save = child<QPushButton>(dialog, "save");
        QTest::mouseClick(save, Qt::LeftButton);
        EXPECT_TRUE(dialog.isVisible());
        // One that was refused before is told of, once.
        country->setText("Atlantis");
        emit country->editingFinished();
        QTest::mouseClick(save, Qt::LeftButton);
        EXPECT_TRUE(dialog.isVisible());
        // The second click goes through, as the refusal has been reported by now.
        QTest::mouseClick(save, Qt::LeftButton);
    };
    answer({type_countries, reads("„Atlantis“ steht nicht in der Liste. Es bleibt bei „AT“.")});
    list().on_double_click({});
    EXPECT_EQ(parties::Customers(store()).find_customer("K1")->country, "AT");
}

TEST_F(Contacts, ACustomerOfAnOlderVersionStaysAbroad)
{
    // The two columns contradict each other; saving only a phone has to settle on the country and
    // bring the code into line.
    store().conn().exec(
        "UPDATE customers SET country = 'AT', country_code = 'DE' WHERE customer_number = 'K1'");
    ASSERT_TRUE(list().select_where([](const Json& row) { return row["number"] == "K1"; }));
    answer({fill_in({{"phone", "0731 55"}})});
    list().on_double_click({});
    const auto saved = parties::Customers(store()).find_customer("K1").value();
    EXPECT_EQ(saved.phone + saved.country + saved.country_code, "0731 55ATAT");
}

TEST_F(Contacts, ShowsTheContactThatIsAskedForWhateverTheFilter)
{
    // Hides the contacts asked for below, so showing them requires the filter to give way.
    QTest::keyClicks(child<QLineEdit>(tab_, "search"), "adler");
    ASSERT_TRUE(shows(1));
    contacts_.show_contact(parties::ContactType::vendor, "L1");
    EXPECT_TRUE(selects("L1"));

    parties::Customers(store()).archive_customer("K1");
    contacts_.show_contact(parties::ContactType::customer, "K1");
    EXPECT_TRUE(selects("K1"));

    choose("filter_status", "Aktiv");
    // K1 has been archived above, so one row is left.
    EXPECT_TRUE(shows(1));
}

TEST_F(Contacts, KeepsTheChosenOneOfTwoNamesakesWithoutNumber)
{
    for (const char* city : {"Aalen", "Bonn"})
        parties::Customers(store()).upsert_customer({.name = "Stadtwerke", .city = city});
    const auto reload = [&](int count) {
        child<QPushButton>(tab_, "reload")->click();
        // Each call expects a new count, so the wait cannot be satisfied by the rows from before
        // the reload.
        ASSERT_TRUE(shows(count));
    };
    const auto shows_bonn = [&] {
        const auto rows = list().get_selected();
        return rows.size() == 1 && text_at(rows.front(), "city") == "Bonn";
    };
    reload(4);
    // The two have the same name and no number, so neither can serve to find the selection again.
    ASSERT_TRUE(list().select_where([](const Json& row) { return text_at(row, "city") == "Bonn"; }));
    parties::Customers(store()).upsert_customer({.customer_number = "K3", .name = "Zander"});
    reload(5);
    EXPECT_TRUE(shows_bonn());

    child<QPushButton>(tab_, "open_items")->click();
    // Moves the selection away, so that only going back can restore Bonn.
    list().select_by_index(0);
    EXPECT_TRUE(window_.navigation().go_back());
    EXPECT_TRUE(QTest::qWaitFor(shows_bonn)) << "back from his open items";
}

TEST_F(Contacts, EntersANewVendorInItsReceivedDocument)
{
    einvoice::IncomingDocuments documents(store());
    documents.upsert_incoming_document(
        {{"id", "d1"}, {"source_type", "PDF"}, {"vendor_name_raw", "Stahl AG"}});
    answer({fill_in({{"number", "L2"}})});
    // The document gets the number typed in the dialog, while the raw name read from it stays as
    // it was, and the assignment is logged once.
    contacts_.create_vendor({.name = "Stahl"}, "d1");
    const auto document = documents.get_incoming_document("d1").value();
    EXPECT_EQ(text_at(document, "vendor_number"), "L2");
    EXPECT_EQ(text_at(document, "vendor_name_raw"), "Stahl AG");
    EXPECT_EQ(documents.list_incoming_document_events("d1", {"assigned_vendor"}).size(), 1u);
    EXPECT_TRUE(selects("L2"));
}

TEST_F(Contacts, FindsTheWayBackToTheListAsItWas)
{
    QTest::keyClicks(child<QLineEdit>(tab_, "search"), "ulm");
    ASSERT_TRUE(shows(1));
    list().select_by_index(0);
    // Lets the tab take note of the selection before the button is pressed.
    QApplication::processEvents();
    answer({reads("Workflow-Tab ist nicht verfügbar.")});
    child<QPushButton>(tab_, "documents")->click();
    // The jump failed, so it must not leave a step to go back to.
    EXPECT_FALSE(window_.navigation().can_go_back());

    auto& target = dynamic_cast<NavigationTarget&>(tab_);
    // The view in the payload has no search text and must also clear the one typed above;
    // otherwise the vendor would stay hidden.
    target.apply_navigation_payload(
        {{"view", {{"type", "Alle"}}}, {"contact_type", "vendor"}, {"contact_number", "L1"}});
    EXPECT_TRUE(shows(3));
    EXPECT_TRUE(selects("L1"));
}
