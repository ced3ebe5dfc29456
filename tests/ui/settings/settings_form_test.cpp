/*
 * Checks the way from stored settings to the text in a settings form, and from edited text back to
 * changes. A test prepares a StoredSettings, which holds the settings file and a second table of
 * values, and loads it into a SettingsRecord. It then writes into form() and compares what
 * fault(), take_changes(), reset() or datev_block() give. Changes come separately for file and
 * table, so each place can be checked alone.
 */
#include "ui/settings/settings_form.h"

#include "exports/datev/preflight.h"
#include "foundation/json_access.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::ui {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// The state that every test here starts from. Defaults alone might not do: a DATEV value that the
// card shows and the file lacks is reported as a change, even when nobody has typed. So the block
// is stored as the record itself would write it.
StoredSettings stored()
{
    StoredSettings stored;
    stored.file = default_settings();
    stored.table = Json::object();
    SettingsRecord shown;
    shown.load(stored);
    set_path(stored.file, "datev.extf700", shown.datev_block(stored.file));
    return stored;
}

TEST(SettingsForm, OnlyWhatWasChangedIsStored)
{
    SettingsRecord record;
    record.load(stored());
    EXPECT_TRUE(record.take_changes(stored()).empty());
    record.form().due_days = " 30 ";
    const auto changes = record.take_changes(stored());
    // The blanks around 30 are dropped, and the value goes out in two shapes: a number for the
    // file, text for the table.
    EXPECT_THAT(changes.file, ElementsAre(Pair("due_days", Json(30))));
    EXPECT_THAT(changes.table, ElementsAre(Pair("due_days", "30")));
    // From here the record takes 30 as stored. stored() is built anew and still has the old term,
    // yet nothing may be left to report.
    record.mark_stored(changes);
    EXPECT_TRUE(record.take_changes(stored()).empty());
}

TEST(SettingsForm, WhatOthersStoreShowsUnlessTheUserHasTyped)
{
    SettingsRecord record;
    record.load(stored());
    record.form().due_days = "30";
    auto later = stored();
    set_path(later.file, "pdf.accent_color", "#112233");
    later.table["due_days"] = "20";
    // A plain load renews the fields that the user has not touched: the colour comes in, while the
    // typed 30 stays although the table now says 20. With true as second argument the typed text
    // goes as well.
    record.load(later);
    EXPECT_EQ(record.form().accent, "#112233");
    EXPECT_EQ(record.form().due_days, "30");
    record.load(later, true);
    EXPECT_EQ(record.form().due_days, "20") << "it was typed for another database";
}

TEST(SettingsForm, AValueThatMayNotBeIsNamed)
{
    // Each row names a field by a pointer to member, the text typed into it and the path that
    // fault() must give. A term of 0 or none at all passes and -1 does not; the account lengths 3
    // and 9 are both out of range. A rate may have a comma, as in 4,5, but 8.400 is refused as an
    // account.
    const struct {
        std::string SettingsForm::*field;
        const char* typed;
        const char* path; // of the fault; empty when there is none
    } cases[] = {{&SettingsForm::due_days, "0", ""}, {&SettingsForm::due_days, "", ""},
        {&SettingsForm::due_days, "-1", "due_days"}, {&SettingsForm::due_days, "bald", "due_days"},
        {&SettingsForm::account_length, "3", "datev.extf700.account_length"},
        {&SettingsForm::account_length, "9", "datev.extf700.account_length"},
        {&SettingsForm::debtor_start, "0", "datev.extf700.debtor_start_number"},
        {&SettingsForm::revenue_19, "8.400", "datev.extf700.revenue_accounts_by_vat/19.0"},
        {&SettingsForm::revenue_7, "", ""}, {&SettingsForm::dunning_account, " 8405 ", ""},
        {&SettingsForm::accent, "#12", "pdf.accent_color"}, {&SettingsForm::accent, "#a1B2c3", ""},
        {&SettingsForm::interest_rate, "4,5", ""},
        {&SettingsForm::interest_rate, "viel", "dunning.defaults.dunning_interest_default_rate_pa"}};
    for (const auto& [field, typed, path] : cases) {
        SettingsRecord record;
        record.load(stored());
        record.form().*field = typed;
        const auto fault = record.fault();
        EXPECT_EQ(fault ? fault->path : "", path) << typed;
    }
    SettingsRecord record;
    record.load(stored());
    record.form().dunning[1].fee = "-3";
    EXPECT_EQ(record.fault()->path, "dunning.defaults.dunning_fee_stage2");

    auto older = stored();
    older.file["pdf"]["accent_color"] = "#12";
    // The typed -3 outlives this load, so the fee has to be corrected before fault() can be empty.
    // The bad colour came with the file and was not typed, so it is no fault.
    record.load(older);
    record.form().dunning[1].fee = "3";
    EXPECT_FALSE(record.fault());
    EXPECT_EQ(record.take_changes(older).file.size(), 1u) << "the old colour is not stored anew";
}

TEST(SettingsForm, AmountsAndAccountsAreStoredUnderTheirOwnKeys)
{
    auto before = stored();
    set_path(before.file, "datev.extf700.revenue_accounts_by_vat", {{"16.0", "8340"}, {"19.0", "8400"}});
    SettingsRecord record;
    record.load(before);
    EXPECT_EQ(record.form().dunning[0].fee, "0.0");
    EXPECT_EQ(record.form().revenue_7, "8300") << "missing in the file";
    record.form().dunning[0].fee = "2,5";
    record.form().revenue_19 = "4400";
    record.form().debtor_start = "1500000";
    const auto changes = record.take_changes(before);
    const std::map<std::string, Json> file(changes.file.begin(), changes.file.end());
    EXPECT_EQ(file.at("dunning.defaults.dunning_fee_stage1"), 2.5);
    // The accounts are stored as one object, not rate by rate. A change to 19.0 therefore has to
    // write 16.0 back as it was, and it adds 7.0 and 0.0.
    EXPECT_EQ(file.at("datev.extf700.revenue_accounts_by_vat"),
        Json({{"16.0", "8340"}, {"19.0", "4400"}, {"7.0", "8300"}, {"0.0", "8120"}}));
    EXPECT_EQ(file.at("datev_debtor_base"), "1500000") << "the older value follows";
    EXPECT_EQ(file.size(), 4u);
}

TEST(SettingsForm, WhatTheDatevCardShowsIsStored)
{
    auto before = stored();
    before.file["datev"]["extf700"].erase("dunning_fee_account");
    SettingsRecord record;
    record.load(before);
    EXPECT_EQ(record.form().dunning_account, "840500");
    EXPECT_THAT(record.take_changes(before).file,
        ElementsAre(Pair("datev.extf700.dunning_fee_account", Json("840500"))));
}

// Two readers must treat an empty text alike: the record that fills the card, and DatevSettings,
// which reads the file without the record. If their fallbacks drifted apart, an export would use
// other values than the card shows.
TEST(SettingsForm, TheDatevExportReadsAnEmptyFieldAsTheCardShowsIt)
{
    auto emptied = stored();
    auto& block = emptied.file["datev"]["extf700"];
    for (const auto* key : {"account_length", "encoding_mode", "debtor_start_number", "belegdatum_format",
             "belegfeld1_maxlen", "belegfeld1_strategy", "dunning_fee_account"})
        block[key] = "";
    SettingsRecord record;
    record.load(emptied);
    const auto& form = record.form();
    const exports::DatevSettings read(emptied.file);
    EXPECT_EQ(form.dunning_account, "840500");
    EXPECT_EQ(read.dunning_fee_account, form.dunning_account);
    EXPECT_EQ(std::to_string(read.account_length), form.account_length);
    EXPECT_EQ(read.encoding_mode, exports::normalize_datev_encoding_mode(form.encoding));
    EXPECT_EQ(std::to_string(read.debtor_start_number), form.debtor_start);
    EXPECT_EQ(read.belegdatum_format, form.date_format);
    EXPECT_EQ(std::to_string(read.belegfeld1_maxlen), form.field1_length);
    EXPECT_EQ(read.belegfeld1_strategy, form.overflow);
}

TEST(SettingsForm, ATeamSharesNoFolders)
{
    auto shared = stored();
    shared.is_shared = true;
    shared.file["default_export_dir"] = "/mine";
    // With a shared database the folder in the table is passed over on loading, and a new one is
    // not written there either. Otherwise one workstation would set the path for the others.
    shared.table["default_export_dir"] = "/theirs";
    SettingsRecord record;
    record.load(shared);
    EXPECT_EQ(record.form().export_folder, "/mine");
    record.form().export_folder = "/new";
    const auto changes = record.take_changes(shared);
    EXPECT_THAT(changes.table, IsEmpty());
    EXPECT_THAT(changes.file, ElementsAre(Pair("default_export_dir", Json("/new"))));
}

TEST(SettingsForm, AResetLeavesDunningAlone)
{
    auto before = stored();
    before.table["due_days"] = "30";
    set_path(before.file, "datev.extf700.advisor_number", "4711");
    set_path(before.file, "dunning.defaults.dunning_fee_stage1", 5);
    set_path(before.file, "datev.extf700.export_dunning", true);
    set_path(before.file, "datev.extf700.dunning_fee_account", "4830");
    SettingsRecord record;
    record.load(before);
    const auto changes = record.reset(before);
    EXPECT_EQ(record.form().due_days, "14");
    EXPECT_EQ(record.form().advisor_number, "");
    EXPECT_EQ(record.form().dunning[0].fee, "5.0");
    EXPECT_EQ(changes.table.at("due_days"), "14");
    EXPECT_EQ(changes.table.at("datev_profile"), "");
    const std::map<std::string, Json> file(changes.file.begin(), changes.file.end());
    // A reset hands over the whole block under one key, so it has to carry the dunning entries
    // along from the old file. Storing it would wipe them otherwise.
    const auto& block = file.at("datev.extf700");
    EXPECT_EQ(block["advisor_number"], "");
    EXPECT_EQ(block["belegfeld1_maxlen"], 12);
    EXPECT_EQ(block["export_dunning"], true);
    EXPECT_EQ(block["dunning_fee_account"], "4830");
    EXPECT_EQ(record.form().dunning_account, "4830");
    EXPECT_FALSE(file.contains("shared_db"));
}

TEST(SettingsForm, TheDatevBlockIsWholeWhateverIsTyped)
{
    SettingsRecord record;
    record.load(stored());
    record.form().account_length = "acht";
    record.form().dunning_flat[1] = "7,5";
    // The block can be built while the form holds nonsense: "acht" is no number and the length
    // falls back to 8, while "7,5" is read as 7.5.
    const auto block = record.datev_block(default_settings());
    EXPECT_EQ(block["account_length"], 8);
    EXPECT_EQ(block["dunning_fee_stage2"], 7.5);
    EXPECT_EQ(block["vat_keys_by_vat"]["19.0"], "S0");
    EXPECT_EQ(block["revenue_accounts_by_vat"]["0.0"], "8120");
    EXPECT_EQ(block.size(), 19u);
}

}
}
