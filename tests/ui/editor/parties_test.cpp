/*
 * Puts the document editor and the master data tab side by side over one database and checks who
 * becomes buyer and seller of a document, and what comes or goes with them: reference, account,
 * tax, links, files and down payments. A test stores contacts, chooses or types them in one of the
 * two tabs, and reads the result from the document's parties and form. Writes that go straight to
 * the store bypass both tabs, so lists may have to be refreshed afterwards. Dialogs block the call
 * that opens them, so whatever answers them has to be set up before that call. A second fixture
 * repeats saving in random order to show that no stale value reaches the stored records.
 */
#include "answers.h"
#include "ui/shell/fake_app.h"
#include "ui/widgets/application.h"

#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_presets.h"
#include "sales/form/preset_files.h"
#include "sales/rules/draft.h"
#include "sales/steps/follow_up.h"
#include "sales/store/sales_repository.h"
#include "ui/contacts/contact_commands.h"
#include "ui/contacts/contact_editing.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/presets.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/look/qt_text.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <random>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// The editor beside the real tab "Stammdaten", with two customers and two companies.
class EditorParties : public ui::test::WidgetTest {
protected:
    // The companies and the repository are in place before either tab is built, so both can be
    // read during construction. The master data tab is also registered before the editor is made,
    // so the editor can find it from the start.
    EditorParties() : app_(data_.root() / "test.db"), repository_(std::make_shared<sales::SalesRepository>())
    {
        parties::Companies companies(*app_.store);
        companies.upsert_company({.name = "Nord GmbH", .city = "Kiel", .iban = "DE1"});
        companies.upsert_company({.name = "Süd GmbH", .city = "Ulm", .iban = "DE2"});
        app_.repositories().rebind(app_.store, repository_);
        master_data_ = std::make_unique<MasterDataTab>(app_);
        app_.tabs["Stammdaten"] = master_data_.get();
        editor_ = std::make_unique<DocumentEditor>(app_);
        app_.tabs["Dokumenteditor"] = editor_.get();
    }
    // The map holds plain pointers to tabs that the unique_ptrs own. It is emptied before the
    // members die, so nothing can look up a tab that is already gone.
    ~EditorParties() override { app_.tabs.clear(); }

    // Stores two customers who share a name and differ in city and endpoint. With "K" they get the
    // numbers KKiel and KUlm, with an empty string neither gets one, and then only the other
    // fields tell them apart. The records go past the editor, hence the refresh of its lists.
    void add_customers(const std::string& number)
    {
        for (const char* city : {"Kiel", "Ulm"})
            parties::Customers(*app_.store)
                .upsert_customer({.customer_number = number.empty() ? number : number + city,
                    .name = "Müller GmbH",
                    .city = city,
                    .endpoint_id = std::string("post@") + city});
        editor_->document().refresh_lists();
    }
    std::string buyer_city() const { return editor_->document().parties().buyer.city; }
    // Selects an entry as a user would. setCurrentIndex alone does not emit activated, which Qt
    // keeps for the user's own choice, so it is emitted by hand. A missing entry gives index -1
    // and fails the assertion, but that leaves just this helper and the calling test goes on.
    void choose(const char* list, const QString& entry)
    {
        auto* box = child<QComboBox>(*editor_, list);
        box->setCurrentIndex(box->findText(entry));
        ASSERT_GE(box->currentIndex(), 0) << from_qt(entry);
        emit box->activated(box->currentIndex());
    }

    // Questions get that button, all other dialogs what Enter takes. Answers what they said.
    template <class Act>
    static std::string answer_dialogs(Act act, const char* button)
    {
        QString said;
        QTimer timer;
        // Runs inside the event loop of the modal dialog while act is still blocked. The timer
        // repeats, so a dialog that opens after the first one is answered as well.
        QObject::connect(&timer, &QTimer::timeout, [&said, button] {
            auto* dialog = QApplication::activeModalWidget();
            if (!dialog)
                return;
            // Read before any click, since the click may close the dialog and take its labels
            // along. A dialog that is met on several ticks adds its text more than once, so
            // callers should look for a part of the text or for none at all.
            for (const auto* label : dialog->findChildren<QLabel*>())
                said += label->text() + '\n';
            // The named button comes first. Dialogs without it fall through to their default
            // button, so a file or name dialog on the way does not stop the test.
            if (auto* answer = dialog->findChild<QPushButton*>(button))
                return answer->click();
            for (auto* other : dialog->findChildren<QPushButton*>())
                if (other->isDefault())
                    return other->click();
        });
        timer.start(1);
        act();
        return said.toStdString();
    }

    // Declared first and therefore destroyed last: both tabs were built with a reference to it.
    ui::test::FakeApp app_;
    std::shared_ptr<sales::SalesRepository> repository_;
    std::unique_ptr<MasterDataTab> master_data_;
    std::unique_ptr<DocumentEditor> editor_;
};

}

TEST_F(EditorParties, OfTwoCustomersWithOneNameTheChosenOneIsTaken)
{
    for (const char* number : {"", "K"}) { // with numbers and without
        add_customers(number);
        editor_->new_document("INVOICE");
        auto* list = child<QComboBox>(*editor_, "customer");
        for (const char* city : {"Ulm", "Kiel"}) {
            const auto label = QString("Müller GmbH · ") + city;
            choose("customer", label);
            EXPECT_EQ(buyer_city(), city);
            // The buyer reference is filled from the endpoint of the chosen customer, so it shows
            // a mix-up of the two even where the names are equal.
            EXPECT_EQ(editor_->document().form().buyer_ref, std::string("post@") + city);
            // Rebuilds the list. The choice has to survive by identity, because looking it up
            // again by name could land on the other city.
            editor_->document().refresh_lists();
            EXPECT_EQ(list->currentText(), label);
            EXPECT_EQ(editor_->document().parties().selected_customer, "Müller GmbH")
                << "documents keep the plain name";

            // Takes the buyer out first, so the check below cannot pass on what the list had
            // chosen before.
            select_customer(editor_->document(), {});
            for (const auto& contact : load_contacts(app_.store.get(), ContactTypes::customers))
                if (text_at(contact.raw, "city") == city)
                    select_customer(editor_->document(), contact.key); // as the picker does
            EXPECT_EQ(buyer_city(), city);

            editor_->new_document("INVOICE");
            for (const auto& customer : parties::Customers(*app_.store).list_customers())
                if (customer.city == city) {
                    // Starts an invoice from the contacts instead. The navigation payload is empty
                    // and the status text is swallowed, as only the resulting buyer matters here.
                    ContactCommands commands(app_, editor_.get(), [] { return NavigationPayload(); });
                    commands.on_status = [](const QString&) {};
                    commands.select(Contact{customer, {}});
                    commands.start_invoice();
                }
            EXPECT_EQ(buyer_city(), city);

            editor_->document().change_form(
                [&](sales::EditorForm& form) { form.doc_number = std::string("RE-") + city; });
            auto copy = editor_->document().build_document().snapshot;
            // Turns the snapshot into a draft. The buyer is then removed from the open document,
            // so the city can only come from the copy.
            sales::begin_draft(copy);
            select_customer(editor_->document(), {});
            ASSERT_TRUE(editor_->open_draft(copy));
            EXPECT_EQ(buyer_city(), city);
            EXPECT_EQ(list->currentText(), label);
        }
        // Clears the way for the second round. Otherwise the customers without numbers would
        // remain beside those with numbers, and each label would stand in the list twice.
        app_.store->conn().exec("DELETE FROM customers");
    }
}

TEST_F(EditorParties, EachNewDocumentShowsBothAsTheyAreToday)
{
    add_customers("K");
    editor_->new_document("INVOICE");
    choose("company", "Nord GmbH");
    choose("customer", "Müller GmbH · Kiel");
    editor_->document().change_form(
        [](sales::EditorForm& form) { form.positions.front().description = "Anstrich"; });
    // Snapshot and preset are both taken before the records change, so each carries Kiel and DE1
    // and has to be brought up to date on its way into a new document.
    const sales::PresetFolder presets(get_preset_dir(PresetKind::invoice));
    const auto document = editor_->document().build_document().snapshot;
    ASSERT_EQ(text_at(document, "payment.bank.iban"), "DE1");
    presets.write(
        "Werkstatt", sales::collect_preset_data(editor_->document().form(), editor_->document().parties()));

    // The number KKiel already exists, so this changes the stored customer instead of adding a
    // third. The company below is found by its name in the same way.
    parties::Customers(*app_.store)
        .upsert_customer(
            {.customer_number = "KKiel", .name = "Müller GmbH", .city = "Lübeck", .endpoint_id = "neu@"});
    parties::Companies(*app_.store).upsert_company({.name = "Nord GmbH", .city = "Flensburg", .iban = "DE9"});
    // What any new document must show after the change. Both cities are compared as one string,
    // and the road names the path that failed.
    const auto expect_today = [&](const char* road) {
        const auto parties = editor_->document().parties();
        EXPECT_EQ(parties.buyer.city + parties.company.city, "LübeckFlensburg") << road;
        EXPECT_EQ(editor_->document().form().buyer_ref, "neu@") << road;
        EXPECT_EQ(editor_->document().form().iban, "DE9") << road;
        EXPECT_EQ(editor_->document().form().payment_account_holder, "Nord GmbH") << road;
    };
    editor_->open_snapshot(document);
    EXPECT_EQ(editor_->document().parties().buyer.city, "Kiel") << "a stored document keeps what it says";
    EXPECT_EQ(editor_->document().form().iban, "DE1");

    // An offer that has been sent, with a date of its own. Switching its type to INVOICE begins a
    // new document, which takes today's contacts and not the date of the offer.
    auto issued = document;
    sales::set_status(issued, "SENT");
    issued["meta"]["doc_type"] = "OFFER";
    issued["doc"]["document_date"] = "2026-01-07";
    editor_->open_snapshot(issued);
    editor_->document().change_doc_type("INVOICE");
    expect_today("type");
    EXPECT_NE(editor_->document().form().doc_date, "2026-01-07");
    // Switching back brings the sent offer as it was, with Kiel and DE1, and without marking it as
    // changed.
    editor_->document().change_doc_type("OFFER");
    EXPECT_EQ(editor_->document().parties().buyer.city, "Kiel") << "the offer that was sent";
    EXPECT_EQ(editor_->document().form().iban, "DE1");
    EXPECT_FALSE(editor_->document().has_unsaved_changes());

    editor_->open_draft(document);
    expect_today("copy");
    editor_->new_document("INVOICE");
    EXPECT_EQ(editor_->document().parties().company.city, "Flensburg");
    // Another company is chosen first, so the preset itself has to bring Nord GmbH back.
    choose("company", "Süd GmbH");
    ui::test::accept_messages([&] { load_preset(editor_->document(), "Werkstatt"); });
    expect_today("preset");
}

TEST_F(EditorParties, AnAddressTypedForOneJobIsNamedWhereItsFollowUpHasAnother)
{
    parties::Customers(*app_.store)
        .upsert_customer(
            {.customer_number = "K1", .name = "Meier", .street = "Hauptstraße 1", .city = "Kiel"});
    // Opens a draft whose buyer lives in the given street and returns the notices it caused. The
    // stored street is expected to win each time; the notice is how the user learns of a different
    // one that was replaced. Older notices are cleared first, so an empty answer means that this
    // draft caused none.
    const auto notice_of = [&](const char* street, const Json& context) {
        const Json draft = {{"meta", {{"doc_type", "INVOICE"}, {"workflow_link_context", context}}},
            {"buyer", {{"customer_number", "K1"}, {"name", "Meier"}, {"street", street}, {"city", "Kiel"}}}};
        app_.notices.clear();
        EXPECT_TRUE(editor_->open_draft(draft));
        EXPECT_EQ(editor_->document().parties().buyer.street, "Hauptstraße 1");
        return from_qt(app_.notices.join(""));
    };
    const Json follow_up = {{"auto_link_enabled", true}};
    EXPECT_NE(notice_of("Hafen 5", follow_up).find("Bisher stand dort: Hafen 5"), std::string::npos);
    // "Hauptstr. 1" and the stored "Hauptstraße 1" differ only in an abbreviation, so no notice
    // may appear.
    EXPECT_EQ(notice_of("Hauptstr. 1", follow_up), "") << "the same";
    EXPECT_EQ(notice_of("", follow_up), "") << "nothing is lost";
    EXPECT_EQ(notice_of("Hafen 5", Json::object()), "") << "a copy is another job";
}

TEST_F(EditorParties, WhoIsSomewhereElseIsTaxedAnew)
{
    // Setting the text of an editable box does not emit editingFinished, so the signal is sent by
    // hand as if the user had left the field.
    const auto live_in = [&](const char* country) {
        auto* box = child<QComboBox>(*master_data_, "buyer_country");
        box->setEditText(country);
        emit box->lineEdit()->editingFinished();
    };
    // Returns a copy and looks the position up each time, because a change of country may replace
    // the positions.
    const auto category = [&] { return editor_->document().form().positions.front().vat_category; };
    editor_->new_document("INVOICE");
    child<QLineEdit>(*master_data_, "buyer_name")->setText("Wiener Bau");
    // A rate of 0.0 with its own category, as it may stand for a buyer abroad. The moves below go
    // AT, DE, AT: the first keeps it, Germany empties the rate, and the return brings the category
    // back.
    editor_->document().change_form([](sales::EditorForm& form) {
        form.positions = {{.description = "Planung", .tax_rate = 0.0, .vat_category = "AE"}};
    });
    live_in("AT");
    EXPECT_EQ(category(), "AE") << "he was German only until now";
    live_in("DE");
    EXPECT_FALSE(editor_->document().form().positions.front().tax_rate);
    live_in("AT");
    EXPECT_EQ(category(), "AE") << "a slip";
}

TEST_F(EditorParties, ADocumentClosesWhileItsDatabaseIsGone)
{
    add_customers("K");
    editor_->new_document("INVOICE");
    choose("company", "Nord GmbH");
    choose("customer", "Müller GmbH · Kiel");
    // A mark to recognise the form by. If it is still there after the failed attempts, the open
    // document was not replaced halfway.
    editor_->document().change_form([](sales::EditorForm& form) { form.last_saved_snapshot_id = "v1"; });
    // Moves the database file away under the open store, so the next read fails.
    std::filesystem::rename(app_.store->db_path(), data_.scratch() / "elsewhere.db");
    // Called directly, the failure reaches the caller as an exception. The button has to catch it
    // and show a message instead, which is why accept_messages must return some text below.
    EXPECT_THROW(editor_->new_document("INVOICE"), SQLite::Exception);
    EXPECT_NE(ui::test::accept_messages([&] { child<QPushButton>(*editor_, "new_document")->click(); }), "");
    EXPECT_EQ(buyer_city(), "Kiel") << "it can still be saved";
    EXPECT_EQ(editor_->document().form().last_saved_snapshot_id, "v1");

    // Dropping the document has to work without the database, and it keeps the company that was
    // chosen.
    editor_->drop_document();
    EXPECT_FALSE(editor_->document().has_active_document());
    EXPECT_EQ(editor_->document().parties().company.name, "Nord GmbH");
}

// The address of a building site, say.
TEST_F(EditorParties, ADraftFollowsAChangedContactWhereItSaysNothingOfItsOwn)
{
    parties::Customers customers(*app_.store);
    customers.upsert_customer(
        {.customer_number = "K1", .name = "Müller", .street = "A", .phone = "1", .global_id = "04011-1"});
    editor_->new_document("INVOICE");
    select_customer(editor_->document(), {.number = "K1"});
    auto parties = editor_->document().parties();
    // Differs from the stored street "A", which makes the address the document's own.
    parties.buyer.street = "Baustelle 1";
    editor_->document().set_parties(parties);
    // Equal to the customer's global id, so it counts as taken from him and has to follow when
    // that id changes.
    editor_->document().change_form([](sales::EditorForm& form) { form.buyer_ref = "04011-1"; });
    // Queued before edit is called, because edit does not return until its dialog closes. The
    // lambda then runs in the event loop of that dialog.
    QTimer::singleShot(0, editor_.get(), [] {
        auto* dialog = QApplication::activeModalWidget();
        for (const auto& [field, text] :
            {std::pair("phone", "2"), std::pair("city", "Bonn"), std::pair("global_id", "04011-2")})
            child<QLineEdit>(*dialog, field)->setText(text);
        child<QAbstractButton>(*dialog, "save")->click();
    });
    ContactEditing(app_, editor_.get()).edit(Contact{*customers.find_customer("K1"), {}});
    const auto buyer = editor_->document().parties().buyer;
    // The phone follows the stored record, the street stays, and the city is still empty although
    // Bonn was saved. An address that is the document's own is kept whole, since street and city
    // of two places would make a wrong one.
    EXPECT_EQ(buyer.phone + buyer.street + buyer.city, "2Baustelle 1");
    EXPECT_EQ(buyer.global_id, "04011-2");
    EXPECT_EQ(editor_->document().form().buyer_ref, "04011-2") << "an authority sends back two of them";
    EXPECT_EQ(customers.find_customer("K1")->city, "Bonn");
}

namespace {

// Saves whatever is shown, in any order, with an old document open or none, while a colleague changes the
// stored records.
class AnyOrderOfSaving : public EditorParties {
protected:
    // Stores one customer and one company with current data, and two presets of that company with
    // different accounts, DE2 and DE7. The snapshot old_ is then made the only source of "Alte
    // Str." and DE1, so wherever these turn up later, they have leaked from an opened document.
    // The answering of dialogs starts last, once both tabs exist.
    AnyOrderOfSaving()
    {
        parties::Customers(*app_.store)
            .upsert_customer({.customer_number = "K1", .name = "Öztürk", .street = "Neue Str."});
        parties::Companies(*app_.store)
            .upsert_company({.name = "Nord GmbH", .street = "Neue Str.", .iban = "DE2"});
        const Json nord = {{"name", "Nord GmbH"}, {"street", "Neue Str."}};
        for (const auto& [profile, iban] : {std::pair("Standard", "DE2"), std::pair("Zweitkonto", "DE7")}) {
            auto preset = nord;
            preset.update({{"profile_name", profile}, {"iban", iban}});
            suppliers_.push_back(preset);
        }
        write_suppliers(suppliers_);
        write_customers({{{"customer_number", "K1"}, {"name", "Öztürk"}, {"street", "Neue Str."}}});
        // The tabs made by the base class were built before these records and presets existed, so
        // they are built anew.
        restart();

        editor_->new_document("INVOICE");
        select_customer(editor_->document(), {.number = "K1"});
        old_ = editor_->document().build_document().snapshot;
        old_["buyer"]["street"] = old_["seller"]["street"] = "Alte Str.";
        old_["seller"]["iban"] = "DE1";
        old_["doc"]["number"] = "RE-1";
        wait_for_dialog();
    }

    // Behaves like a new start of the program on the same data. The map is emptied before its tabs
    // die, and the editor goes before the master data tab, as it does when the fixture is
    // destroyed.
    void restart()
    {
        app_.tabs.clear();
        editor_.reset();
        master_data_ = std::make_unique<MasterDataTab>(app_);
        app_.tabs["Stammdaten"] = master_data_.get();
        editor_ = std::make_unique<DocumentEditor>(app_);
        app_.tabs["Dokumenteditor"] = editor_.get();
    }
    void wait_for_dialog()
    {
        // Rearms itself before it answers, because a click in answer can open a further dialog and
        // stay inside it until that one is answered too. answering_ is the context object, so a
        // shot that is still pending dies with the fixture.
        QTimer::singleShot(0, &answering_, [this] {
            wait_for_dialog(); // an answer may open the next one
            answer();
        });
    }
    // Replaces a preset, and nothing else.
    void answer()
    {
        auto* dialog = QApplication::activeModalWidget();
        if (!dialog)
            return;
        if (dialog->objectName() == "save_as") {
            auto* name = child<QLineEdit>(*dialog, "new_name");
            // The first entry of the list stands for a new record, the others for existing ones.
            const bool is_new = child<QComboBox>(*dialog, "names")->currentIndex() == 0;
            const bool lacks_name = is_new && name->text().isEmpty();
            const bool is_preset = dialog->windowTitle().contains("profil");
            // A preset without a name gets a fresh one, numbered so that no two collide. For a
            // customer or company without a name the dialog is cancelled, since saving it would
            // add a record that the tests do not expect.
            if (lacks_name && is_preset)
                name->setText(QString("Preset %1").arg(++presets_));
            child<QPushButton>(*dialog, lacks_name && !is_preset ? "cancel" : "save")->click();
            return;
        }
        // Messages that can be declined are declined, except the question whether to overwrite. A
        // message without a cancel button is simply confirmed.
        auto* no = dialog->findChild<QPushButton*>("message_cancel");
        const bool replaces = dialog->windowTitle() == "Überschreiben?";
        (no && !replaces ? no : child<QPushButton>(*dialog, "message_ok"))->click();
    }
    void press(const char* button) { child<QAbstractButton>(*master_data_, button)->click(); }
    // All customers and companies as one text, so that a single comparison notices any change in
    // any field. The field named by except is left out, for the test that changes it on purpose.
    std::string stored(const char* except = "") const
    {
        std::vector<Json> records;
        for (const auto& customer : parties::Customers(*app_.store).list_customers())
            records.push_back(to_json(customer));
        for (const auto& company : parties::Companies(*app_.store).list_companies())
            records.push_back(to_json(company));
        for (auto& record : records)
            record.erase(except);
        return Json(records).dump(1);
    }
    // The parties of the open document as text, or an empty string when none is open, so that
    // opening or closing one also shows as a difference.
    std::string open_document() const
    {
        const auto& document = editor_->document();
        return document.has_active_document() ? sales::export_masterdata(document.parties()).dump(1) : "";
    }
    std::string presets() const { return Json(read_suppliers()).dump(1) + Json(read_customers()).dump(1); }

    // One random step from daily use: a document is opened, begun or closed, a contact or preset
    // is chosen, the program is restarted, or the store is changed from outside.
    void change_something()
    {
        switch (random_() % 8) {
        case 0:
            editor_->open_snapshot(old_);
            break;
        case 1:
            editor_->new_document("OFFER");
            break;
        case 2:
            editor_->document().close();
            break;
        case 3:
            select_customer(editor_->document(), {.number = "K1"});
            break;
        case 4:
            master_data_->select_company({.name = random_() % 2 ? "Standard" : "Zweitkonto"});
            break;
        case 5:
            restart();
            break;
        case 6:
            master_data_->select_company({.name = "Nord GmbH"});
            break;
        // The colleague: writes to the store directly, past both tabs. He reads the current
        // records first and changes just the fax, so a later save from a form with the older fax
        // would undo his work and be noticed.
        default: {
            auto customer = parties::Customers(*app_.store).find_customer("K1").value();
            customer.fax = std::to_string(random_());
            parties::Customers(*app_.store).upsert_customer(customer);
            auto company = parties::Companies(*app_.store).get_company_profile("Nord GmbH").value();
            company.fax = customer.fax;
            parties::Companies(*app_.store).upsert_company(company);
        }
        }
        // Lets queued updates and waiting dialogs finish, so that the state the tests record next
        // is a settled one.
        QApplication::processEvents();
    }

    // Object names of the four save buttons in the master data tab.
    static constexpr const char* SAVE[]
        = {"save_customer", "save_customer_preset", "save_company", "save_company_preset"};
    // The fixed seed makes a failing round come again with the same steps. The standard lays down
    // the numbers of mt19937, but not how shuffle uses them, so the order of the buttons may
    // differ between standard libraries.
    std::mt19937 random_{7};
    std::vector<Json> suppliers_;
    Json old_;
    QObject answering_;
    int presets_ = 0;
};

}

TEST_F(AnyOrderOfSaving, StoresNothingThatWasNotTyped)
{
    for (int round = 0; round < 60; ++round) {
        change_something();
        // Recorded after the random step, because that step may rightly change the store. From
        // here on only buttons are pressed and nothing is typed, so neither store nor document may
        // differ.
        const auto before = stored();
        const auto document = open_document();
        // Several presses in a row, so that each later one also meets the state that an earlier
        // one left behind.
        for (int i = 0; i < 3; ++i) {
            const auto* button = SAVE[random_() % 4];
            press(button);
            ASSERT_EQ(stored(), before) << round << button;
            ASSERT_EQ(open_document(), document) << round << button;
            ASSERT_EQ(presets().find("Alte Str."), std::string::npos) << round << button;
            ASSERT_EQ(presets().find("DE1"), std::string::npos) << round << button;
        }
    }
    // After all rounds a new document must still get the current street, which shows that the old
    // one has not settled in the forms either.
    editor_->new_document("INVOICE");
    EXPECT_EQ(editor_->document().parties().company.street, "Neue Str.");
}

TEST_F(AnyOrderOfSaving, StoresTheOneFieldThatWasTyped)
{
    // Company and customer phone joined, so one comparison covers both records.
    const auto phones = [&] {
        const auto company = parties::Companies(*app_.store).get_company_profile("Nord GmbH").value();
        return company.phone + parties::Customers(*app_.store).find_customer("K1")->phone;
    };
    for (int round = 0; round < 40; ++round) {
        change_something();
        // Makes sure that K1 stands in the fields. In about half of the rounds the old document is
        // then opened over him, so the phone is typed beside a street that must not be saved.
        select_customer(editor_->document(), {.number = "K1"});
        if (random_() % 2)
            editor_->open_snapshot(old_);
        // Without the phone, the one field that may change in this round.
        const auto before = stored("phone");
        // Another number in each round, from 0100 to 0139, so a value left over from an earlier
        // round cannot pass.
        const auto typed = "0" + std::to_string(round + 100);
        for (const auto* field : {"f_phone", "buyer_phone"})
            child<QLineEdit>(*master_data_, field)->setText(to_qt(typed));
        // All four buttons are pressed once, in random order: the typed phone must reach both
        // records whichever comes first.
        std::vector<const char*> order(std::begin(SAVE), std::end(SAVE));
        std::ranges::shuffle(order, random_);
        for (const auto* button : order)
            press(button);
        ASSERT_EQ(phones(), typed + typed) << round;
        ASSERT_EQ(presets().find("Alte Str."), std::string::npos) << round;
        ASSERT_EQ(stored("phone"), before) << round;
        editor_->new_document("INVOICE"); // perhaps with another preset of the company
        const auto company = editor_->document().parties().company;
        ASSERT_EQ(company.street + company.phone, "Neue Str." + typed) << round;
    }
    // Name and account of each preset joined. Saving the phone may not have carried the account of
    // one preset into the other.
    std::set<std::string> accounts;
    for (const auto& preset : read_suppliers())
        accounts.insert(text_at(preset, "profile_name") + text_at(preset, "iban"));
    EXPECT_TRUE(accounts.contains("StandardDE2") && accounts.contains("ZweitkontoDE7"));
}

TEST_F(EditorParties, EachCustomerWhoWasTypedGetsHisDocument)
{
    editor_->new_document("INVOICE");
    // Serves as a stored document of somebody else. Opening it pushes the typed customer out of
    // the fields while he is still unsaved.
    auto old = editor_->document().build_document().snapshot;
    old["buyer"]["name"] = "Weber";
    editor_->document().close();
    for (const char* name : {"Müller", "Maier"}) { // none of them saved
        child<QAbstractButton>(*master_data_, "clear_customer")->click();
        child<QLineEdit>(*master_data_, "buyer_name")->setText(name);
        ASSERT_TRUE(editor_->open_snapshot(old));
        EXPECT_EQ(editor_->document().parties().buyer.name, "Weber");
    }
    // The unsaved customers come back one for each new document, the last one first: Maier, then
    // Müller, then nobody.
    for (const char* name : {"Maier", "Müller", ""}) {
        editor_->new_document("INVOICE");
        // Gives delayed updates time to run, so that one which arrives late and changes the buyer
        // is noticed.
        QTest::qWait(5);
        EXPECT_EQ(editor_->document().parties().buyer.name, name);
    }
}

// Also when another name was typed over that of the chosen one.
TEST_F(EditorParties, TheFieldsNameWhomTheDocumentNames)
{
    // The lists follow the fields with a short delay, hence the wait after each change.
    const auto type = [&](const char* field, const char* name) {
        child<QLineEdit>(*master_data_, field)->setText(name);
        QTest::qWait(5);
    };
    const auto* customer = child<QComboBox>(*editor_, "customer");
    const auto* company = child<QComboBox>(*editor_, "company");
    // Once the chosen customer is known by his name alone and once by a number. In both cases the
    // list has to show the typed name and not the one he was chosen by.
    for (const char* number : {"", "K1"}) {
        const std::string name = "Meier" + std::string(number);
        parties::Customers(*app_.store).upsert_customer({.customer_number = number, .name = name});
        editor_->new_document("INVOICE");
        select_customer(editor_->document(), {.number = number, .name = name});
        type("buyer_name", "Neumann");
        EXPECT_EQ(customer->currentText(), "Neumann") << number;
        EXPECT_EQ(customer->toolTip(), "Neumann") << number;
    }
    choose("company", "Nord GmbH");
    type("f_name", "West GmbH");
    EXPECT_EQ(company->currentText(), "West GmbH");
    // Saving puts the new name into the store. The list must go on showing it after it has been
    // updated.
    ui::test::accept_messages([&] { child<QAbstractButton>(*master_data_, "save_company")->click(); });
    QTest::qWait(5);
    EXPECT_EQ(company->currentText(), "West GmbH");
}

TEST_F(EditorParties, MoneyGoesToTheAccountThatIsTypedForTheCompany)
{
    const auto& form = editor_->document().form();
    // Sends the text key by key, so the document also sees the empty field and each half-typed
    // value, such as "D" and "DE" on the way to "DE3". None of these may cut the link between
    // company and document.
    const auto type = [&](const char* field, const char* text) {
        auto* line = child<QLineEdit>(*master_data_, field);
        line->clear();
        QTest::keyClicks(line, text);
    };
    editor_->new_document("INVOICE");
    QTest::qWait(5);
    choose("company", "Nord GmbH");
    type("f_iban", "DE3");
    // Entered in the document alone. The company has no BIC, and changing its name may not wipe
    // this one.
    editor_->document().change_form([](sales::EditorForm& changed) { changed.bic = "NORDDE22"; });
    type("f_name", "West GmbH");
    EXPECT_EQ(form.iban, "DE3");
    EXPECT_EQ(form.bic, "NORDDE22") << "the company has none";
    EXPECT_EQ(form.payment_account_holder, "West GmbH");
    // Going to another company and back drops the typed DE3 and reads the stored DE1 again.
    choose("company", "Süd GmbH");
    choose("company", "Nord GmbH");
    EXPECT_EQ(form.iban, "DE1") << "as it is stored";

    // Once the document's account differs from the company's, it is the document's own, and typing
    // in the company no longer reaches it.
    editor_->document().change_form([](sales::EditorForm& changed) { changed.iban = "DE4"; });
    type("f_iban", "DE5");
    EXPECT_EQ(form.iban, "DE4") << "chosen for this document";
}

TEST_F(EditorParties, ACompanyGetsNoDocumentBeforeItIsSaved)
{
    auto* name = child<QLineEdit>(*master_data_, "f_name");
    // Begins an invoice and tells which company it got, after waiting for updates that come late.
    const auto begin = [&] {
        editor_->new_document("INVOICE");
        QTest::qWait(5);
        return editor_->document().parties().company.name;
    };
    begin();
    choose("company", "Nord GmbH");
    child<QAbstractButton>(*master_data_, "new_company")->click();
    name->setText("West GmbH");
    // The name is only typed so far, so the new invoice goes out from the last stored company,
    // while the typed text stays in its field and is not lost.
    EXPECT_EQ(begin(), "Nord GmbH");
    EXPECT_EQ(name->text(), "West GmbH");
    editor_->document().close();
    EXPECT_EQ(begin(), "Nord GmbH");
    editor_->document().close();
    QTest::qWait(5);
    // With the company saved, the next invoice may use it.
    ui::test::accept_messages([&] { child<QAbstractButton>(*master_data_, "save_company")->click(); });
    EXPECT_EQ(begin(), "West GmbH");
}

// Only the document has him.
TEST_F(EditorParties, WhoWasEnteredForADocumentGoesOnlyWhenTheUserSaysSo)
{
    add_customers("K");
    editor_->new_document("INVOICE");
    QTest::qWait(5);
    child<QLineEdit>(*master_data_, "buyer_name")->setText("Neumann");
    // Choosing another customer and choosing none would both lose Neumann, who is stored nowhere,
    // so both have to ask. After the refusal the list must return to his name and not stay on the
    // entry that was clicked.
    for (const char* entry : {"Müller GmbH · Ulm", "Kein Kunde"})
        EXPECT_NE(ui::test::accept_messages([&] { choose("customer", entry); }, "message_cancel"), "");
    EXPECT_EQ(editor_->document().parties().buyer.name, "Neumann");
    EXPECT_EQ(child<QComboBox>(*editor_, "customer")->currentText(), "Neumann");
    ui::test::accept_messages([&] { choose("customer", "Müller GmbH · Ulm"); });
    EXPECT_EQ(buyer_city(), "Ulm");
    // From one stored customer to another nothing is lost, so nothing is asked.
    EXPECT_EQ(ui::test::accept_messages([&] { choose("customer", "Müller GmbH · Kiel"); }), "");
}

TEST_F(EditorParties, OnlyTheBeginningOfANameMeansAStoredCustomer)
{
    for (const auto* name : {"Obermeier GmbH", "Haus 12a"})
        parties::Customers(*app_.store).upsert_customer({.name = name});
    editor_->new_document("INVOICE");
    auto* customer = child<QComboBox>(*editor_, "customer");
    // "Meier" stands inside "Obermeier" but does not begin it. "Haus 1" and "Haus 12" do begin
    // "Haus 12a", yet they stop within the house number and may mean another house. "oberm" and
    // "haus" are taken, whatever their case.
    for (const auto& [typed, name] : {std::pair("Meier", ""), {"Haus 1", ""}, {"Haus 12", ""},
             {"oberm", "Obermeier GmbH"}, {"haus", "Haus 12a"}}) {
        customer->setEditText(typed);
        emit customer->lineEdit()->editingFinished();
        EXPECT_EQ(editor_->document().parties().buyer.name, name) << typed;
    }
}

TEST_F(EditorParties, NobodyIsAskedToWhomAnEmptyDocumentShallGo)
{
    add_customers("");
    // The customers were written past the tab, so it has to read its list again before one can be
    // chosen there.
    master_data_->on_runtime_repo_rebind();
    // Loads a customer through the master data tab and returns what the dialogs said. A question
    // would be refused, so the buyer changes only where none is asked.
    const auto load = [&](const QString& city) {
        auto* list = child<QComboBox>(*master_data_, "customer_db");
        list->setCurrentIndex(list->findText("Müller GmbH · " + city));
        return answer_dialogs(
            [&] { child<QAbstractButton>(*master_data_, "load_customer")->click(); }, "message_cancel");
    };
    editor_->new_document("OFFER");
    // A change of type leaves an untouched document untouched, so it still counts as empty below.
    editor_->document().change_doc_type("INVOICE");
    for (const char* city : {"Kiel", "Ulm"}) {
        EXPECT_EQ(load(city), "");
        EXPECT_EQ(buyer_city(), city);
        // Nothing but the choice of a stored customer has happened, and that alone is no work that
        // could be lost.
        EXPECT_FALSE(editor_->document().has_unsaved_changes());
    }
    for (const char* name : {"Neumann", "Krüger"}) { // the first customers of those who begin
        child<QLineEdit>(*master_data_, "buyer_name")->setText(name);
        child<QLineEdit>(*master_data_, "buyer_city")->setText("Bonn");
        EXPECT_TRUE(editor_->document().has_unsaved_changes());
        // Typing the name made the document unsaved. Once the customer himself is stored, the
        // document holds nothing that is not kept elsewhere and counts as unchanged again.
        const auto said = answer_dialogs(
            [&] { child<QAbstractButton>(*master_data_, "save_customer")->click(); }, "message_cancel");
        EXPECT_EQ(said.find("gehen?"), said.npos) << said;
        EXPECT_EQ(editor_->document().parties().buyer.name, name);
        EXPECT_FALSE(editor_->document().has_unsaved_changes());
    }
    EXPECT_EQ(load("Ulm"), "");
    // With its first description the document has content. From now on a change of customer is
    // asked about, and the refusal keeps Ulm.
    editor_->document().change_form(
        [](sales::EditorForm& form) { form.positions.front().description = "Anstrich"; });
    const auto said = load("Kiel");
    EXPECT_NE(said.find("geht an Müller GmbH · Ulm. Soll sie an Müller GmbH · Kiel gehen?"), said.npos)
        << said;
    EXPECT_EQ(buyer_city(), "Ulm");
}

TEST_F(EditorParties, WhatElseWasTypedStaysUnsavedWhoeverIsChosen)
{
    add_customers("K");
    auto& document = editor_->document();
    editor_->new_document("INVOICE");
    choose("customer", "Müller GmbH · Kiel");
    document.change_form([](sales::EditorForm& form) {
        form.doc_number = "RE-1";
        form.positions.front().description = "Anstrich";
    });
    ASSERT_TRUE(editor_->save());
    // Saved with Kiel, the invoice differs from its stored state with Ulm and equals it again with
    // Kiel. The mark follows from comparing the two and not from the mere fact that something was
    // chosen.
    for (const char* city : {"Ulm", "Kiel"}) {
        choose("customer", QString("Müller GmbH · ") + city);
        EXPECT_EQ(document.has_unsaved_changes(), city == std::string("Ulm"));
    }
    document.change_form([](sales::EditorForm& form) { form.doc_thread_id = "Umbau"; });
    // Chooses the customer who is there already. This may neither reset the other change nor hide
    // that it is unsaved.
    choose("customer", "Müller GmbH · Kiel");
    EXPECT_TRUE(document.has_unsaved_changes());
    EXPECT_EQ(document.form().doc_thread_id, "Umbau");
}

// He may have no number, or keep that of his predecessor until he gets his own.
TEST_F(EditorParties, ADraftKeepsItsCustomerWhileAnotherIsTypedOverHim)
{
    auto& document = editor_->document();
    for (const char* number : {"", "K1"}) {
        const auto type = [&](const char* field, const char* text) {
            child<QLineEdit>(*master_data_, field)->setText(text);
        };
        parties::Customers(*app_.store)
            .upsert_customer(
                {.customer_number = number, .name = "Krüger", .city = "Kiel", .endpoint_id = "a@b.de"});
        editor_->new_document("INVOICE");
        select_customer(document, {.number = number, .name = "Krüger"});
        type("buyer_street", "Baustelle 1"); // for this document alone
        document.change_form([&](sales::EditorForm& form) {
            form.doc_number = std::string("RE-") + number;
            form.positions.front().description = "Anstrich";
        });
        ASSERT_TRUE(editor_->save());
        // Includes the street that belongs to this document alone, so a refusal has to restore
        // more than the stored record of the customer.
        const auto saved = document.parties().buyer;

        // Refuses first and agrees in the second round, so one draft goes through both answers.
        for (const char* answer : {"message_cancel", "message_ok"}) {
            type("buyer_name", "Neumann");
            type("buyer_endpoint_id", "c@d.de");
            if (*number)
                type("customer_number", "K2");
            // With a number, typing K2 shows that a different person is meant, and the document
            // stays with Krüger at once. Without one, the typed name may still be a correction of
            // his, so the document follows it until he is saved and the question is asked.
            EXPECT_EQ(document.parties().buyer.name, *number ? "Krüger" : "Neumann") << number;
            const auto said = answer_dialogs(
                [&] { child<QAbstractButton>(*master_data_, "save_customer")->click(); }, answer);
            if (*number) // he stands beside the document, and is chosen for it when he is wanted
                break;
            EXPECT_NE(said.find("geht an Krüger. Soll sie an Neumann gehen?"), std::string::npos) << said;
            if (answer == std::string("message_cancel")) {
                // The refusal restores the whole buyer and his reference, and the draft counts as
                // saved again.
                EXPECT_EQ(document.parties().buyer, saved);
                EXPECT_EQ(document.form().buyer_ref, "a@b.de");
                EXPECT_FALSE(document.has_unsaved_changes());
                // Brings the form up again so that the second round can type into it.
                master_data_->show_customer_form();
            }
        }
        EXPECT_EQ(document.parties().buyer.name, *number ? "Krüger" : "Neumann");
        EXPECT_EQ(document.form().buyer_ref, *number ? "a@b.de" : "c@d.de");
        EXPECT_EQ(document.has_unsaved_changes(), !*number);
        // Neumann is stored once, also where the button was pressed in two rounds.
        EXPECT_EQ(parties::Customers(*app_.store).find_namesakes("Neumann").size(), 1u);
        // The next round adds a Krüger of its own, who must not meet this one.
        app_.store->conn().exec("DELETE FROM customers");
    }
}

TEST_F(EditorParties, ADraftKeepsTheNewAddressOfItsCustomerWhenAnotherIsTypedOverHim)
{
    parties::Customers(*app_.store).upsert_customer({.name = "Krüger", .street = "Alt", .city = "Kiel"});
    auto& document = editor_->document();
    editor_->new_document("INVOICE");
    select_customer(document, {.name = "Krüger"});
    document.change_form([](sales::EditorForm& form) {
        form.doc_number = "RE-1";
        form.positions.front().description = "Anstrich";
    });
    ASSERT_TRUE(editor_->save());
    // The street is saved first and belongs to Krüger, so the draft takes it. Then Neumann is
    // typed over him and refused, and the draft must go back to Krüger with the new street and not
    // to the state of its last save, which still has "Alt".
    for (const auto& [field, text] : {std::pair("buyer_street", "Neu"), std::pair("buyer_name", "Neumann")}) {
        child<QLineEdit>(*master_data_, field)->setText(text);
        answer_dialogs(
            [&] { child<QAbstractButton>(*master_data_, "save_customer")->click(); }, "message_cancel");
        EXPECT_EQ(document.parties().buyer.name, "Krüger");
        EXPECT_EQ(document.parties().buyer.street, "Neu") << field;
        EXPECT_TRUE(document.has_unsaved_changes()) << field;
    }
}

TEST_F(EditorParties, ADraftFollowsItsCompanyToANewNameAndToNoOtherCompany)
{
    const parties::Companies companies(*app_.store);
    auto& document = editor_->document();
    editor_->new_document("INVOICE");
    choose("company", "Nord GmbH");
    document.change_form([](sales::EditorForm& form) {
        form.payment_creditor_id = "DE98ZZZ";
        form.doc_number = "RE-1";
        form.positions.front().description = "Anstrich";
    });
    ASSERT_TRUE(editor_->save());
    // Types a company name, saves it and answers the question whether it is the same company under
    // a new name.
    const auto save_as = [&](const char* name, const char* answer) {
        child<QLineEdit>(*master_data_, "f_name")->setText(name);
        return answer_dialogs(
            [&] { child<QAbstractButton>(*master_data_, "save_company")->click(); }, answer);
    };
    // Refused, so West GmbH is stored as a third company beside Nord and Süd, and the draft stays
    // as it was.
    EXPECT_NE(save_as("West GmbH", "message_cancel").find("Heißt „Nord GmbH“ jetzt „West GmbH“?"),
        std::string::npos);
    EXPECT_EQ(document.parties().company.name, "Nord GmbH");
    EXPECT_EQ(document.form().payment_account_holder, "Nord GmbH");
    EXPECT_FALSE(document.has_unsaved_changes());
    EXPECT_EQ(companies.list_companies().size(), 3u);

    master_data_->show_company_form();
    // A preset of the same company under another name. It was never chosen, so it may not become
    // the draft's seller profile just because its company is renamed.
    write_suppliers({{{"profile_name", "Haupt"}, {"name", "Nord GmbH"}}});
    save_as("Nord AG", "message_ok");
    EXPECT_EQ(document.parties().company.name, "Nord AG");
    EXPECT_EQ(document.parties().seller_profile, "Nord AG") << "it was not chosen from the presets";
    write_suppliers({});
    // Still three: the rename changed the record of Nord GmbH and did not add a fourth.
    EXPECT_EQ(companies.list_companies().size(), 3u);
    // Renaming does not touch what is stored, so the saved draft still has the old name and can be
    // opened with it.
    const auto stored = *repository_->load_document("INVOICE", "RE-1");
    EXPECT_EQ(text_at(stored, "seller.name"), "Nord GmbH");
    ASSERT_TRUE(editor_->open_snapshot(stored));
    // Gives the form something to save besides the name.
    child<QLineEdit>(*master_data_, "f_phone")->setText("0461");
    save_as("Nord GmbH", "message_ok");
    EXPECT_EQ(document.parties().seller_profile, "Nord GmbH") << "as it is written in the draft";
    // Nord AG is the company that the draft knows as Nord GmbH. The creditor id, which was entered
    // in the document alone, therefore has to outlast the change.
    choose("company", "Nord AG"); // who is told of the new name takes it over
    EXPECT_EQ(document.parties().company.name, "Nord AG");
    EXPECT_EQ(document.form().payment_creditor_id, "DE98ZZZ") << "it is the same company";
}

TEST_F(EditorParties, LeavingTheListKeepsABuyerWhoseNameIsStillMissing)
{
    editor_->new_document("INVOICE");
    child<QLineEdit>(*master_data_, "buyer_city")->setText("Kiel");
    child<QLineEdit>(*master_data_, "customer_number")->setText("K1");
    // Sent when the user leaves the list. Its text is empty because the buyer has no name yet, and
    // that must not be read as the choice of no customer.
    emit child<QComboBox>(*editor_, "customer")->lineEdit()->editingFinished();
    EXPECT_EQ(buyer_city(), "Kiel");
}

TEST_F(EditorParties, ADraftHasNoRateYetWhenItsCompanyStopsBeingASmallBusiness)
{
    editor_->new_document("INVOICE");
    auto* small_business = child<QAbstractButton>(*master_data_, "f_small_business");
    const auto& position = editor_->document().form().positions.front();
    small_business->click();
    // The tab passes the change on with a delay, so the test waits for the rate to arrive.
    ASSERT_TRUE(QTest::qWaitFor([&] { return position.tax_rate == 0.0; }));
    small_business->click();
    // An empty rate is not the same as 0.0: zero is a rate, while empty means that none has been
    // chosen. The rate from before is not guessed.
    EXPECT_EQ(position.tax_rate, std::nullopt) << "the user has to say which";
}

TEST_F(EditorParties, AnOfferMadeOfACorrectionShowsTheTaxThatItWillHave)
{
    child<QAbstractButton>(*master_data_, "f_small_business")->click();
    editor_->new_document("INVOICE");
    editor_->document().change_form([](sales::EditorForm& form) {
        // Sets the document against its company, which is a small business. The correction may
        // keep its 19 percent, but an offer made of it follows the company and goes to 0.0.
        form.small_business = false; // as the invoice that it corrects
        form.positions.front().tax_rate = 19.0;
    });
    // Lets updates of the new document run out first, so they cannot be mistaken for the effect of
    // the change of type.
    QTest::qWait(1);
    editor_->document().change_doc_type("OFFER");
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return editor_->document().form().positions.front().tax_rate == 0.0; }, 500));
}

// By each road that leads from one customer to another.
TEST_F(EditorParties, NothingOfOneCustomerIsLeftInAnothersDocument)
{
    for (const char* name : {"Meier", "Schulze"})
        parties::Customers(*app_.store)
            .upsert_customer({.customer_number = std::string("K-") + name, .name = name});
    // Chooses by number and refuses what is asked, so neither files nor links of the previous
    // customer are kept by consent.
    const auto choose_customer = [&](const char* name) {
        return ui::test::accept_messages(
            [&] { select_customer(editor_->document(), {.number = std::string("K-") + name}); },
            "message_cancel"); // his files do not stay
    };
    // Looks for "Meier" in the whole snapshot, which catches his name, his number and each text
    // that was marked with it, wherever they are kept.
    const auto expect_nothing_of_meier = [&](const char* road) {
        auto& document = editor_->document();
        EXPECT_EQ(document.parties().buyer.name, "Schulze") << road;
        // A fixed number replaces the one made from the customer, and the last step of the test
        // loads the document by it.
        document.change_form([](sales::EditorForm& form) { form.doc_number = "1"; });
        const auto snapshot = document.build_document().snapshot.dump();
        EXPECT_EQ(snapshot.find("Meier"), std::string::npos) << road;
        EXPECT_TRUE(document.form().workflow_link_context.empty()) << road;
    };

    editor_->new_document("OC");
    choose_customer("Meier");
    // Marks each text that belongs to the customer or the job through the same list that the form
    // uses, so a field added there is tested without a change here. The values that are no plain
    // text follow by hand.
    editor_->document().change_form([](sales::EditorForm& form) {
        for (const auto owner : {sales::Owner::customer, sales::Owner::job})
            sales::for_each_value(owner, [&](auto member) { form.*member = "von Meier"; });
        form.invoice_preceding_date = "2026-01-07";
        form.payment_method = "59 - SEPA-Lastschrift";
        form.attachments_list = Json::array({"Meier.pdf"});
        form.prepay_rows = {{.description = "Anzahlung Meier"}};
        form.doc_number = "AB-7";
    });
    ASSERT_TRUE(editor_->save());
    // Stored order and preset are both full of Meier and feed the roads below.
    const auto stored = *repository_->load_document("OC", "AB-7");
    const auto preset = sales::collect_preset_data(editor_->document().form(), editor_->document().parties());
    sales::PresetFolder(get_preset_dir(PresetKind::oc)).write("Auftrag", preset);

    EXPECT_NE(choose_customer("Schulze").find("Meier.pdf"), std::string::npos) << "asked before they stay";
    expect_nothing_of_meier("another customer");
    // Going back to Meier restores what was removed with him, so a wrong choice costs nothing.
    choose_customer("Meier");
    EXPECT_EQ(editor_->document().form().po_ref, "von Meier") << "it was the right one";

    ASSERT_TRUE(editor_->open_draft(sales::SalesRepository::build_template_from_snapshot(stored)));
    choose_customer("Schulze");
    // The number of the template is made anew for the new customer: K-Schulze appears in it as
    // KSCHULZE.
    EXPECT_NE(editor_->document().form().doc_number.find("KSCHULZE"), std::string::npos)
        << editor_->document().form().doc_number;
    expect_nothing_of_meier("template");
    ASSERT_TRUE(editor_->open_draft(sales::build_follow_up(stored, {"OC", "AB-7", "INVOICE"})));
    choose_customer("Schulze");
    expect_nothing_of_meier("follow-up");
    ASSERT_TRUE(editor_->open_draft(sales::SalesRepository::build_template_from_snapshot(stored)));
    choose_customer("Schulze");
    // The preset brings Meier back into a document that had already gone to Schulze, so the
    // following choice has to remove him once more.
    ui::test::accept_messages([&] { load_preset(editor_->document(), "Auftrag"); });
    EXPECT_NE(editor_->document().form().doc_number.find("KMEIER"), std::string::npos) << "his preset";
    choose_customer("Schulze");
    expect_nothing_of_meier("preset");
    // Saves the cleaned document and follows it up, because something hidden in its links could
    // bring Meier back one document later.
    ASSERT_TRUE(editor_->save());
    const auto copy = *repository_->load_document("OC", "1");
    ASSERT_TRUE(editor_->open_draft(sales::build_follow_up(copy, {"OC", "1", "INVOICE"})));
    EXPECT_EQ(editor_->document().build_document().snapshot.dump().find("Meier"), std::string::npos);
}

TEST_F(EditorParties, AnOrderStaysBilledWhoeverPays)
{
    const auto add = [&](const char* number, const char* name) {
        parties::Customers(*app_.store)
            .upsert_customer({.customer_number = number,
                .name = name,
                .street = "Am Wall",
                .city = "Kiel",
                .department = "Einkauf"});
    };
    add("K-1", "Meier");
    // Equal to K-1 in all but the number, so the invoice may go to either without a question.
    add("K-2", "Meier"); // stored twice
    add("K-3", "Versicherung");
    const auto choose_customer = [&](const char* number, const char* answer = "message_ok") {
        return ui::test::accept_messages(
            [&] { select_customer(editor_->document(), {.number = number}); }, answer);
    };
    const auto order = [&] { return editor_->document().form().source_oc; };
    editor_->new_document("OC");
    choose_customer("K-1");
    editor_->document().change_form([](sales::EditorForm& form) { form.doc_number = "AB-7"; });
    ASSERT_TRUE(editor_->save());
    const auto confirmation = *repository_->load_document("OC", "AB-7");
    ASSERT_TRUE(editor_->open_draft(sales::build_follow_up(confirmation, {"OC", "AB-7", "INVOICE"})));

    // Somebody else pays for the order. The question names the order and who placed it, and
    // agreeing keeps the invoice linked to it.
    EXPECT_NE(choose_customer("K-3").find("zum Auftrag AB-7 von Meier · Einkauf"), std::string::npos);
    EXPECT_EQ(order(), "AB-7");
    for (const char* orderer : {"K-1", "K-2"})
        EXPECT_EQ(choose_customer(orderer), "");
    // Refusing cuts the link, but it is remembered for the one who ordered and returns with him
    // below.
    choose_customer("K-3", "message_cancel");
    EXPECT_EQ(order(), "");
    EXPECT_EQ(choose_customer("K-1"), "");
    EXPECT_EQ(order(), "AB-7") << "it comes back with him";
    // An empty number leaves the invoice without a buyer for now, which is no decision about the
    // order and therefore asks nothing.
    EXPECT_EQ(choose_customer(""), "") << "nobody yet";
    EXPECT_NE(choose_customer("K-3"), "");
    ASSERT_TRUE(editor_->save());
    // The agreed answer holds for this payer, also after saving.
    EXPECT_EQ(choose_customer("K-3"), "") << "answered";
    // However often the buyer changed, the order has exactly one link to the invoice.
    EXPECT_EQ(repository_->list_document_links("OC", "AB-7").size(), 1U);
}

TEST_F(EditorParties, WhoHasMarriedAndGotANumberIsStillTheOneOfHerDraft)
{
    parties::Customers customers(*app_.store);
    parties::Customer anna{.name = "Anna Lang", .street = "Weg 1", .city = "Ulm"};
    // The id is kept, so the later save changes this record instead of adding another Anna.
    anna.id = customers.upsert_customer(anna);
    editor_->new_document("OC");
    select_customer(editor_->document(), {.id = anna.id});
    editor_->document().change_form([](sales::EditorForm& form) {
        form.doc_number = "AB-7";
        form.po_ref = "von ihr";
        form.attachments_list = Json::array({"Plan.pdf"});
    });
    ASSERT_TRUE(editor_->save());
    // Name, number and city all change, while the stored draft still says Anna Lang of Ulm without
    // a number. None of these can show that she is the same person, so the record itself has to.
    anna.name = "Anna Meier";
    anna.customer_number = "K-1";
    anna.city = "Kiel";
    customers.upsert_customer(anna);
    ASSERT_TRUE(editor_->open_snapshot(*repository_->load_document("OC", "AB-7")));
    // No question about Plan.pdf may come, and her order reference stays, because the customer has
    // not changed. Only her data is brought up to date.
    EXPECT_EQ(
        ui::test::accept_messages([&] { select_customer(editor_->document(), {.number = "K-1"}); }), "");
    EXPECT_EQ(buyer_city(), "Kiel");
    EXPECT_EQ(editor_->document().form().po_ref, "von ihr");
}

// He was the wrong one, but the money has come.
TEST_F(EditorParties, DownPaymentsGoOrStayAsTheUserSaysWhenTheCustomerIsCorrected)
{
    for (const char* name : {"Meier", "Schulze"})
        parties::Customers(*app_.store).upsert_customer({.customer_number = name, .name = name});
    const std::vector<sales::PrepaymentRow> paid
        = {{.invoice_reference = "AR-1", .amount_gross = "1190", .currency = "EUR"}};
    const auto choose_customer = [&](const char* name, const char* answer) {
        return ui::test::accept_messages(
            [&] { select_customer(editor_->document(), {.number = name}); }, answer);
    };
    // Both kinds of invoice have to treat money that was paid in the same way.
    for (const auto* variant : {"STANDARD", "CORRECTION_INVOICE"}) {
        editor_->new_document("INVOICE");
        choose_customer("Meier", "message_ok");
        editor_->document().change_form([&](sales::EditorForm& form) {
            form.invoice_variant = variant;
            form.prepay_rows = paid;
        });
        const auto said = choose_customer("Schulze", "message_ok");
        EXPECT_NE(said.find("Abschläge behalten?"), std::string::npos) << said;
        // The question lists each payment readably: the stored "1190" is shown as 1.190,00.
        EXPECT_NE(said.find("AR-1 1.190,00 EUR"), std::string::npos) << said;
        EXPECT_EQ(editor_->document().form().prepay_rows, paid) << variant;
        // Refused on the way to Meier, the payments stay behind with Schulze. Returning to him
        // brings them back, even though the answer is again a refusal.
        choose_customer("Meier", "message_cancel");
        EXPECT_TRUE(editor_->document().form().prepay_rows.empty()) << variant;
        choose_customer("Schulze", "message_cancel");
        EXPECT_EQ(editor_->document().form().prepay_rows, paid) << "they come back with him";
        editor_->document().close();
    }
    editor_->new_document("OFFER");
    choose_customer("Meier", "message_ok");
    // In an offer the same rows are only planned, so they move on to the next customer without a
    // question.
    editor_->document().change_form([&](sales::EditorForm& form) { form.prepay_rows = paid; });
    EXPECT_EQ(choose_customer("Schulze", "message_ok"), "") << "a plan is nobody's money";
    EXPECT_EQ(editor_->document().form().prepay_rows, paid);
}
