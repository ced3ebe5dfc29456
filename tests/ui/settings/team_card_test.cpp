/*
 * Checks the card that joins a workstation to a team database or takes it out again. The tests set
 * its checkbox and path field, ask problem() for faults that can be seen without opening anything,
 * and then call store(), which throws when the switch cannot be made. The outcome is read from the
 * settings file.
 */
#include "ui/settings/team_card.h"

#include "foundation/paths.h"
#include "ui/editor/answers.h"
#include "ui/shell/fake_app.h"
#include "ui/widgets/application.h"
#include "ui/widgets/look/qt_text.h"
#include "upkeep/team_database.h"

#include <QCheckBox>
#include <QLineEdit>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

class TeamCardTest : public ui::test::WidgetTest {
protected:
    ui::test::FakeApp app_{data_.scratch() / "local.db"};
};

TEST_F(TeamCardTest, UnchangedItNeverStandsInTheWay)
{
    // The path leads nowhere, and the card must accept that as long as nobody edits it. Otherwise
    // an unreachable share would block the saving of all other settings.
    SettingsStore(get_config_path())
        .set_shared_db_settings(true, "/share/that/is/gone.db", 7, TEAM_CHECKOUT_MODE);
    const auto before = orvedo::test::read_text(get_config_path());
    TeamCard card(app_);
    card.load();
    EXPECT_EQ(card.problem(), "");
    EXPECT_EQ(card.store(), "");
    EXPECT_EQ(orvedo::test::read_text(get_config_path()), before);
}

TEST_F(TeamCardTest, SwitchesOnlyToAPreparedDatabase)
{
    TeamCard card(app_);
    card.load();
    child<QCheckBox>(card, "enabled")->setChecked(true);
    EXPECT_NE(card.problem(), "");
    const auto path = data_.scratch() / "team.db";
    child<QLineEdit>(card, "path")->setText(to_qt(path));
    EXPECT_EQ(card.problem(), "");
    // problem() is content with any path, but store() looks at the database and refuses one that
    // was not prepared.
    EXPECT_THROW(card.store(), std::runtime_error);
    upkeep::prepare_team_database(path);
    std::filesystem::create_directories(get_db_path().parent_path());
    // The copy is a properly prepared database, so it can only be refused for where it lies.
    std::filesystem::copy_file(path, get_db_path(), std::filesystem::copy_options::overwrite_existing);
    child<QLineEdit>(card, "path")->setText(to_qt(get_db_path()));
    EXPECT_THROW(card.store(), upkeep::TeamDatabaseError) << "this workstation's own";
    child<QLineEdit>(card, "path")->setText(to_qt(path));
    EXPECT_NE(card.store(), "");
    const auto stored = SettingsStore(get_config_path()).get_shared_db_settings();
    EXPECT_TRUE(stored.enabled);
    EXPECT_EQ(stored.db_path, path.string());
}

TEST_F(TeamCardTest, LeavesTheTeamOnlyWhenTheUserKnowsWhatIsMissingThen)
{
    SettingsStore settings(get_config_path());
    settings.set_shared_db_settings(true, "/share/team.db", 5, SHARED_TEAM);
    TeamCard card(app_);
    card.load();
    child<QCheckBox>(card, "enabled")->setChecked(false);
    const auto question = ui::test::accept_messages(
        [&] { EXPECT_THROW(card.store(), std::runtime_error); }, "message_cancel");
    EXPECT_NE(question.find("/share/team.db"), question.npos);
    EXPECT_TRUE(settings.get_shared_db_settings().enabled);
    ui::test::accept_messages([&] { card.store(); });
    EXPECT_FALSE(SettingsStore(get_config_path()).get_shared_db_settings().enabled);
}

TEST_F(TeamCardTest, KeepsWhatIsTypedUntilAnAssistantHasDecidedOtherwise)
{
    TeamCard card(app_);
    card.load();
    auto* path = child<QLineEdit>(card, "path");
    path->setText("/share/new.db");
    card.load(); // another database was bound
    EXPECT_EQ(path->text(), "/share/new.db");
    // A changed setting in the file outranks the typed path, while a mere reload, as above, does
    // not.
    SettingsStore(get_config_path()).set_shared_db_settings(true, "/share/joined.db", 5, SHARED_TEAM);
    card.load();
    EXPECT_EQ(path->text(), "/share/joined.db");
}
