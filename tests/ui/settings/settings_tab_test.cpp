/*
 * Drives the settings page the way a user does: fields are filled in and buttons clicked by object
 * name, and messages are answered by accept_messages, which returns their text. Afterwards the
 * tests read the settings file, the database of FakeApp and the fields themselves. The fixture
 * swaps in a TeamCard of its own, so that a test can block a save and count how often the card was
 * asked to store. Assistants and other workstations are imitated by writing to the stores behind
 * the tab's back.
 */
#include "ui/editor/answers.h"
#include "ui/shell/fake_app.h"

#include "database/schema_gate.h"
#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "ui/settings/settings_tab.h"
#include "ui/widgets/look/controls.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>
#include <QTabBar>

#ifdef __linux__
#include <sys/inotify.h>
#include <unistd.h>
#endif

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::accept_messages;
using orvedo::ui::test::child;

namespace {

// A card whose verdict the test decides. An empty fault lets a save pass, and a text in it blocks
// the save and is shown to the user.
class TeamCard final : public SettingsCard {
public:
    TeamCard() : SettingsCard("Team") { }
    void load() override { ++loads; }
    QString problem() const override { return fault; }
    QString store() override
    {
        ++stores;
        return "Der Modus wird umgeschaltet.";
    }

    QString fault;
    int loads = 0;
    int stores = 0;
};

class SettingsTabTest : public ui::test::WidgetTest {
protected:
    SettingsTabTest()
        : app_(data_.root() / "test.db"), tab_(app_, {[this](AppContext&) { return team_ = new TeamCard; }})
    {
        tab_.resize(1200, 800);
        tab_.show();
    }

    std::string save()
    {
        return accept_messages([this] { child<QAbstractButton>(tab_, "save_settings")->click(); });
    }
    void type(const char* field, const char* text) { child<QLineEdit>(tab_, field)->setText(text); }
    // Opens the store anew for each look, so that the result does not hang on what an earlier
    // object has read.
    Json stored() const { return SettingsStore(get_config_path()).get_all_settings(); }

    ui::test::FakeApp app_;
    // Must stay above tab_: members are initialized in this order, and the factory given to tab_
    // assigns team_. Declared below it, the nullptr would be written last and could wipe out the
    // pointer.
    TeamCard* team_ = nullptr;
    SettingsTab tab_;
};

}

TEST_F(SettingsTabTest, SavingChangesOneValueInFileAndDatabase)
{
    auto expected = stored();
    // Written after the tab was built, so the tab has not seen it. A save that wrote back all it
    // had once loaded would undo this.
    SettingsStore(get_config_path()).set_shared_db_settings(true, "/share/team.db", 5, SHARED_TEAM);
    expected = stored();
    expected["due_days"] = 30;
    type("due_days", "30");
    EXPECT_NE(save().find("erfolgreich übernommen"), std::string::npos);
    // Taken over from the result, because saving fills in DATEV values. The comparison below
    // therefore says nothing about this block.
    expected["datev"] = stored()["datev"]; // completed by what its card shows
    EXPECT_EQ(stored(), expected) << "what an assistant stored meanwhile is still there";
    EXPECT_EQ(app_.store->get(settings::DUE_DAYS), 30);
    EXPECT_EQ(team_->stores, 1);
}

TEST_F(SettingsTabTest, NothingIsStoredUntilAllIsGood)
{
    type("due_days", "30");
    team_->fault = "Bitte Shared-DB zuerst vorbereiten.";
    // The typed term is fine by itself, but a fault in one card holds back the whole save. The
    // second attempt turns it round: the team card is content and a field is wrong, and still
    // neither the database nor the card gets anything.
    EXPECT_NE(save().find("Bitte Shared-DB"), std::string::npos);
    team_->fault.clear();
    type("datev.extf700.account_length", "3");
    EXPECT_NE(save().find("Sachkontenlänge muss zwischen 4 und 8 liegen"), std::string::npos);
    auto* length = child<QLineEdit>(tab_, "datev.extf700.account_length");
    EXPECT_TRUE(is_invalid(length));
    EXPECT_TRUE(length->isVisible()) << "its card was folded";
    EXPECT_EQ(app_.store->get(settings::DUE_DAYS), 14);
    EXPECT_EQ(team_->stores, 0);
}

TEST_F(SettingsTabTest, AReaderOfATeamDatabaseChangesOnlyHisOwnSettings)
{
    app_.writable = false;
    tab_.show_settings(SettingsPlace::pdf);
    type("due_days", "30");
    type("pdf.accent_color", "#112233");
    EXPECT_EQ(app_.pdf_choices().accent, "#112233") << "it holds for the next export already";
    EXPECT_NE(save().find("nur gelesen"), std::string::npos);
    // The save is split by ownership. The colour belongs to this workstation and reaches the file,
    // while the payment term belongs to the team and goes neither to the file nor to the database.
    // It stays in its field, though, so the typing is not lost.
    EXPECT_EQ(text_at(stored(), "pdf.accent_color"), "#112233");
    EXPECT_FALSE(stored().contains("due_days"));
    EXPECT_EQ(app_.store->get(settings::DUE_DAYS), 14);
    EXPECT_EQ(child<QLineEdit>(tab_, "due_days")->text(), "30");
    EXPECT_EQ(team_->stores, 0) << "it would ask again and again whether to save them";
}

// The right to write comes with a new binding, and in a checkout with another file.
TEST_F(SettingsTabTest, TypedSettingsStayUntilAnotherDatabaseIsBound)
{
    app_.team.shared_db_enabled = true;
    app_.team.shared_db_path = "/share/team.db";
    SettingsTab tab(app_);
    auto* due_days = child<QLineEdit>(tab, "due_days");
    due_days->setText("30");
    const auto working = std::make_shared<database::SQLiteStore>(data_.scratch() / "working.db");
    // Another file is bound, but shared_db_path is unchanged, so it counts as the same team
    // database and the typed 30 survives. The save that follows must reach the new store.
    app_.repositories().rebind(working, nullptr);
    tab.on_runtime_repo_rebind();
    EXPECT_EQ(due_days->text(), "30");
    accept_messages([&] { tab.save_settings(); });
    EXPECT_EQ(working->get(settings::DUE_DAYS), 30);

    due_days->setText("40");
    // Answering no gives up the typed 40, and the next rebind shows the stored 30 again although
    // the path is still the same.
    accept_messages([&] { EXPECT_TRUE(tab.confirm_leaving("Abmelden")); }, "message_no");
    tab.on_runtime_repo_rebind();
    EXPECT_EQ(due_days->text(), "30") << "the next user would save it";
    due_days->setText("40");
    // Nobody was asked this time. The new path alone makes it another database, and that is enough
    // to drop what was typed.
    app_.team.shared_db_path = "/share/other.db";
    tab.on_runtime_repo_rebind();
    EXPECT_EQ(due_days->text(), "30");
}

TEST_F(SettingsTabTest, AFileThatCannotBeWrittenIsNamed)
{
    const auto file = get_config_path();
    std::filesystem::remove(file);
    std::filesystem::create_directories(file); // in its place, so that writing fails for everybody
    tab_.show_settings(SettingsPlace::pdf);
    type("pdf.accent_color", "#112233");
    EXPECT_NE(save().find("PDF & Darstellung"), std::string::npos);
    EXPECT_EQ(child<QLineEdit>(tab_, "pdf.accent_color")->text(), "#112233");
}

TEST_F(SettingsTabTest, OpeningAnotherPageKeepsWhatIsTyped)
{
    type("due_days", "30");
    tab_.apply_navigation_payload({{"target_subtab", "System"}, {"target_section", "gobd_docs"}});
    EXPECT_TRUE(child(tab_, "gobd_card")->isVisible());
    EXPECT_EQ(child<QTabBar>(tab_, "settings_pages")->currentIndex(), 2);
    tab_.on_tab_activated();
    EXPECT_EQ(child<QLineEdit>(tab_, "due_days")->text(), "30");
    // An unknown page name changes nothing, so the index stays at 2.
    tab_.apply_navigation_payload({{"target_subtab", "Unbekannt"}});
    EXPECT_EQ(child<QTabBar>(tab_, "settings_pages")->currentIndex(), 2);
}

TEST_F(SettingsTabTest, TypedSettingsAreLeftWithAQuestionOnly)
{
    // Merely showing the pages must not count as a change. The check after it runs without
    // accept_messages, so a question there would find nobody to answer it.
    for (const auto place : {SettingsPlace::pdf, SettingsPlace::general})
        tab_.show_settings(place);
    EXPECT_TRUE(tab_.confirm_leaving("Orvedo beenden")); // without a question
    type("due_days", "30");
    accept_messages([this] { EXPECT_TRUE(tab_.confirm_leaving("Orvedo beenden")); });
    EXPECT_EQ(stored()["due_days"], 30);
}

TEST_F(SettingsTabTest, AfterResettingTheFieldsShowWhatHolds)
{
    app_.store->set_settings({{"due_days", "30"}});
    SettingsStore(get_config_path()).set(settings::THEME_ID, "dark");
    tab_.on_tab_activated();
    tab_.show_settings(SettingsPlace::pdf);
    EXPECT_EQ(child<QComboBox>(tab_, "ui_theme")->currentText(), "Dark");
    // As a reader the user can reset his own theme but not the term in the database. The field has
    // to show 30, which still holds, and not the default.
    app_.writable = false; // so the team's payment term stays
    accept_messages([this] { child<QAbstractButton>(tab_, "reset_settings")->click(); });
    EXPECT_EQ(child<QLineEdit>(tab_, "due_days")->text(), "30");
    EXPECT_EQ(child<QComboBox>(tab_, "ui_theme")->currentText(), "Light");
}

TEST_F(SettingsTabTest, TestValuesReplaceNoRealNumberUnasked)
{
    tab_.show_settings(SettingsPlace::datev);
    EXPECT_TRUE(child<QLineEdit>(tab_, "datev.extf700.advisor_number")->isVisible()) << "its card was folded";
    type("datev.extf700.advisor_number", "777777");
    const auto told = accept_messages([this] { child<QAbstractButton>(tab_, "datev_test_values")->click(); });
    EXPECT_NE(told.find("777777"), std::string::npos);
}

TEST_F(SettingsTabTest, TheThemeHoldsWhatWasChangedAndBothResetsEmptyIt)
{
    tab_.show_settings(SettingsPlace::pdf);
    // The click opens a modal dialog and returns only when that is closed. The change is therefore
    // queued beforehand and runs in the dialog's own event loop. Capturing it by reference works
    // because edit does not return before then.
    const auto edit = [this](const std::function<void(QWidget&)>& change) {
        QTimer::singleShot(0, [&change] {
            auto* dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            change(*dialog);
            child<QAbstractButton>(*dialog, "save")->click();
        });
        accept_messages([this] { child<QAbstractButton>(tab_, "edit_pdf_theme")->click(); });
    };
    const auto change_colors = [](QWidget& dialog) {
        child<QLineEdit>(dialog, "color_accent")->setText("#112233");
        child<QLineEdit>(dialog, "color_primary")->setText("#445566");
    };
    edit(change_colors);
    EXPECT_EQ(text_at(stored(), "pdf.accent_color"), "#112233");
    // The dialog splits its colours: the accent goes to its own setting, and the custom theme
    // keeps just the one other colour that was changed.
    EXPECT_EQ(get_path(stored(), "pdf.custom_theme"), Json({{"color_primary", "#445566"}}));
    EXPECT_EQ(child<QLineEdit>(tab_, "pdf.accent_color")->text(), "#112233");

    edit([](QWidget& dialog) { child<QAbstractButton>(dialog, "reset")->click(); });
    EXPECT_TRUE(get_path(stored(), "pdf.custom_theme").is_null());

    edit(change_colors);
    accept_messages([this] { child<QAbstractButton>(tab_, "reset_settings")->click(); });
    EXPECT_TRUE(get_path(stored(), "pdf.custom_theme").is_null());
}

TEST_F(SettingsTabTest, ABackupGoesIntoTheChosenFolderTooAndCountsAsTheOwnOne)
{
    tab_.show_settings(SettingsPlace::gobd);
    const auto folder = data_.scratch() / "Stick";
    // The folder does not exist yet, like a stick that is not plugged in. The first backup must
    // report that without creating it and without counting as confirmed; the second runs once the
    // folder is there.
    type("gobd.backup_path", folder.string().c_str());
    const auto back_up = [this] {
        return accept_messages([this] { child<QAbstractButton>(tab_, "create_backup")->click(); });
    };
    database::ensure_schema(get_db_path());
    EXPECT_THAT(back_up(), testing::HasSubstr("nicht erreichbar")) << "it is not made anew";
    EXPECT_EQ(text_at(stored(), "gobd.last_backup_confirmed"), "");
    std::filesystem::create_directories(folder);
    EXPECT_THAT(back_up(), testing::HasSubstr("Eine zweite Kopie"));
    EXPECT_FALSE(std::filesystem::is_empty(folder));
    EXPECT_NE(text_at(stored(), "gobd.last_backup_confirmed"), "");
}

TEST_F(SettingsTabTest, ACopyBesideTheDataIsNoSecondOne)
{
    database::ensure_schema(get_db_path());
    const auto link = data_.scratch() / "Sicherung";
    std::filesystem::create_directory_symlink(get_db_backup_dir(), link);
    tab_.show_settings(SettingsPlace::gobd);
    const auto press = [this](const char* button) {
        return accept_messages([&] { child<QAbstractButton>(tab_, button)->click(); });
    };
    // The link has another name but leads to the same directory, so comparing the paths as text
    // would let it through. Both buttons have to refuse both spellings.
    for (const auto& folder : {get_db_backup_dir(), link}) {
        type("gobd.backup_path", folder.string().c_str());
        EXPECT_THAT(press("create_backup"), testing::HasSubstr("anderen Datenträger")) << folder;
        EXPECT_THAT(press("confirm_backup"), testing::HasSubstr("anderen Datenträger")) << folder;
    }
    EXPECT_EQ(text_at(stored(), "gobd.last_backup_confirmed"), "");
}

#ifdef __linux__
TEST_F(SettingsTabTest, OneSaveWritesTheFileOnce)
{
    const int watch = inotify_init1(IN_NONBLOCK);
    // Watches the directory, because a file that is replaced by renaming would slip out of a watch
    // on itself. One event stands for a rename into place, the other for writing in place, so
    // either way of saving is counted.
    inotify_add_watch(watch, get_config_path().parent_path().c_str(), IN_MOVED_TO | IN_CLOSE_WRITE);
    tab_.show_settings(SettingsPlace::pdf);
    type("due_days", "30");
    type("datev.extf700.advisor_number", "12345");
    type("pdf.accent_color", "#112233");
    save();
    alignas(inotify_event) char events[4096];
    const auto size = read(watch, events, sizeof events);
    close(watch);
    int writes = 0;
    // The records differ in length: a fixed header, then len bytes for the padded name. With a
    // header of 16 bytes, "settings.json" and its end mark take 14, padded to 16, so the next
    // record starts 32 bytes on. If nothing was written, read gives -1 and the loop does not run.
    for (ssize_t at = 0; at < size;) {
        const auto* event = reinterpret_cast<const inotify_event*>(events + at);
        writes += std::string_view(event->name) == "settings.json";
        at += static_cast<ssize_t>(sizeof(inotify_event) + event->len);
    }
    EXPECT_EQ(writes, 1);
}
#endif
