/*
 * Drives the master data tab as a user would: fields are filled by their object names, buttons are
 * clicked, and the dialogs that open are answered from a prepared queue. What comes of it is read
 * back from the tab's party forms, from the customer and company tables of a database in a scratch
 * folder, from the preset files and from counters in a fake document editor. Answers have to be
 * queued before the click, because a modal dialog holds the click until it is closed. Calling
 * open() again stands for a restart, since the new tab meets the same database, files and
 * settings.
 */
#include "ui/shell/fake_app.h"
#include "ui/shell/idle_editor.h"
#include "ui/widgets/application.h"

#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "ui/masterdata/master_data_tab.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;
using testing::ElementsAre;

namespace {

// Stands in for the document editor and counts what the tab reports to it. is_open answers both
// questions about a document, so an open one also counts as unsaved.
class FakeEditor final : public ui::test::IdleEditor, public PartyConsumer {
public:
    bool has_active_document() const override { return is_open; }
    bool has_unsaved_changes() const override { return is_open; }
    // Adds one for a change by the user and zero for others, so a test can prove that filling the
    // form from code is not taken for typing.
    void on_parties_changed(ChangedBy by) override { user_changes += by == ChangedBy::user; }
    void on_company_chosen(const sales::PartyForms&) override { ++companies; }
    void on_party_lists_changed() override { ++lists; }
    // Without a buyer the document gives way to any customer. With one it accepts just the
    // customer of exactly that name; the number is not looked at.
    bool may_replace_buyer(const parties::PartyKey& customer) const override
    {
        return buyer.empty() || buyer == customer.name;
    }

    bool is_open = false;
    int user_changes = 0;
    int companies = 0;
    int lists = 0;
    std::string buyer;
};

// Holds the tab together with its surroundings and offers the steps of a user as short calls. The
// constructor enters the editor before it opens the tab, so the tab can already find it while it
// is being built.
class MasterData : public ui::test::WidgetTest {
protected:
    MasterData()
    {
        app_.tabs["Dokumenteditor"] = &editor_;
        open();
    }

    // Replaces the tab by a fresh one over the same store and files. The raw pointer leaves the
    // app's list first, then the old tab is destroyed, and the new one is built after that, so no
    // two tabs exist side by side and the list never points to a dead one.
    void open()
    {
        app_.tabs.erase("Stammdaten");
        tab_.reset();
        tab_ = std::make_unique<MasterDataTab>(app_);
        app_.tabs["Stammdaten"] = tab_.get();
    }
    const sales::PartyForms& forms() const { return tab_->party_forms(); }
    // Reads a combo box or a line edit by object name. A combo box gives its whole visible text,
    // such as "EM - E-Mail-Adresse", not the bare code.
    QString text(const char* field) const
    {
        if (auto* box = tab_->findChild<QComboBox*>(field))
            return box->currentText();
        return child<QLineEdit>(*tab_, field)->text();
    }
    // Enters a value without the keyboard. Setting the text of a combo box does not finish the
    // edit, so editingFinished is sent by hand. A line edit gets just its text, and a test that
    // needs the end of the edit has to send that signal itself.
    void type(const char* field, const char* value)
    {
        if (auto* box = tab_->findChild<QComboBox*>(field)) {
            box->setEditText(value);
            emit box->lineEdit()->editingFinished();
        } else
            child<QLineEdit>(*tab_, field)->setText(value);
    }
    // Picks an entry as a user does. setCurrentIndex does not emit activated, which Qt keeps for
    // choices by the user, so it is sent by hand. An entry that is not in the list gives index -1
    // and leaves nothing selected.
    void choose(const char* list, const char* entry)
    {
        auto* box = child<QComboBox>(*tab_, list);
        box->setCurrentIndex(box->findText(entry));
        emit box->activated(box->currentIndex());
    }
    QStringList entries(const char* list) const
    {
        QStringList entries;
        const auto* box = child<QComboBox>(*tab_, list);
        for (int i = 0; i < box->count(); ++i)
            entries << box->itemText(i);
        return entries;
    }

    // Presses the button and answers one dialog after the other.
    struct Answer {
        // Object name of the button to click. A file dialog ignores it and is accepted with the
        // name as its path.
        const char* button;
        const char* name = nullptr; // typed into the field for a new name
    };
    // Clicks a button and works through the expected dialogs in order. One dialog too many fails
    // in answer(), one too few fails here because an answer is left over. An empty list therefore
    // claims that no dialog appears.
    void press(const char* button, std::vector<Answer> answers)
    {
        // was_told() then sees the texts of this press and not those of an earlier one.
        messages_.clear();
        answers_ = std::move(answers);
        // Context of the timers. When it goes out of scope at the end, a timer still waiting is
        // dropped and cannot answer a dialog of a later step.
        QObject pressing;
        wait_for_dialog(&pressing);
        child<QAbstractButton>(*tab_, button)->click();
        EXPECT_TRUE(answers_.empty()) << button;
    }
    // Looks for a modal dialog about every millisecond for as long as the context object lives. It
    // has to be started before the step that opens the dialog, because that step returns only
    // after the dialog is closed; the timer fires inside the dialog's own event loop.
    void wait_for_dialog(QObject* pressing)
    {
        QTimer::singleShot(1, pressing, [this, pressing] {
            // The next look is arranged before answering. The click in answer() may open a second
            // dialog and not return until that one is answered as well.
            wait_for_dialog(pressing); // an answer may open the next one
            if (auto* dialog = QApplication::activeModalWidget())
                answer(*dialog);
        });
    }
    // Notes the texts of the dialog, takes the first answer from the queue and carries it out.
    void answer(QWidget& dialog)
    {
        for (const auto* label : dialog.findChildren<QLabel*>())
            messages_ << label->text();
        // An unexpected dialog is reported with its texts and closed, otherwise the test would
        // hang in it.
        if (answers_.empty()) {
            ADD_FAILURE() << messages_.join(" | ").toStdString();
            dialog.close();
            return;
        }
        // The answer is copied and taken from the queue before the click, since a dialog opened by
        // that click already needs the next one.
        const auto [button, name] = answers_.front();
        answers_.erase(answers_.begin());
        if (auto* files = qobject_cast<QFileDialog*>(&dialog)) {
            child<QLineEdit>(dialog, "fileNameEdit")->setText(name);
            // accept() is protected in QFileDialog, so it is called by name through Qt's
            // meta-object system.
            QMetaObject::invokeMethod(files, "accept");
            return;
        }
        if (name)
            child<QLineEdit>(dialog, "new_name")->setText(name);
        child<QPushButton>(dialog, button)->click();
    }
    // Leaves the tab with the queue of answers expected to be empty. A question would then be
    // recorded as a failure by answer() and closed, so a true result without a failure means that
    // nobody was asked.
    bool leaves_unasked()
    {
        QObject leaving;
        wait_for_dialog(&leaving);
        return tab_->confirm_leaving("Orvedo beenden");
    }
    // Searches the texts gathered since the last press(). Dialogs answered through
    // wait_for_dialog() alone are added to them without clearing.
    bool was_told(const char* text) const { return messages_.join("\n").contains(text); }

    // The order of these members matters: they are destroyed from the last to the first, so the
    // tab goes before the editor and the app it refers to.
    ui::test::FakeApp app_{data_.scratch() / "orvedo.db"};
    FakeEditor editor_;
    std::unique_ptr<MasterDataTab> tab_;
    std::vector<Answer> answers_;
    QStringList messages_;
};

std::vector<std::string> labels(const std::vector<parties::PartyEntry>& entries)
{
    std::vector<std::string> labels;
    for (const auto& entry : entries)
        labels.push_back(entry.label);
    return labels;
}

// Builds a company preset. The profile name and the name of the company are separate, and the
// tests use different values to tell which of them was matched.
Json company(const char* profile, const char* name)
{
    return {{"profile_name", profile}, {"name", name}, {"country_code", "DE"}};
}

}

TEST_F(MasterData, ExportsAnEmptyFormForAFreshUser)
{
    const auto data = sales::export_masterdata(forms());
    EXPECT_EQ(text_at(data, "seller.name"), "");
    // The seller's country is exported as "country" and the buyer's as "country_code". Both start
    // with DE, and this default does not count as a change by the user.
    EXPECT_EQ(text_at(data, "seller.country"), "DE");
    EXPECT_EQ(text_at(data, "buyer.country_code"), "DE");
    EXPECT_EQ(editor_.user_changes, 0);
}

TEST_F(MasterData, TakesInWhatIsTypedAndTellsTheOpenDocument)
{
    type("buyer_name", "Bäckerei Lüttmoor");
    EXPECT_EQ(forms().buyer.name, "Bäckerei Lüttmoor");
    EXPECT_EQ(editor_.user_changes, 1);

    auto parties = forms();
    parties.buyer.endpoint_scheme = "0088"; // not among the usual ones
    parties.company.small_business = true;
    // Forms set from code may hold a code missing from the list and must come back unchanged. The
    // counter stays at 1, as this is not typing.
    tab_->set_party_forms(parties);
    EXPECT_EQ(text("buyer_endpoint_scheme"), "0088 - GLN (Global Location Number)");
    EXPECT_TRUE(child<QCheckBox>(*tab_, "f_small_business")->isChecked());
    EXPECT_EQ(forms(), parties);
    EXPECT_EQ(editor_.user_changes, 1);
}

// Nine digits get the prefix DE when the country is DE. The same digits with AT stay as they are,
// "de12" keeps its small letters, and an empty field does not turn into a bare "DE".
TEST_F(MasterData, CompletesGermanVatIdsOnly)
{
    const struct {
        const char* country;
        const char* typed;
        const char* kept;
    } cases[] = {{"DE", "123456789", "DE123456789"}, {"AT", "123456789", "123456789"}, {"DE", "de12", "de12"},
        {"DE", "", ""}};
    for (const auto& [country, typed, kept] : cases) {
        type("f_country_code", country);
        type("f_vat", typed);
        // The number is completed when the edit ends, and setText() alone does not signal that.
        emit child<QLineEdit>(*tab_, "f_vat")->editingFinished();
        EXPECT_EQ(forms().company.vat_id, kept) << country << " " << typed;
    }
}

TEST_F(MasterData, KeepsACustomerThroughSaveDeleteAndRestore)
{
    type("buyer_name", "Müller & Söhne");
    type("buyer_country", "AT");
    type("buyer_global_id_scheme", "0204");
    type("buyer_endpoint_scheme", "EM");
    // The first answer confirms the question before saving, the second closes the notice that it
    // was done.
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_TRUE(was_told("Kunde 'Müller & Söhne' in Datenbank gespeichert."));
    EXPECT_EQ(editor_.lists, 1);
    const auto saved = forms().buyer;

    // What has just been saved can be cleared without a question. The saved customer stays
    // selected in the list, so loading brings back exactly the same data.
    press("clear_customer", {});
    EXPECT_EQ(forms().buyer, parties::Customer());
    press("load_customer", {});
    EXPECT_EQ(forms().buyer, saved);
    EXPECT_EQ(text("buyer_endpoint_scheme"), "EM - E-Mail-Adresse");

    press("delete_customer", {{"message_ok"}, {"message_ok"}});
    EXPECT_THAT(entries("customer_db"), ElementsAre(""));
    press("restore_customer", {{"ok"}, {"message_ok"}});
    EXPECT_EQ(text("customer_db"), "Müller & Söhne");

    // Saving the restored customer again must update his row and not add a second one.
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_EQ(parties::Customers(*app_.store).list_customers().size(), 1u);
}

TEST_F(MasterData, TakesACustomerByKeyboardAlone)
{
    tab_->show();
    tab_->activateWindow();
    // Focus and shortcuts work only in an active window, so the test stops here if the window does
    // not become active.
    ASSERT_TRUE(QTest::qWaitForWindowActive(tab_.get()));
    auto* heading = child<QPushButton>(*tab_, "arrow"); // the customer's comes first
    heading->setFocus();
    // Space on the heading opens the section and puts the cursor into its first field, from where
    // typing goes on.
    QTest::keyClick(heading, Qt::Key_Space);
    auto* first = child<QLineEdit>(*tab_, "customer_number");
    EXPECT_EQ(QApplication::focusWidget(), first);
    QTest::keyClicks(first, "K-7");
    // The customer has no name yet, so the question before saving also takes one. The shortcut
    // does not go through press(), which is why the answers and the waiting are set up by hand.
    answers_ = {{"save", "Holtmoor"}, {"message_ok"}};
    QObject waiting;
    wait_for_dialog(&waiting);
    QTest::keyClick(first, Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(parties::Customers(*app_.store).find_customer("K-7")->name, "Holtmoor");

    tab_->activateWindow(); // again, after a question
    ASSERT_TRUE(QTest::qWaitForWindowActive(tab_.get()));
    auto* city = child<QLineEdit>(*tab_, "buyer_city");
    city->setFocus();
    QTest::keyClicks(city, "Kiel");
    // The two Returns go to the field while the save is under way and must still confirm it. No
    // answers are queued any more and the earlier wait is still running, so a dialog left open
    // would be reported as a failure.
    QTimer::singleShot(0, city, [city] { // he knows the question, and the notice behind it
        QTest::keyClick(city, Qt::Key_Return);
        QTest::keyClick(city, Qt::Key_Return);
    });
    QTest::keyClick(city, Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(parties::Customers(*app_.store).find_customer("K-7")->city, "Kiel");
}

TEST_F(MasterData, GoesOnWhereTheCursorWasAfterAnotherWindowAndASave)
{
    // Brings a window to the front and waits until it is active. The assertion needs a function
    // without a result, and when it fails it leaves just this lambda.
    const auto look_at = [](QWidget& window) {
        window.show();
        window.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    };
    type("f_name", "Nordhell");
    look_at(*tab_);
    tab_->show_company_form();
    for (const auto* name : {"f_phone", "f_vat"}) {
        auto* field = child<QLineEdit>(*tab_, name);
        field->setFocus();
        QTest::keyClicks(field, "03511");
        // The cursor now stands before the last digit, as in 0351|1. After the other window "47"
        // gives 035147|1, and after the save "1" gives 0351471|1, which is the expected 03514711.
        // A field that selected its text on return would lose the first digits.
        field->cursorBackward(false);
        QWidget letter;
        look_at(letter);
        look_at(*tab_);
        QTest::keyClicks(field, "47");
        answers_ = {{"message_ok"}};
        QObject waiting;
        wait_for_dialog(&waiting);
        QTest::keyClick(field, Qt::Key_S, Qt::ControlModifier);
        QTest::keyClicks(field, "1");
        EXPECT_EQ(field->text(), "03514711") << name;
    }
}

// After the first key the number is just "K", and it changes with each further one. None of these
// steps may be taken for a switch to another customer, as the open document has no buyer yet and
// is to receive this one.
TEST_F(MasterData, TheNewCustomerOfAnOpenDocumentIsTypedLetterByLetter)
{
    editor_.is_open = true;
    QTest::keyClicks(child<QLineEdit>(*tab_, "customer_number"), "K-12");
    type("buyer_name", "Holtmoor");
    EXPECT_EQ(forms().buyer.customer_number, "K-12");
    EXPECT_EQ(forms().buyer.name, "Holtmoor");
}

TEST_F(MasterData, LosesNothingTypedWithoutAQuestion)
{
    // Nothing has been typed, so no question is expected and no wait is set up for one.
    EXPECT_TRUE(tab_->confirm_leaving("Orvedo beenden"));
    type("f_name", "Nordhell");
    // The same question comes twice: cancelling it keeps the tab, agreeing lets the user leave.
    answers_ = {{"message_cancel"}, {"message_ok"}};
    QObject waiting;
    wait_for_dialog(&waiting);
    EXPECT_FALSE(tab_->confirm_leaving("Orvedo beenden"));
    EXPECT_TRUE(tab_->confirm_leaving("Orvedo beenden"));
}

TEST_F(MasterData, SavesTheCodeThatIsStillBeingTyped)
{
    type("f_name", "Nordhell");
    tab_->show();
    tab_->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(tab_.get()));
    tab_->show_company_form();
    auto* country = child<QComboBox>(*tab_, "f_country_code");
    country->setFocus();
    // The text is set in the line edit and the edit is not finished, so the shortcut has to take
    // in the pending entry before it saves. The name of the country is stored as its code, AT.
    country->lineEdit()->setText("Österreich");
    answers_ = {{"message_ok"}};
    QObject waiting;
    wait_for_dialog(&waiting);
    QTest::keyClick(country, Qt::Key_S, Qt::ControlModifier);
    const auto saved = parties::Companies(*app_.store).find_company({.name = "Nordhell"});
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->country_code, "AT");
}

// A code outside the list falls back to the former one, and the user must learn this before
// anything is stored. The first save therefore ends with the notice, and the second one goes
// through.
TEST_F(MasterData, TellsARefusedCodeBeforeItSavesTheFormerOne)
{
    const parties::Customers customers(*app_.store);
    type("buyer_name", "Lüttmoor");
    type("buyer_country", "UK");
    press("save_customer", {{"message_ok"}});
    EXPECT_TRUE(was_told("„UK“ steht nicht in der Liste. Es bleibt bei „DE“."));
    EXPECT_TRUE(customers.list_customers().empty());
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_EQ(customers.list_customers().size(), 1u) << "he has been told";

    type("buyer_country", "UK");
    // Clearing the form also drops the refused code, so the next customer is saved without a
    // notice about it.
    press("clear_customer", {});
    type("buyer_name", "Nordhell");
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_EQ(customers.list_customers().size(), 2u) << "it was typed for another one";
}

// The tab has loaded phone 1 when the row changes to phone 2. Saving writes what was changed in
// the form, the city, into the row as it is now, so the colleague's phone survives.
TEST_F(MasterData, KeepsWhatAColleagueHasChangedMeanwhile)
{
    parties::Customers customers(*app_.store);
    parties::Customer customer{.customer_number = "K-7", .name = "Müller", .city = "Ulm", .phone = "1"};
    customers.upsert_customer(customer);
    tab_->select_customer({.name = "Müller"});
    customer.phone = "2";
    customers.upsert_customer(customer);

    type("buyer_city", "Bonn");
    press("save_customer", {{"save"}, {"message_ok"}});
    const auto saved = customers.find_customer("K-7");
    EXPECT_EQ(saved->city, "Bonn");
    EXPECT_EQ(saved->phone, "2");
}

// Two customers share a name and differ in their city, first without numbers and then with KKiel
// and KUlm. Each way of choosing one must reach that one, in the database as well as in the
// presets.
TEST_F(MasterData, TakesTheChosenOneOfTwoCustomersWithOneName)
{
    parties::Customers customers(*app_.store);
    for (const char* number : {"", "K"}) { // with numbers and without
        const auto number_in = [&](const char* city) {
            return std::string(number).empty() ? std::string() : std::string(number) + city;
        };
        std::vector<Json> presets;
        for (const char* city : {"Kiel", "Ulm"}) {
            customers.upsert_customer(
                {.customer_number = number_in(city), .name = "Müller GmbH", .city = city});
            // Phone "p" exists in the presets alone and shows later which source a customer came
            // from.
            presets.push_back({{"customer_number", number_in(city)}, {"name", "Müller GmbH"}, {"city", city},
                {"phone", "p"}});
        }
        write_customers(presets);
        open();
        // A name that occurs twice is labelled with the city. The blank first entry stands for no
        // choice.
        const QStringList both = {"", "Müller GmbH · Kiel", "Müller GmbH · Ulm"};
        EXPECT_EQ(entries("customer_db"), both);
        EXPECT_EQ(entries("customer_preset"), both);
        // Each customer is both in the database and in the presets, yet the joined list has two
        // entries and not four.
        EXPECT_EQ(labels(tab_->customers()).size(), 2u);

        for (const auto& entry : tab_->customers()) {
            tab_->select_customer(entry.key);
            EXPECT_EQ("Müller GmbH · " + forms().buyer.city, entry.label);
            tab_->select_customer({});
            tab_->on_customers_stored(entry.key); // from another tab
            EXPECT_EQ("Müller GmbH · " + forms().buyer.city, entry.label);
        }
        choose("customer_preset", "Müller GmbH · Ulm");
        EXPECT_EQ(forms().buyer.city, "Ulm");
        EXPECT_EQ(forms().buyer.phone, "p");

        choose("customer_db", "Müller GmbH · Ulm");
        press("load_customer", {});
        type("buyer_phone", "0731");
        press("save_customer", {{"save"}, {"message_ok"}});
        EXPECT_EQ(customers.list_customers().size(), 2u);

        press("delete_customer_preset", {{"message_ok"}, {"message_ok"}});
        // With one preset left the name is unique again, so the label loses its city.
        EXPECT_THAT(entries("customer_preset"), ElementsAre("", "Müller GmbH"));
        EXPECT_EQ(text_at(read_customers().at(0), "city"), "Kiel");
        press("delete_customer", {{"message_ok"}, {"message_ok"}});
        const auto kiel = customers.list_customers();
        ASSERT_EQ(kiel.size(), 1u);
        // City and phone joined give "Kiel" only if the remaining row has no phone, so the 0731
        // typed for Ulm did not reach it.
        EXPECT_EQ(kiel[0].city + kiel[0].phone, "Kiel");
        EXPECT_EQ(customers.list_deleted_customers()[0].phone, "0731");
        press("restore_customer", {{"ok"}, {"message_ok"}});
        EXPECT_EQ(text("customer_db"), "Müller GmbH · Ulm");

        // The second round starts with an empty table, otherwise the rows of the first would spoil
        // its counts.
        app_.store->conn().exec("DELETE FROM customers");
    }
}

// A customer typed without a number may be one already listed. What else is in the form decides
// whether his row is updated, a new one is added, or the user has to say.
TEST_F(MasterData, AsksWhetherANamesakeIsTheSameCustomer)
{
    parties::Customers customers(*app_.store);
    customers.upsert_customer(
        {.customer_number = "K1", .name = "Müller GmbH", .street = "Ring", .house_no = "1", .city = "Kiel"});
    type("buyer_name", "Müller GmbH");
    type("buyer_street", "Am Wall 5");
    press("save_customer", {{"save"}, {"message_ok"}}); // the listed one
    ASSERT_EQ(customers.list_customers().size(), 1u);
    // The typed street contains its number, so the former house number 1 must not remain behind
    // it: the result is "Am Wall 5" and not "Am Wall 51". The city was left blank and is filled in
    // from the row.
    EXPECT_EQ(customers.find_customer("K1")->street + customers.find_customer("K1")->house_no, "Am Wall 5");
    EXPECT_EQ(forms().buyer.city, "Kiel");

    press("clear_customer", {});
    type("buyer_name", "Müller GmbH");
    type("buyer_street", "Hafen 7");
    type("buyer_city", "Kiel");
    press("save_customer", {{"save"}, {"message_ok"}}); // who lives elsewhere is a new one
    ASSERT_EQ(customers.list_customers().size(), 2u);
    EXPECT_EQ(customers.find_customer("K1")->street, "Am Wall 5");

    // The row saved just before has no number, so K2 is added to it instead of making a third row.
    type("customer_number", "K2"); // he receives his first number
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_EQ(customers.list_customers().size(), 2u);
    EXPECT_EQ(customers.find_customer("K2")->street, "Hafen 7");

    press("clear_customer", {});
    type("buyer_name", "Müller GmbH"); // one of two
    // The name fits two rows and there is no address to choose by, so one more question comes.
    // Accepted as it stands, it leads to a third customer.
    press("save_customer", {{"save"}, {"ok"}, {"message_ok"}});
    EXPECT_TRUE(was_told("ein Kunde, der schon gespeichert ist?"));
    EXPECT_EQ(customers.list_customers().size(), 3u);
}

// Two offices share the name of their city. Changing number and mail address together makes a new
// customer, while a new number with just a phone filled in beside it renumbers the one shown.
TEST_F(MasterData, TheNextOfficeOfACityTakesNobodysPlace)
{
    parties::Customers customers(*app_.store);
    customers.upsert_customer({.customer_number = "K1", .name = "Stadt Köln", .email = "schulamt@köln"});
    tab_->select_customer({.number = "K1"});
    type("customer_number", "K2");
    type("buyer_email", "bauamt@köln");
    press("save_customer", {{"save"}, {"message_ok"}});
    // value_or lets the comparison fail normally if K1 had been overwritten, instead of reading an
    // empty result.
    EXPECT_EQ(customers.find_customer("K1").value_or(parties::Customer()).email, "schulamt@köln");
    EXPECT_EQ(customers.find_customer("K2")->email, "bauamt@köln");

    type("customer_number", "K3"); // it is his new one
    type("buyer_phone", "0221 1");
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_EQ(customers.find_customer("K3")->email, "bauamt@köln");
    EXPECT_EQ(customers.list_customers().size(), 2u);
}

// Here the save would replace a namesake who was never loaded, so a Return pressed too early must
// not count as consent. The question has to stay open until the queued answer cancels it, and K1
// keeps phone 1.
TEST_F(MasterData, EnterBeforeTheQuestionReplacesNoNamesake)
{
    parties::Customers customers(*app_.store);
    customers.upsert_customer({.customer_number = "K1", .name = "Müller", .phone = "1"});
    tab_->show();
    tab_->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(tab_.get()));
    tab_->show_customer_form();
    type("buyer_name", "Müller");
    auto* phone = child<QLineEdit>(*tab_, "buyer_phone");
    phone->setFocus();
    QTest::keyClicks(phone, "2");
    answers_ = {{"cancel"}};
    QObject waiting;
    wait_for_dialog(&waiting);
    // A timer of zero fires as soon as the dialog's event loop runs, usually ahead of the wait of
    // one millisecond that brings the answer.
    QTimer::singleShot(0, phone, [phone] { QTest::keyClick(phone, Qt::Key_Return); });
    QTest::keyClick(phone, Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(customers.find_customer("K1")->phone, "1");
}

// Maier is loaded and overwritten with the name of Müller, so the save goes to the row of Müller.
// That row takes the whole address shown, Am Wall, 3 and Ulm, and keeps neither Ring nor Kiel.
// Maier's own row remains.
TEST_F(MasterData, StoresTheAddressOnTheScreenWhenItIsTypedOverAnotherCustomers)
{
    parties::Customers customers(*app_.store);
    customers.upsert_customer({.customer_number = "K1", .name = "Müller", .street = "Ring", .city = "Kiel"});
    customers.upsert_customer({.name = "Maier", .street = "Markt", .house_no = "3", .city = "Ulm"});
    tab_->select_customer({.name = "Maier"});
    type("buyer_name", "Müller");
    type("buyer_street", "Am Wall");
    press("save_customer", {{"save"}, {"message_ok"}});
    const auto moved = customers.find_customer("K1").value();
    EXPECT_EQ(moved.street + moved.house_no + moved.city, "Am Wall3Ulm");
    EXPECT_EQ(customers.list_customers().size(), 2u);
}

// A document holds older addresses and an older IBAN than the database. Saving from it may store
// the phones typed now but must not carry the old values back.
TEST_F(MasterData, AnOldDocumentBringsNoOldDataBack)
{
    parties::Customers(*app_.store)
        .upsert_customer({.customer_number = "K1", .name = "Müller", .street = "Neue Str. 1"});
    parties::Companies(*app_.store)
        .upsert_company({.name = "Nord GmbH", .street = "Neue Str. 2", .iban = "DE2"});
    write_suppliers(
        {{{"profile_name", "Standard"}, {"name", "Nord GmbH"}, {"street", "Neue Str. 2"}, {"iban", "DE2"}}});
    open();
    editor_.is_open = true;
    auto forms = this->forms();
    sales::load_from_snapshot(forms,
        {{"buyer", {{"customer_number", "K1"}, {"name", "Müller"}, {"street", "Alte Str. 1"}}},
            {"seller", {{"name", "Nord GmbH"}, {"street", "Alte Str. 2"}, {"iban", "DE1"}}}});
    tab_->set_party_forms(forms);
    type("buyer_phone", "1");
    type("f_phone", "2");
    press("save_customer", {{"save"}, {"message_ok"}});
    press("save_company", {{"message_ok"}});
    const auto customer = parties::Customers(*app_.store).find_customer("K1").value();
    // "Neue Str. 1" and phone 1 make "Neue Str. 11". Below, the street, IBAN DE2 and phone 2 of
    // the company join in the same way to "Neue Str. 2DE22".
    EXPECT_EQ(customer.street + customer.phone, "Neue Str. 11");
    const auto company = parties::Companies(*app_.store).get_company().value();
    EXPECT_EQ(company.street + company.iban + company.phone, "Neue Str. 2DE22");
    const auto preset = read_suppliers().at(0);
    EXPECT_EQ(
        text_at(preset, "street") + text_at(preset, "iban") + text_at(preset, "phone"), "Neue Str. 2DE22");
    EXPECT_EQ(this->forms().company.iban, "DE1") << "the document keeps what it says";

    editor_.is_open = false;
    // With the document closed the own company returns with the stored account, not with the one
    // from the document.
    tab_->show_own_forms();
    EXPECT_EQ(this->forms().company.iban, "DE2");
    type("f_iban", "DE3");
    press("save_company", {{"message_ok"}});
    tab_->select_company({.name = "Standard"});
    EXPECT_EQ(this->forms().company.iban, "DE3") << "the preset says the same after saving";
}

// The same rule as for customers: the city typed here and the phone and tax setting changed
// elsewhere all end up in the row. The form then takes over the merged result.
TEST_F(MasterData, KeepsWhatAColleagueHasChangedOfTheCompany)
{
    parties::Companies companies(*app_.store);
    parties::Company company{.name = "Nordhell", .city = "Ulm", .phone = "1", .contact_email = "a@b.de"};
    companies.upsert_company(company);
    tab_->select_company({.name = "Nordhell"});
    company.phone = "2";
    company.small_business = true;
    companies.upsert_company(company);

    type("f_city", "Bonn");
    press("save_company", {{"message_ok"}});
    const auto saved = companies.get_company_profile("Nordhell");
    EXPECT_EQ(saved->city, "Bonn");
    EXPECT_EQ(saved->phone, "2");
    EXPECT_EQ(saved->contact_email, "a@b.de");
    EXPECT_TRUE(saved->small_business);
    EXPECT_EQ(forms().company.phone, "2"); // the next invoice shows it too
}

TEST_F(MasterData, ReplacesAPresetOfTheSameName)
{
    write_customers({{{"name", "Maier"}, {"city", "Ulm"}}, {{"name", "Müller"}}});
    // The tab was built before the file was written, and this makes it read the presets again.
    tab_->on_runtime_repo_rebind();
    type("buyer_city", "Bonn");
    // "MAIER" matches the preset "Maier" in spite of the capitals. The first message asks about
    // replacing it, the second reports the update. The entry keeps its place and its spelling.
    press("save_customer_preset", {{"save", "MAIER"}, {"message_ok"}, {"message_ok"}});
    EXPECT_TRUE(was_told("aktualisiert"));
    const auto presets = read_customers();
    ASSERT_EQ(presets.size(), 2u);
    EXPECT_EQ(text_at(presets.front(), "city"), "Bonn");

    EXPECT_TRUE(leaves_unasked()) << "a preset keeps him as well";

    choose("customer_preset", "Müller");
    EXPECT_EQ(forms().buyer.name, "Müller");
    press("delete_customer_preset", {{"message_ok"}, {"message_ok"}});
    EXPECT_THAT(entries("customer_preset"), ElementsAre("", "Maier"));
    // Deleting the preset of the customer shown also empties the form.
    EXPECT_EQ(forms().buyer.name, "");
}

// The same number, but one is for the office and one for the building site.
TEST_F(MasterData, TellsTwoPresetsOfOneCustomerApart)
{
    write_customers({{{"customer_number", "K1"}, {"name", "Bau"}, {"city", "Kiel"}},
        {{"customer_number", "K1"}, {"name", "Bau Lager"}, {"city", "Ulm"}}});
    open();
    choose("customer_preset", "Bau Lager");
    EXPECT_EQ(text("buyer_city"), "Ulm");
    EXPECT_EQ(text("customer_preset"), "Bau Lager");
    // Both presets have number K1, so the number cannot decide which one goes. It must be the
    // chosen one.
    press("delete_customer_preset", {{"message_ok"}, {"message_ok"}});
    EXPECT_THAT(entries("customer_preset"), ElementsAre("", "Bau"));
}

// A preset file that cannot be parsed may still hold data worth saving by hand. Both kinds of
// presets must report the failure and leave the text as it was.
TEST_F(MasterData, NeverWritesOverADamagedFile)
{
    for (const auto& [path, button] : {std::pair(get_customers_path(), "save_customer_preset"),
             std::pair(get_suppliers_path(), "save_company_preset")}) {
        orvedo::test::write_text(path, "{ half");
        press(button, {{"save", "Neu"}, {"message_ok"}});
        EXPECT_TRUE(was_told("konnte nicht gespeichert werden"));
        EXPECT_EQ(orvedo::test::read_text(path), "{ half");
    }
}

TEST_F(MasterData, FindsACustomerInTheDatabaseBeforeThePresets)
{
    parties::Customers(*app_.store)
        .upsert_customer({.customer_number = "K1", .name = "Müller", .city = "Ulm"});
    write_customers({{{"name", "Müller"}, {"city", "Bonn"}}, {{"name", "Maier"}, {"city", "Köln"}}});
    // The file and the row were written behind the tab's back, with no restart in between, and the
    // list still has to show them. Müller is in both places and appears once.
    EXPECT_THAT(labels(tab_->customers()), ElementsAre("Maier", "Müller"));
    // Blanks around the name and capitals do not matter. The row with Ulm wins over the preset
    // with Bonn, and an empty key further down clears the form.
    tab_->select_customer({.name = " MÜLLER "});
    EXPECT_EQ(forms().buyer.city, "Ulm");
    tab_->select_customer({.name = "maier"});
    EXPECT_EQ(forms().buyer.city, "Köln");
    tab_->select_customer({});
    EXPECT_EQ(forms().buyer.city, "");
}

// Another part of the program has stored a customer. The list takes him in at once, but the form
// does so only if the editor allows its buyer to be replaced.
TEST_F(MasterData, LeavesTheBuyerOfAnOpenDocumentAlone)
{
    parties::Customers(*app_.store).upsert_customer({.customer_number = "K1", .name = "Müller"});
    editor_.buyer = "Maier";
    const parties::PartyKey stored{.number = "K1", .name = "Müller"};
    tab_->on_customers_stored(stored);
    EXPECT_EQ(forms().buyer.name, "");
    EXPECT_EQ(text("customer_db"), "Müller");
    editor_.buyer.clear();
    tab_->on_customers_stored(stored);
    EXPECT_EQ(forms().buyer.name, "Müller");
}

// While a document is open, the form may show somebody else. forms() then still gives the
// document's buyer, and a change of buyer needs the user's consent.
TEST_F(MasterData, AnOpenDocumentKeepsItsBuyerWhileAnotherIsEntered)
{
    parties::Customers(*app_.store).upsert_customer({.customer_number = "K1", .name = "Müller"});
    editor_.is_open = true;
    tab_->select_customer({.name = "Müller"});
    type("buyer_city", "Ulm");
    EXPECT_EQ(forms().buyer.city, "Ulm") << "it is the same customer";
    const auto buyer = forms().buyer;
    const int changes = editor_.user_changes;

    // "Ulm" is not in the database, yet no question is expected, since the document's buyer still
    // carries it.
    press("clear_customer", {});
    type("customer_number", "K2");
    type("buyer_name", "Maier");
    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_EQ(forms().buyer, buyer);
    EXPECT_EQ(editor_.user_changes, changes);
    EXPECT_EQ(parties::Customers(*app_.store).find_customer("K2")->name, "Maier");

    // Cancelling leaves Maier in the form and Müller in the document. Just the second answer makes
    // Maier its buyer and lets forms() follow.
    press("load_customer", {{"message_cancel"}}); // only looked up
    EXPECT_TRUE(was_told("Die geöffnete Rechnung geht an Müller. Soll sie an Maier gehen?"));
    EXPECT_EQ(text("buyer_name"), "Maier");
    EXPECT_EQ(forms().buyer, buyer);
    press("load_customer", {{"message_ok"}});
    EXPECT_EQ(forms().buyer.name, "Maier");
}

// The counterpart for the seller. Looking up, entering and even saving another company must leave
// the document's seller and the count of changes alone.
TEST_F(MasterData, AnOpenDocumentKeepsItsCompanyWhileAnotherIsLookedUpOrEntered)
{
    for (const char* name : {"Nord GmbH", "Süd GmbH"})
        parties::Companies(*app_.store).upsert_company({.name = name});
    write_suppliers({company("Nord", "Nord GmbH"), company("Süd", "Süd GmbH")});
    open();
    editor_.is_open = true;
    tab_->select_company({.name = "Nord GmbH"});
    const auto seller = forms().company;
    const int changes = editor_.user_changes;

    choose("company_db", "Süd GmbH");
    press("load_company", {{"message_cancel"}});
    EXPECT_TRUE(was_told("Die geöffnete Rechnung kommt von Nord GmbH. Soll sie von Süd GmbH kommen?"));
    EXPECT_EQ(text("f_name"), "Süd GmbH");
    press("new_company", {});
    type("f_name", "West GmbH");
    EXPECT_EQ(forms().company, seller);
    press("save_company", {{"message_ok"}});
    EXPECT_EQ(forms().company, seller);
    EXPECT_EQ(editor_.user_changes, changes);
    // Coming from the document, the form goes back to the company the document names and drops the
    // one entered meanwhile.
    tab_->show_company_form(); // from the document
    EXPECT_EQ(text("f_name"), "Nord GmbH");

    // The company just saved is the one selected in the list, so this loads West GmbH.
    press("load_company", {{"message_ok"}});
    EXPECT_EQ(forms().company.name, "West GmbH");
}

// Both halves of the tab follow one rule: unsaved input is replaced only after a question. The
// table names for each half a field, the buttons that replace its content and the preset list that
// does so too.
TEST_F(MasterData, AsksBeforeTypedDataMakeRoomForOthers)
{
    parties::Customers(*app_.store).upsert_customer({.name = "Müller"});
    parties::Companies(*app_.store).upsert_company({.name = "Nord GmbH"});
    write_customers({{{"name", "Maier"}}});
    write_suppliers({company("Nord", "Nord GmbH"), company("Süd", "Süd GmbH")});
    open();
    // Gives the load buttons an entry to load.
    choose("customer_db", "Müller");
    choose("company_db", "Nord GmbH");
    const struct {
        const char* field;
        std::vector<const char*> buttons;
        const char* list;
        const char* entry;
    } cases[] = {{"buyer_name", {"load_customer", "clear_customer"}, "customer_preset", "Maier"},
        {"f_name", {"load_company", "new_company"}, "company_preset", "Süd"}};
    for (const auto& [field, buttons, list, entry] : cases) {
        type(field, "Neu");
        for (const auto* button : buttons) {
            press(button, {{"message_cancel"}});
            EXPECT_TRUE(was_told("die nicht gespeichert sind"));
            EXPECT_EQ(text(field), "Neu") << button;
        }
        // The first choice is cancelled, the second is confirmed. After cancelling, the list must
        // not show the refused entry either, as it would then disagree with the form.
        answers_ = {{"message_cancel"}, {"message_ok"}};
        QObject choosing;
        wait_for_dialog(&choosing);
        choose(list, entry);
        EXPECT_EQ(text(field), "Neu");
        EXPECT_NE(text(list), entry);
        choose(list, entry);
        EXPECT_NE(text(field), "Neu");
    }
    EXPECT_TRUE(leaves_unasked()) << "they were given up";
}

// Covers which company a start loads. Without a setting, or with an unknown name, it is the
// profile "Standard". If that is missing as well, it is Eins, although Zwei comes first in the
// file.
TEST_F(MasterData, LoadsTheStartProfile)
{
    const auto set_stored = [](const Json& name) {
        SettingsStore(get_config_path()).set_setting("masterdata.firm.default_profile_name", name);
    };
    const std::vector<Json> both = {company("Zwei", "Z"), company("Standard", "S"), company("Eins", "E")};
    const std::vector<Json> others = {company("Zwei", "Z"), company("Eins", "E")};
    const struct {
        const std::vector<Json>& profiles;
        Json stored;
        const char* loaded;
    } cases[] = {
        {both, nullptr, "S"}, {both, "Zwei", "Z"}, {both, "Weg", "S"}, {others, "Weg", "E"}, {both, "", "S"}};
    for (const auto& [profiles, stored, loaded] : cases) {
        write_suppliers(profiles);
        set_stored(stored);
        open();
        EXPECT_EQ(forms().company.name, loaded) << to_compact_json(stored);
        // Without a setting "Standard" counts as the start profile and the box is ticked. An empty
        // name loads it too but leaves the box clear, so a missing setting and an empty one must
        // be kept apart.
        EXPECT_EQ(
            child<QCheckBox>(*tab_, "start_profile")->isChecked(), stored.is_null() || stored == "Zwei");
    }
    EXPECT_EQ(editor_.user_changes, 0);
}

// No preset exists, so the restarted tab has to fall back on the database, and it must find the
// same company together with its profile id.
TEST_F(MasterData, LoadsTheCompanyOfTheDatabaseWhenThereIsNoPreset)
{
    type("f_name", "Malerwerkstatt Nordhell");
    type("f_country_code", "AT");
    press("save_company", {{"message_ok"}});
    const auto saved = forms();
    EXPECT_EQ(parties::Companies(*app_.store).get_company()->country, "AT");
    open();
    EXPECT_EQ(forms().company, saved.company);
    EXPECT_EQ(forms().active_company_profile_id, saved.active_company_profile_id);
    EXPECT_EQ(text("company_db"), "Malerwerkstatt Nordhell");
    EXPECT_THAT(labels(tab_->companies()), ElementsAre("Malerwerkstatt Nordhell"));
}

TEST_F(MasterData, RemembersTheStartProfile)
{
    const auto stored = [] {
        return as_text(
            SettingsStore(get_config_path()).get_setting("masterdata.firm.default_profile_name"), "none");
    };
    auto* box = child<QCheckBox>(*tab_, "start_profile");
    // With no profile chosen there is nothing to remember. The click must give its tick back and
    // leave the setting unwritten.
    press("start_profile", {{"message_ok"}});
    EXPECT_TRUE(was_told("Bitte zuerst ein Firmenprofil auswählen."));
    EXPECT_FALSE(box->isChecked());
    EXPECT_EQ(stored(), "none");

    type("f_name", "Nur Datenbank");
    press("save_company", {{"message_ok"}});
    press("start_profile", {});
    // A company known to the database alone can be the start profile too, under its own name. It
    // is then preferred to one stored later.
    EXPECT_EQ(stored(), "Nur Datenbank");
    parties::Companies(*app_.store).upsert_company({.name = "Neuere"});
    open();
    EXPECT_EQ(forms().company.name, "Nur Datenbank");
    // open() has destroyed the former tab and its box, so the pointer is fetched anew. The rebind
    // further down keeps the tab, and the pointer stays valid.
    box = child<QCheckBox>(*tab_, "start_profile");
    EXPECT_TRUE(box->isChecked());

    write_suppliers({company("Eins", "E"), company("Zwei", "Z")});
    tab_->on_runtime_repo_rebind();
    choose("company_preset", "Zwei");
    press("start_profile", {});
    EXPECT_EQ(stored(), "Zwei");
    choose("company_preset", "Eins");
    EXPECT_FALSE(box->isChecked());
    choose("company_preset", "Zwei");
    press("start_profile", {});
    // Taking the tick away stores an empty name instead of removing the setting.
    EXPECT_EQ(stored(), "");
}

// The preset "Standard" receives the id of the database row with the same company name. Süd has no
// row, so its id is empty and only the label tells which profile it is.
TEST_F(MasterData, GivesDocumentsTheIdOfTheirCompany)
{
    parties::Companies(*app_.store).upsert_company({.name = "Nord GmbH"});
    const auto id = parties::Companies(*app_.store).get_company()->company_profile_id;
    write_suppliers({company("Standard", "Nord GmbH"), company("Süd", "Süd GmbH")});
    open();
    EXPECT_EQ(forms().active_company_profile_id, id);

    tab_->select_company({.name = "Süd"});
    EXPECT_EQ(forms().active_company_profile_id, "");
    EXPECT_EQ(forms().active_company_profile_label, "Süd");
    // Loading at the start is not reported as a choice of company, only select_company() is.
    EXPECT_EQ(editor_.companies, 1);
}

// A document covers the own company for a while. The phone typed before must be back afterwards,
// even if a preset was saved from the document in between.
TEST_F(MasterData, BringsTheOwnCompanyBackAfterADocument)
{
    write_suppliers({company("Standard", "Nord GmbH"), company("Süd", "Süd GmbH")});
    open();
    type("f_phone", "0731 1"); // not saved yet
    const auto own = forms();

    auto document = own;
    fill_company(document, {.name = "Nord GbR", .phone = "0731 0"});
    tab_->set_party_forms(document);
    EXPECT_EQ(text("f_phone"), "0731 0");
    press("save_company_preset", {{"save"}, {"message_ok"}, {"message_ok"}});
    tab_->show_own_forms();
    EXPECT_EQ(forms(), own) << "saving does not drop what was typed before";

    fill_company(document, {.name = "Süd GmbH"});
    // This document names another profile. Afterwards the own company is Süd GmbH from its preset,
    // without the phone typed for the former one.
    document.seller_profile = document.active_company_profile_label = "Süd";
    tab_->set_party_forms(document);
    tab_->show_own_forms();
    EXPECT_EQ(forms().company.name, "Süd GmbH");
    EXPECT_EQ(forms().company.phone, "");
}

// A customer typed before a document exists becomes the buyer of the next new one. Looking at
// another invoice in between must not lose him, and he is handed over just once.
TEST_F(MasterData, StartsADocumentForTheCustomerJustTyped)
{
    auto empty = forms();
    type("buyer_name", "Müller");
    // Plays the steps that start a document: empty forms, then the own ones, and the editor counts
    // as open only after that.
    const auto start_document = [&] {
        tab_->set_party_forms(empty);
        tab_->show_own_forms();
        editor_.is_open = true;
    };
    auto old = empty;
    fill_buyer(old, {.name = "Weber"});
    tab_->set_party_forms(old); // he looks at an invoice first
    EXPECT_EQ(forms().buyer.name, "Weber");
    start_document();
    EXPECT_EQ(forms().buyer.name, "Müller");
    // The new document is not empty.
    EXPECT_TRUE(QTest::qWaitFor([&] { return editor_.user_changes == 2; }));
    // Müller has gone to the first document, so the second starts without a buyer.
    start_document();
    EXPECT_EQ(forms().buyer.name, "") << "that one has him now";

    editor_.is_open = false;
    write_customers({{{"name", "Maier"}}});
    tab_->select_customer({.name = "Maier"}); // stored: nothing to lose
    start_document();
    EXPECT_EQ(forms().buyer.name, "");
}

// Deletion goes by the name in the form. Once "Weg" has been typed over it, no such company is
// stored, and the attempt has to report its failure although the list still knows Nord GmbH.
TEST_F(MasterData, DeletesTheCompanyInTheForm)
{
    parties::Companies(*app_.store).upsert_company({.name = "Nord GmbH"});
    open();
    press("delete_company", {{"message_ok"}, {"message_ok"}});
    EXPECT_FALSE(parties::Companies(*app_.store).get_company());
    press("restore_company", {{"ok"}, {"message_ok"}});
    EXPECT_EQ(text("company_db"), "Nord GmbH");
    type("f_name", "Weg");
    press("delete_company", {{"message_ok"}, {"message_ok"}});
    EXPECT_TRUE(was_told("Löschen fehlgeschlagen"));
}

// When the app refuses writing, each of these buttons must stop without a dialog of its own and
// without touching the tables.
TEST_F(MasterData, AsksBeforeEveryWriteToTheDatabase)
{
    app_.writable = false;
    type("f_name", "Nord GmbH");
    type("buyer_name", "Müller");
    for (const char* button : {"save_customer", "delete_customer", "restore_customer", "save_company",
             "delete_company", "restore_company"})
        press(button, {});
    EXPECT_TRUE(parties::Companies(*app_.store).list_companies().empty());
    EXPECT_TRUE(parties::Customers(*app_.store).list_customers().empty());
}

// The editor would allow the change here, as it has no buyer. Maier stays because he was typed and
// is not saved yet.
TEST_F(MasterData, AContactSavedElsewhereTakesNobodysPlace)
{
    parties::Customers(*app_.store).upsert_customer({.customer_number = "K1", .name = "Müller"});
    type("buyer_name", "Maier");
    tab_->on_customers_stored({.number = "K1", .name = "Müller"});
    EXPECT_EQ(forms().buyer.name, "Maier");
}

// A new name on a known number could mean a renamed customer or a mistaken number, so both names
// are put to the user. Cancelling leaves the row alone, and agreeing renames it.
TEST_F(MasterData, AsksBeforeACustomerGetsAnotherName)
{
    parties::Customers customers(*app_.store);
    customers.upsert_customer({.customer_number = "K1", .name = "Alt GmbH", .phone = "1"});
    tab_->select_customer({.number = "K1"});
    type("buyer_name", "Neu AG");
    press("save_customer", {{"save"}, {"message_cancel"}});
    EXPECT_TRUE(was_told("gehört zu „Alt GmbH“"));
    EXPECT_TRUE(was_told("die von „Neu AG“"));
    EXPECT_EQ(customers.find_customer("K1")->name, "Alt GmbH");
    press("save_customer", {{"save"}, {"message_ok"}, {"message_ok"}});
    EXPECT_EQ(customers.find_customer("K1")->name, "Neu AG");

    press("save_customer", {{"save"}, {"message_ok"}});
    EXPECT_TRUE(was_told("wurde hier nichts geändert"));
    press("clear_customer", {});
    // An empty name is refused with a message, then the question for the name comes back and is
    // cancelled.
    press("save_customer", {{"save"}, {"message_ok"}, {"cancel"}});
    EXPECT_TRUE(was_told("Bitte neuen Namen eingeben."));

    customers.upsert_customer({.customer_number = "K2", .name = "Weber"});
    // Deleting a customer does not free his number. Using K2 again asks first and names Weber as
    // its former owner.
    customers.delete_customer("K2");
    type("customer_number", "K2");
    type("buyer_name", "Lang");
    press("save_customer", {{"save"}, {"message_cancel"}});
    EXPECT_TRUE(was_told("gehört dem gelöschten Kunden „Weber“"));
}

// The preset is recognised by its number, so the new name replaces the old entry instead of adding
// a second one.
TEST_F(MasterData, ARenamedCustomerKeepsHisPreset)
{
    write_customers({{{"customer_number", "K1"}, {"name", "Alt GmbH"}}});
    open();
    choose("customer_preset", "Alt GmbH");
    type("buyer_name", "Alt AG");
    press("save_customer_preset", {{"save"}, {"message_ok"}, {"message_ok"}});
    EXPECT_THAT(entries("customer_preset"), ElementsAre("", "Alt AG"));
}

// A new account is passed on to the presets that had the former one: both with DE1 change to DE2.
// Drei has an account of its own, DE7, and keeps it.
TEST_F(MasterData, ANewAccountReachesEachPresetThatHadTheFormerOne)
{
    parties::Companies(*app_.store).upsert_company({.name = "Nord GmbH", .iban = "DE1"});
    std::vector<Json> presets;
    for (const auto& [profile, iban] :
        {std::pair("Eins", "DE1"), std::pair("Zwei", "DE1"), std::pair("Drei", "DE7")})
        presets.push_back({{"profile_name", profile}, {"name", "Nord GmbH"}, {"iban", iban}});
    write_suppliers(presets);
    open();
    choose("company_db", "Nord GmbH");
    press("load_company", {});
    type("f_iban", "DE2");
    press("save_company", {{"message_ok"}});
    std::vector<std::string> accounts;
    for (const auto& preset : read_suppliers())
        accounts.push_back(text_at(preset, "iban"));
    EXPECT_THAT(accounts, ElementsAre("DE2", "DE2", "DE7"));

    choose("company_preset", "Drei");
    type("f_phone", "1");
    // The form shows DE7 from the preset while the database has DE2. Cancelling the question keeps
    // the account out but still stores the phone, which joined gives "DE21".
    press("save_company", {{"message_cancel"}, {"message_ok"}}); // the database keeps its own account
    const auto stored = parties::Companies(*app_.store).get_company().value();
    EXPECT_EQ(stored.iban + stored.phone, "DE21");
    EXPECT_EQ(text_at(read_suppliers()[2], "iban"), "DE7");
}

// Renames the company twice, first known to the database alone and then with a preset, and
// restarts each time. Name and city must be there again under the new name.
TEST_F(MasterData, ARenamedCompanyIsThereAfterTheNextStart)
{
    parties::Companies companies(*app_.store);
    write_suppliers({{{"name", "Nord GmbH"}, {"city", "Kiel"}}});
    open();
    press("save_company", {{"message_ok"}}); // for the first time: nothing to ask
    write_suppliers({});
    for (const bool has_preset : {false, true}) {
        if (has_preset)
            write_suppliers({{{"profile_name", "Standard"}, {"name", "Nord KG"}, {"city", "Kiel"}}});
        // In the first round the setting holds the company's own name, which the rename makes
        // outdated. In the second it holds the profile name, which does not change.
        SettingsStore(get_config_path())
            .set_setting("masterdata.firm.default_profile_name", has_preset ? "Standard" : "Nord GmbH");
        open();
        const char* name = has_preset ? "Nord AG" : "Nord KG";
        type("f_name", name);
        press("save_company", {{"message_ok"}, {"message_ok"}});
        EXPECT_TRUE(was_told("jetzt „Nord ")) << messages_.join("|").toStdString();
        open();
        EXPECT_EQ(forms().company.name, name);
        EXPECT_EQ(forms().company.city, "Kiel");
    }
    type("f_name", "Süd GmbH"); // another one
    // Cancelling means that this is no new name for Nord AG, so Süd GmbH is stored as a company of
    // its own and the next start still loads Nord AG.
    press("save_company", {{"message_cancel"}, {"message_ok"}});
    open();
    EXPECT_EQ(forms().company.name, "Nord AG");
    press("new_company", {});
    type("f_name", "West GmbH");
    press("save_company", {{"message_ok"}}); // nothing to ask
    EXPECT_EQ(companies.list_companies().size(), 3u);
}

// The document shows the company under a former name and with a former account. Neither counts as
// typed, so the first save changes nothing, and the second adds just the phone to the row of Nord
// GmbH.
TEST_F(MasterData, ADocumentFromBeforeTheNewNameReplacesNothing)
{
    parties::Companies companies(*app_.store);
    companies.upsert_company({.name = "Nord GmbH", .iban = "DE2"});
    write_suppliers({{{"profile_name", "Standard"}, {"name", "Nord GmbH"}, {"iban", "DE7"}}});
    open();
    auto document = forms();
    fill_company(document, {.name = "Nord GbR", .iban = "DE1"});
    editor_.is_open = true;
    tab_->set_party_forms(document);
    press("save_company", {{"message_ok"}});
    EXPECT_TRUE(was_told("wurde hier nichts geändert"));
    type("f_phone", "0731 1");
    press("save_company", {{"message_ok"}});
    ASSERT_EQ(companies.list_companies().size(), 1u);
    // The stored IBAN DE2 followed by the phone 0731 1.
    EXPECT_EQ(companies.get_company()->iban + companies.get_company()->phone, "DE20731 1");
    EXPECT_TRUE(was_told("Die IBAN „DE2“ der eigenen Firma ist ungültig"));

    companies.upsert_company({.name = "Süd GmbH"});
    type("f_name", "Süd GmbH");
    // The typed name belongs to another stored company, so its row is not replaced without a
    // question.
    press("save_company", {{"message_cancel"}});
    EXPECT_TRUE(was_told("Es gibt schon eine Firma „Süd GmbH“."));
}

// The two rows agree in name and city, so the id is what tells them apart. A rebind to the same
// database must keep it.
TEST_F(MasterData, KnowsWhichOfTwoNamesakesIsShownWhenOnlyRightsChange)
{
    parties::Customers customers(*app_.store);
    for (const char* phone : {"1", "2"})
        customers.upsert_customer({.name = "Müller", .city = "Ulm", .phone = phone});
    const auto id = customers.list_customers().back().id;
    tab_->select_customer({.id = id, .name = "Müller"});
    ASSERT_EQ(forms().selected_customer_id, id);
    tab_->on_runtime_repo_rebind();
    EXPECT_EQ(forms().selected_customer_id, id);
    // The store is exchanged first and the repositories are bound to it, then the tab is told, so
    // that it reads from the new database. The old id could belong to a different customer there.
    app_.store = std::make_shared<database::SQLiteStore>(data_.scratch() / "other.db");
    app_.repositories().rebind(app_.store, nullptr);
    tab_->on_runtime_repo_rebind();
    EXPECT_EQ(forms().selected_customer_id, "") << "another database has other rows";
}

// Nord GmbH is loaded and then saved under the name of Süd GmbH with a new street. Row and preset
// must both take the address in the form, Am Kai in Kiel, and not join the new street to the
// former city Ulm.
TEST_F(MasterData, ThePresetOfAReplacedCompanyMixesNoTwoAddresses)
{
    parties::Companies companies(*app_.store);
    companies.upsert_company({.name = "Nord GmbH", .street = "Am Hafen", .city = "Kiel"});
    companies.upsert_company({.name = "Süd GmbH", .street = "Am Markt", .city = "Ulm"});
    write_suppliers({{{"name", "Süd GmbH"}, {"street", "Am Markt"}, {"city", "Ulm"}}});
    open();
    choose("company_db", "Nord GmbH");
    press("load_company", {});
    type("f_name", "Süd GmbH");
    type("f_street", "Am Kai");
    press("save_company", {{"message_ok"}, {"message_ok"}});
    const auto preset = read_suppliers().at(0);
    EXPECT_EQ(text_at(preset, "street") + text_at(preset, "city"), "Am KaiKiel");
    EXPECT_EQ(companies.get_company_profile("Süd GmbH")->city, "Kiel");
}

// Choosing a logo stores it at once, in the row and in the preset. The phone typed before is not
// saved along with it, so the row still has phone 1.
TEST_F(MasterData, AChosenLogoIsStoredWithTheCompany)
{
    parties::Companies companies(*app_.store);
    companies.upsert_company({.name = "Nord GmbH", .phone = "1"});
    write_suppliers({company("Standard", "Nord GmbH")});
    open();
    type("f_phone", "2");
    // The answer keeps a bare pointer into this path, so the variable has to live until press() is
    // done.
    const auto picture = data_.scratch() / "Zeichen.PNG";
    orvedo::test::write_text(picture, "a picture");
    press("choose_logo", {{"accept", picture.c_str()}, {"message_ok"}});
    EXPECT_TRUE(was_told("Logo gespeichert"));
    const auto logo = forms().company.logo_path;
    EXPECT_EQ(orvedo::test::read_text(get_data_dir() / logo), "a picture");
    const auto stored = companies.get_company().value();
    EXPECT_EQ(stored.logo_path + stored.phone, logo + "1") << "that field alone";
    EXPECT_EQ(text_at(read_suppliers().at(0), "logo_path"), logo);
    tab_->select_company({.name = "Nord GmbH"});
    EXPECT_EQ(forms().company.logo_path, logo);
}

TEST_F(MasterData, ARemovedLogoStaysAway)
{
    parties::Companies(*app_.store).upsert_company({.name = "Nord GmbH", .phone = "1", .logo_path = "a.png"});
    open();
    type("f_phone", "2");
    app_.writable = false;
    // The form loses its logo although the database cannot be written, and the user is told that
    // the row still has it.
    press("remove_logo", {{"message_ok"}, {"message_ok"}});
    EXPECT_TRUE(was_told("In der Datenbank steht das noch nicht"));
    app_.writable = true;
    // Pressed again with writing allowed, it must still reach the database, even though the form
    // has no logo any more. The result "1" is an empty logo path and the former phone.
    press("remove_logo", {{"message_ok"}, {"message_ok"}});
    const auto stored = parties::Companies(*app_.store).get_company().value();
    EXPECT_EQ(stored.logo_path + stored.phone, "1") << "that field alone";
}

// The tab was built over an empty database. Once a company is there, a rebind alone must load it,
// without a restart.
TEST_F(MasterData, FindsTheCompanyWhenADatabaseIsBound)
{
    EXPECT_EQ(forms().company.name, "");
    parties::Companies companies(*app_.store);
    companies.upsert_company({.name = "Nord GmbH"});
    tab_->on_runtime_repo_rebind();
    EXPECT_EQ(forms().company.name, "Nord GmbH");
}
