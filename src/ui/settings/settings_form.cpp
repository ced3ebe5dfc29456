/*
 * Turns stored settings into the texts and flags that the cards edit, and back into JSON for the
 * file and text for the database table. FIELDS gives each setting its path, its place in the form,
 * its kind and its limits, and the helpers work from such an entry, so that few settings need code
 * of their own. SettingsRecord compares the form on screen with the one last loaded to find what
 * was edited. A save asks fault(), then take_changes(), writes, and reports back with
 * mark_stored(); nothing here writes to file or database.
 */
#include "ui/settings/settings_form.h"

#include "exports/datev/preflight.h"
#include "finance/dunning/dunning_settings.h"
#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "pdf/files/verapdf_command.h"

#include <algorithm>
#include <stdexcept>

namespace orvedo::ui {

namespace {

using Form = SettingsForm;
using Stage = SettingsForm::DunningStage;
using Kind = FieldKind;

// Both the prefix that picks the fields of this block and the path under which the block is
// written. The keys inside begin one character behind it: `datev.extf700.account_length` leaves
// `account_length`.
constexpr const char* DATEV = "datev.extf700";

// The member is a template argument, so each instance is a plain function whose address fits a
// SettingsField: `at<&Form::due_days>` returns a string reference for `text`, `at<&Form::pdfa>` a
// bool reference for `flag`.
template <auto Member>
auto& at(Form& form)
{
    return form.*Member;
}
template <int Index, auto Member>
std::string& at_stage(Form& form)
{
    return form.dunning[Index].*Member;
}
template <int Index>
std::string& flat_fee(Form& form)
{
    return form.dunning_flat[Index];
}

constexpr const char* NO_FEE = "Eine Mahngebühr ist ein Betrag ab 0.";
constexpr const char* NO_ACCOUNT = "Ein Konto besteht nur aus Ziffern, zum Beispiel 8400.";
constexpr const char* NO_DAYS = "Fristtage sind eine ganze Zahl ab 1.";

// In the order of the cards, so that the first fault is the topmost one.
constexpr SettingsField FIELDS[] = {
    {settings::DUE_DAYS.path, at<&Form::due_days>, {}, Kind::whole, 0, 0, "Zahlungsziel muss positiv sein"},
    {settings::EXPORT_FOLDER.path, at<&Form::export_folder>, {}, Kind::folder},
    {settings::DEFAULT_TEXTS.path, {}, at<&Form::default_texts>},
    {settings::DEFAULT_DATES.path, {}, at<&Form::default_dates>},

    {"dunning.defaults.dunning_fee_stage1", at_stage<0, &Stage::fee>, {}, Kind::amount, 0, 0, NO_FEE},
    {"dunning.defaults.dunning_fee_stage2", at_stage<1, &Stage::fee>, {}, Kind::amount, 0, 0, NO_FEE},
    {"dunning.defaults.dunning_fee_stage3", at_stage<2, &Stage::fee>, {}, Kind::amount, 0, 0, NO_FEE},
    {"dunning.defaults.dunning_deadline_days_stage1", at_stage<0, &Stage::days>, {}, Kind::whole, 1, 0,
        NO_DAYS},
    {"dunning.defaults.dunning_deadline_days_stage2", at_stage<1, &Stage::days>, {}, Kind::whole, 1, 0,
        NO_DAYS},
    {"dunning.defaults.dunning_deadline_days_stage3", at_stage<2, &Stage::days>, {}, Kind::whole, 1, 0,
        NO_DAYS},
    {"dunning.defaults.dunning_interest_default_mode", at<&Form::interest_mode>, {}, Kind::choice},
    {"dunning.defaults.dunning_interest_default_rate_pa", at<&Form::interest_rate>, {}, Kind::rate, 0, 0,
        "Der Zinssatz ist eine Zahl ab 0."},
    {"dunning.defaults.dunning_interest_allow_manual_amount", {}, at<&Form::manual_interest>},
    {"dunning.defaults.dunning_intro_text_stage1", at_stage<0, &Stage::intro>, {}, Kind::letter_text},
    {"dunning.defaults.dunning_closing_text_stage1", at_stage<0, &Stage::closing>, {}, Kind::letter_text},
    {"dunning.defaults.dunning_intro_text_stage2", at_stage<1, &Stage::intro>, {}, Kind::letter_text},
    {"dunning.defaults.dunning_closing_text_stage2", at_stage<1, &Stage::closing>, {}, Kind::letter_text},
    {"dunning.defaults.dunning_intro_text_stage3", at_stage<2, &Stage::intro>, {}, Kind::letter_text},
    {"dunning.defaults.dunning_closing_text_stage3", at_stage<2, &Stage::closing>, {}, Kind::letter_text},

    {"datev.extf700.advisor_number", at<&Form::advisor_number>},
    {"datev.extf700.client_number", at<&Form::client_number>},
    {"datev.extf700.account_length", at<&Form::account_length>, {}, Kind::whole, 4, 8,
        "Sachkontenlänge muss zwischen 4 und 8 liegen."},
    {"datev.extf700.debtor_start_number", at<&Form::debtor_start>, {}, Kind::whole, 1, 0,
        "Debitor-Startnummer muss > 0 sein."},
    {"datev.extf700.encoding_mode", at<&Form::encoding>, {}, Kind::choice},
    {"datev.extf700.belegdatum_format", at<&Form::date_format>, {}, Kind::choice},
    {"datev.extf700.belegfeld1_maxlen", at<&Form::field1_length>, {}, Kind::whole, 1, 0,
        "Belegfeld1 MaxLen muss > 0 sein."},
    {"datev.extf700.belegfeld1_strategy", at<&Form::overflow>, {}, Kind::choice},
    {"datev.extf700.revenue_accounts_by_vat/19.0", at<&Form::revenue_19>, {}, Kind::account, 0, 0,
        NO_ACCOUNT},
    {"datev.extf700.revenue_accounts_by_vat/7.0", at<&Form::revenue_7>, {}, Kind::account, 0, 0, NO_ACCOUNT},
    {"datev.extf700.revenue_accounts_by_vat/0.0", at<&Form::revenue_0>, {}, Kind::account, 0, 0, NO_ACCOUNT},
    {"datev.extf700.booking_text_template", at<&Form::booking_text>},
    {"datev.extf700.document_ref_template", at<&Form::document_ref>},
    {"datev.extf700.export_dunning", {}, at<&Form::export_dunning>},
    {"datev.extf700.dunning_fee_account", at<&Form::dunning_account>, {}, Kind::account, 0, 0, NO_ACCOUNT},
    {"datev.extf700.dunning_fee_stage1", flat_fee<0>, {}, Kind::amount, 0, 0, NO_FEE},
    {"datev.extf700.dunning_fee_stage2", flat_fee<1>, {}, Kind::amount, 0, 0, NO_FEE},
    {"datev.extf700.dunning_fee_stage3", flat_fee<2>, {}, Kind::amount, 0, 0, NO_FEE},
    {settings::DATEV_PROFILE.path, at<&Form::datev_profile>},
    {settings::DATEV_DEBTOR_BASE.path, at<&Form::datev_debtor_base>},

    {settings::PDF_LANGUAGE.path, at<&Form::pdf_language>, {}, Kind::language},
    {settings::PDF_THEME.path, at<&Form::pdf_theme>, {}, Kind::pdf_theme},
    {settings::PDF_ACCENT.path, at<&Form::accent>, {}, Kind::color, 0, 0,
        "Die Akzentfarbe besteht aus # und sechs Ziffern von 0 bis F."},
    {settings::PAYMENT_QR.path, {}, at<&Form::payment_qr>},
    {settings::PDFA_BY_DEFAULT.path, {}, at<&Form::pdfa>},

    {settings::VERAPDF_COMMAND.path, at<&Form::verapdf>, {}, Kind::command},
    {settings::BACKUP_FOLDER.path, at<&Form::backup_folder>},
};

// Cuts at the first slash. `datev.extf700.revenue_accounts_by_vat/19.0` gives the member `19.0`,
// whose point must not be taken for one more level of the path. Without a slash the second part is
// empty, which callers test.
std::pair<std::string, std::string> split_member(std::string_view path)
{
    const auto slash = path.find('/');
    if (slash == std::string_view::npos)
        return {std::string(path), {}};
    return {std::string(path.substr(0, slash)), std::string(path.substr(slash + 1))};
}

// Once there is a table, a field that belongs in it is read from there alone: a key it lacks is
// not looked up in the file. The result is a reference that may point into `stored`, which
// therefore has to outlive it.
const Json& stored_value(const SettingsField& field, const StoredSettings& stored)
{
    // add_change makes the same exception; the two have to agree, or the folder would be written
    // to one place and read from another.
    const bool own_folder = stored.is_shared && field.path == settings::EXPORT_FOLDER.path;
    if (field.is_in_table() && !stored.table.is_null() && !own_folder)
        return get(stored.table, field.path);
    const auto [path, member] = split_member(field.path);
    const auto& value = get_path(stored.file, path);
    return member.empty() ? value : get(value, member);
}

// "5.0" for 5: it is an amount, no count.
std::string decimal_text(double number)
{
    const auto text = shortest_text(number);
    return text.find('.') == std::string::npos ? text + ".0" : text;
}

std::string pdf_theme_name(std::string_view stored)
{
    const auto name = to_lower(trimmed(stored));
    return name == "standard" ? "Standard" : name == "corporate" ? "Corporate" : "Custom";
}

// What counts while nothing is stored.
const Json& fallback_of(const SettingsField& field)
{
    // Static because a reference into it is handed out. With a null table stored_value looks up
    // the fields of the table in the fallback file as well.
    static const StoredSettings FALLBACKS{.file = fallback_settings(), .table = nullptr};
    return stored_value(field, FALLBACKS);
}

// Decides between the stored value and the fallback. An amount or rate of 0 is a value, so there
// only null counts as missing.
bool is_stored(const SettingsField& field, const Json& stored)
{
    if (field.kind == Kind::amount || field.kind == Kind::rate)
        return !stored.is_null();
    if (field.kind == Kind::whole) // a payment term of 0 days is one; other counts begin at 1
        return !is_unset(stored) || (stored == 0 && field.least == 0);
    // What the user has emptied stays empty where that means something.
    return !trimmed(as_text(stored)).empty() || (stored == "" && field.path.ends_with("_template"));
}

// Passing nullptr for `stored` gives the text of the fallback; that is how other functions learn
// what an empty field stands for.
std::string shown_text(const SettingsField& field, const Json& stored)
{
    const auto& value = is_stored(field, stored) ? stored : fallback_of(field);
    switch (field.kind) {
    case Kind::amount:
        return decimal_text(round2_half_even(as_number(value)));
    case Kind::rate:
        return decimal_text(as_number(value));
    case Kind::language:
        return to_lower(trimmed(as_text(value))).starts_with("en") ? "EN" : "DE";
    case Kind::pdf_theme:
        return pdf_theme_name(as_text(value));
    case Kind::folder:
        return normalize_export_folder(as_text(value));
    default:
        return as_text(value);
    }
}

bool shown_flag(const SettingsField& field, const Json& stored)
{
    return Setting<bool>{field.path, fallback_of(field) == true}.read(stored);
}

// Gives nothing if the text can't be read as a number. A blank field is read as the text of the
// fallback, so clearing a number means going back to the default. Whole numbers come back as
// double so that is_sound can check all three kinds against the limits in one place.
std::optional<double> typed_number(const SettingsField& field, std::string_view text)
{
    const auto typed = text_or(trimmed(text), shown_text(field, nullptr));
    if (field.kind == Kind::amount)
        return parse_money(typed);
    if (field.kind == Kind::rate)
        return parse_amount(typed);
    const auto whole = parse_integer(typed);
    return whole ? std::optional(double(*whole)) : std::nullopt;
}

// What is stored for a field; the field is known to be sound.
Json value_of(const SettingsField& field, Form& form)
{
    if (field.flag) {
        const bool is_on = field.flag(form);
        return field.is_in_table() ? Json(int(is_on)) : Json(is_on);
    }
    const auto typed = trimmed(field.text(form));
    switch (field.kind) {
    // The fallback matters for text that is no number: take_changes respells whole numbers without
    // asking is_sound, and such a leftover then turns into the fallback.
    case Kind::whole:
        return static_cast<long long>(typed_number(field, typed).value_or(as_number(fallback_of(field))));
    case Kind::amount:
        // The way through a text fixes the decimals that are stored, two here and four for a rate.
        // Different spellings also meet here: `7.5` and `7.50` give the same value, on which
        // is_same relies.
        return as_number(fixed_text(typed_number(field, typed).value_or(as_number(fallback_of(field))), 2));
    case Kind::rate:
        return as_number(fixed_text(typed_number(field, typed).value_or(as_number(fallback_of(field))), 4));
    case Kind::folder:
        return normalize_export_folder(typed);
    case Kind::command:
        return pdf::normalized_verapdf_command(typed);
    case Kind::choice:
    case Kind::color:
        return text_or(typed, as_text(fallback_of(field)));
    case Kind::language:
    case Kind::pdf_theme:
        return to_lower(typed);
    default:
        return typed;
    }
}

bool is_sound(const SettingsField& field, Form& form)
{
    if (field.kind == Kind::color)
        return is_hex_color(text_or(trimmed(field.text(form)), shown_text(field, nullptr)));
    if (field.kind == Kind::account)
        return trimmed(field.text(form)).empty() || exports::is_account(trimmed(field.text(form)));
    if (field.kind != Kind::whole && field.kind != Kind::amount && field.kind != Kind::rate)
        return true;
    const auto number = typed_number(field, field.text(form));
    // A `most` of 0 still leaves a ceiling of 999,999,999. The account length, with 4 and 8,
    // accepts `4` and `8` and refuses `3` and `9`.
    return number && *number >= field.least && *number <= (field.most ? field.most : 999'999'999);
}

// Compares the texts first, so that two equal ones are the same even if neither can be stored.
// Otherwise the values decide: an amount typed as `5` equals the loaded `5.0`. A text that isn't
// sound and differs counts as an edit, which keeps load from overwriting it.
bool is_same(const SettingsField& field, Form& a, Form& b)
{
    if (field.flag)
        return field.flag(a) == field.flag(b);
    if (field.text(a) == field.text(b))
        return true;
    return is_sound(field, a) && is_sound(field, b) && value_of(field, a) == value_of(field, b);
}

void copy(const SettingsField& field, Form& from, Form& to)
{
    if (field.flag)
        field.flag(to) = field.flag(from);
    else
        field.text(to) = field.text(from);
}

Form read_form(const StoredSettings& stored)
{
    Form form;
    for (const auto& field : FIELDS) {
        if (field.flag)
            field.flag(form) = shown_flag(field, stored_value(field, stored));
        else
            field.text(form) = shown_text(field, stored_value(field, stored));
    }
    // As the letter will say it.
    const auto dunning = finance::read_dunning_settings(stored.file);
    // Replaces what the loop above put into intro and closing. An empty text shows the standard
    // wording in the language of the letters; the loaded form gets the same wording, so showing it
    // is no change.
    for (int stage = 1; stage <= finance::OWN_STAGES; ++stage) {
        const auto& own = dunning.of(stage);
        form.dunning[stage - 1].intro
            = text_or(own.intro_text, finance::default_dunning_intro(stage, stored.language));
        form.dunning[stage - 1].closing
            = text_or(own.closing_text, finance::default_dunning_closing(stored.language));
    }
    // Not shown from its own place in the file: it repeats the first debtor number here, and
    // take_changes does the same in the edited form, so that it changes along with that number.
    form.datev_debtor_base = form.debtor_start;
    return form;
}

// A field of the table is entered twice, as text for the table and as JSON for the file; the
// export folder under a shared database goes to the file alone.
void add_change(
    SettingsChanges& changes, const SettingsField& field, const Json& value, const StoredSettings& stored)
{
    if (field.is_in_table() && !stored.table.is_null()
        && !(stored.is_shared && field.path == settings::EXPORT_FOLDER.path))
        changes.table[std::string(field.path)] = as_text(value);
    const auto [path, member] = split_member(field.path);
    if (member.empty()) {
        changes.file.emplace_back(path, value);
        return;
    }
    // Members of one object share one change. If the accounts for 19.0 and 7.0 are both edited,
    // the first starts from the object in the file, which keeps its other members, and the second
    // is added to that same change.
    auto found = std::ranges::find(changes.file, path, [](const auto& change) { return change.first; });
    if (found == changes.file.end())
        found = changes.file.insert(found, {path, object_at(stored.file, path)});
    found->second[member] = value;
}

// Revenue is booked on accounts that stand in the file alone: what the card shows is stored.
bool is_lacking(const SettingsField& field, const StoredSettings& stored)
{
    // Such a field is stored with the next save even if nobody edited it. If the fallback is unset
    // too, the field waits for an edit.
    return field.path.starts_with(DATEV) && !is_unset(fallback_of(field))
        && is_unset(stored_value(field, stored));
}

bool is_dunning(std::string_view path)
{
    return path.find("dunning") != std::string_view::npos;
}

bool is_reset(const SettingsField& field)
{
    return field.is_in_table() || (field.path.starts_with(DATEV) && !is_dunning(field.path))
        || field.path == settings::PAYMENT_QR.path || field.path == settings::PDFA_BY_DEFAULT.path;
}

}

const SettingsField& settings_field(std::string_view path)
{
    const auto found = std::ranges::find(FIELDS, path, &SettingsField::path);
    if (found == std::end(FIELDS))
        throw std::out_of_range("No field for the setting " + std::string(path));
    return *found;
}

void SettingsRecord::load(const StoredSettings& stored, bool other_database)
{
    auto now = read_form(stored);
    // Edits are recognised against the old loaded_, so it may be replaced only after this loop.
    // With `14` loaded, `30` typed and `10` stored meanwhile, the form keeps `30` and loaded_
    // becomes `10`; untouched, the form would show `10` as well. On the first load both forms are
    // equal and every field is filled.
    for (const auto& field : FIELDS)
        if (is_same(field, form_, loaded_) || (other_database && field.is_in_table()))
            copy(field, now, form_);
    loaded_ = std::move(now);
}

bool SettingsRecord::is_changed(std::string_view path) const
{
    auto form = form_;
    auto loaded = loaded_;
    return !is_same(settings_field(path), form, loaded);
}

bool SettingsRecord::has_changes() const
{
    return std::ranges::any_of(FIELDS, [this](const auto& field) { return is_changed(field.path); });
}

std::optional<SettingsFault> SettingsRecord::fault() const
{
    auto form = form_;
    auto loaded = loaded_;
    // The text is compared as typed: an account length of `12` that was loaded passes until
    // somebody edits it, while a newly typed `12` is reported.
    for (const auto& field : FIELDS)
        if (field.text && !is_sound(field, form) && field.text(form) != field.text(loaded))
            return SettingsFault{field.path, field.fault};
    return {};
}

SettingsChanges SettingsRecord::take_changes(const StoredSettings& stored)
{
    // Has to come before the debtor number is copied below, so that the copy gets the number as it
    // is spelled for storage.
    for (const auto& field : FIELDS)
        if (field.kind == Kind::whole)
            field.text(form_) = as_text(value_of(field, form_));
    form_.datev_debtor_base = form_.debtor_start;
    form_.datev_profile = text_or(
        trimmed(form_.datev_profile), shown_text(settings_field(settings::DATEV_PROFILE.path), nullptr));

    // loaded_ is left as it is, so whatever the caller fails to write is still a difference and is
    // offered again by the next save.
    SettingsChanges changes;
    for (const auto& field : FIELDS)
        if (!is_same(field, form_, loaded_) || is_lacking(field, stored))
            add_change(changes, field, value_of(field, form_), stored);
    return changes;
}

// Expects only the changes that were really written. Matching ignores the member, so one change to
// the accounts by VAT rate covers all three fields; those that were not edited hold the same value
// in both forms, and copying them does no harm.
void SettingsRecord::mark_stored(const SettingsChanges& changes)
{
    for (const auto& field : FIELDS) {
        const auto path = split_member(field.path).first;
        const auto is_it = [&](const auto& change) { return change.first == path; };
        if (std::ranges::any_of(changes.file, is_it) || changes.table.contains(path))
            copy(field, form_, loaded_);
    }
}

SettingsChanges SettingsRecord::reset(const StoredSettings& stored)
{
    Form fresh;
    SettingsChanges changes;
    // The block starts from the defaults, takes over the stored dunning keys and then gets the
    // fields that are reset. Other keys that only the file has are not carried over.
    auto block = default_settings()["datev"]["extf700"];
    for (const auto& [key, value] : object_at(stored.file, DATEV).items())
        if (is_dunning(key)) // the block is written as a whole
            block[key] = value;
    for (const auto& field : FIELDS) {
        if (!is_reset(field))
            continue;
        if (field.flag)
            field.flag(fresh) = shown_flag(field, nullptr);
        else if (field.path != settings::DATEV_PROFILE.path) // the next save names it
            field.text(fresh) = shown_text(field, nullptr);
        copy(field, fresh, form_);
        // DATEV fields go into the block and not through add_change, which would add changes of
        // their own beside it. The accounts by VAT rate, recognised by the slash, keep what the
        // default block says.
        if (!field.path.starts_with(DATEV))
            add_change(changes, field, value_of(field, fresh), stored);
        else if (field.path.find('/') == std::string_view::npos)
            block[std::string(field.path.substr(std::string_view(DATEV).size() + 1))]
                = value_of(field, fresh);
    }
    form_.pdf_language = shown_text(settings_field(settings::PDF_LANGUAGE.path), nullptr);
    form_.accent = shown_text(settings_field(settings::PDF_ACCENT.path), nullptr);
    changes.file.emplace_back(DATEV, block);
    return changes;
}

// Lays three layers over each other: the defaults, the stored keys, the fields as typed now. The
// later one wins, so the order of the loops matters, and stored keys without a field survive.
// Nothing has to be saved first.
Json SettingsRecord::datev_block(const Json& stored_file) const
{
    auto form = form_;
    Json block = default_settings()["datev"]["extf700"];
    for (const auto& [key, value] : object_at(stored_file, DATEV).items())
        block[key] = value;
    for (const auto& field : FIELDS) {
        if (!field.path.starts_with(DATEV))
            continue;
        const auto [path, member] = split_member(field.path.substr(std::string_view(DATEV).size() + 1));
        auto& place = member.empty() ? block[path] : ensure_object(block, path)[member];
        place = value_of(field, form);
    }
    return block;
}

std::string normalize_export_folder(std::string_view text)
{
    const auto folder = trimmed(text);
    // lexically_normal works on the text alone and follows no links: `/a/b/../c` becomes `/a/c`.
    return folder.empty() ? folder : from_path(expand_path(folder).lexically_normal());
}

bool is_hex_color(std::string_view text)
{
    // The length is tested first, so that front() isn't called on an empty text. `#1A2b3C` passes;
    // the short form `#abc` does not.
    return text.size() == 7 && text.front() == '#'
        && text.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string_view::npos;
}

}
