#pragma once

#include "finance/dunning/dunning_rules.h"
#include "foundation/settings/settings_store.h"

#include <array>
#include <map>
#include <optional>
#include <span>
#include <string>

// What the tab "Einstellungen" edits, without a widget: one table of fields says where each value stands and
// what it may be.
namespace orvedo::ui {

// The fields as they are typed.
struct SettingsForm {
    std::string due_days;
    std::string export_folder;
    bool default_texts = false;
    bool default_dates = false;

    struct DunningStage {
        std::string fee;
        std::string days;
        std::string intro;
        std::string closing;
    };
    std::array<DunningStage, finance::OWN_STAGES> dunning;
    std::string interest_mode;
    std::string interest_rate;
    bool manual_interest = false;

    std::string advisor_number;
    std::string client_number;
    std::string account_length;
    std::string debtor_start;
    std::string encoding;
    std::string date_format;
    std::string field1_length;
    std::string overflow;
    std::string revenue_19;
    std::string revenue_7;
    std::string revenue_0;
    std::string booking_text;
    std::string document_ref;
    bool export_dunning = false;
    std::string dunning_account;
    std::array<std::string, finance::OWN_STAGES> dunning_flat;
    std::string datev_profile;
    std::string datev_debtor_base;

    std::string pdf_language; // "DE" or "EN"
    std::string pdf_theme; // "Custom", "Standard" or "Corporate"
    std::string accent;
    bool payment_qr = false;
    bool pdfa = false;

    std::string verapdf;
    std::string backup_folder;
};

// What is stored now.
struct StoredSettings {
    Json file = Json::object();
    Json table; // the values that travel with the documents; null without a database
    // Others use the database too: the export folder of this workstation stays in the file.
    bool is_shared = false;
    std::string language = "de"; // of the letters
};

enum class FieldKind {
    text,
    folder,
    whole,
    amount,
    rate,
    account,
    choice,
    language,
    pdf_theme,
    color,
    command,
    letter_text
};

struct SettingsField {
    // A place in the file; behind a slash the member of an object whose keys hold points. Without a point it
    // is also a key of the database's table.
    std::string_view path;
    std::string& (*text)(SettingsForm&) = nullptr; // one of the two
    bool& (*flag)(SettingsForm&) = nullptr;
    FieldKind kind = FieldKind::text;
    int least = 0;
    int most = 0; // 0: no limit
    const char* fault = ""; // what is said about a value that may not be

    bool is_in_table() const { return path.find('.') == std::string_view::npos; }
};
const SettingsField& settings_field(std::string_view path);

struct SettingsFault {
    std::string_view path; // of the field
    std::string message;
};

struct SettingsChanges {
    SettingsStore::Changes file;
    std::map<std::string, std::string> table;

    bool empty() const { return file.empty() && table.empty(); }
};

// The form on the screen and what it showed when it was loaded: only what differs is stored, so that values
// of other windows, assistants and colleagues stay.
class SettingsRecord {
public:
    // Bind fields to it: it stays where it is.
    SettingsForm& form() { return form_; }
    const SettingsForm& form() const { return form_; }

    // Fields that the user has not changed show what is stored. After another database was bound, his changes
    // of what stands there are dropped.
    void load(const StoredSettings& stored, bool other_database = false);

    bool is_changed(std::string_view path) const;
    bool has_changes() const;
    // The first value that was typed and can't be stored. What an older version left behind stands in
    // nobody's way.
    std::optional<SettingsFault> fault() const;
    // What has to be stored. Spells numbers as they are stored, and lets the older DATEV values follow.
    SettingsChanges take_changes(const StoredSettings& stored);
    // They are stored: what the fields show counts as loaded now.
    void mark_stored(const SettingsChanges& changes);
    // The form as after "Zurücksetzen", and what that stores. Dunning and the shared database stay.
    SettingsChanges reset(const StoredSettings& stored);

    // The block `datev.extf700` as the fields say it, over what is stored.
    Json datev_block(const Json& stored_file) const;

private:
    SettingsForm form_;
    SettingsForm loaded_;
};

// Trimmed, the home folder in place of "~", without "." and ".."; blanks are nothing.
std::string normalize_export_folder(std::string_view text);
bool is_hex_color(std::string_view text);

}
