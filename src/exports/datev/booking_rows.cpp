/*
 * Turns one invoice, or the fee of one reminder, into rows for the booking file. For an invoice, a
 * Mapper first fills the fields that its rows share, then copies them into a row per VAT rate and
 * per deducted rate and adds revenue account, VAT key and text. Problems in the data are gathered
 * as blockers beside the rows, not thrown, so a caller has to look at the blockers before using a
 * row. The full layout overrides some settings: the date format, the limit of the number, the
 * length of accounts and that of the text.
 */
#include "exports/datev/booking_rows.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::exports {

namespace {

// What the full layout settles whatever the settings say.
constexpr int FULL_BELEGFELD1 = 36;
constexpr int FORMER_BELEGFELD1 = 12; // stored unasked by the settings; it would leave only digests
constexpr size_t FULL_TEXT = 60;

// "-/RE-7_" becomes "RE-7". A text of such signs alone becomes empty: the search then finds
// nothing, and std::min keeps erase within the text.
std::string without_ends(std::string text)
{
    constexpr const char* ENDS = "-_/";
    text.erase(0, std::min(text.find_first_not_of(ENDS), text.size()));
    text.erase(text.find_last_not_of(ENDS) + 1);
    return text;
}

// Replaces each code point, not each byte, so "RE 7ü8" becomes "RE-7-8" with a single "-" for the
// umlaut. The result is plain ASCII, which lets the callers count and cut it by bytes. If nothing
// is left it is "RE", so the field does not stay empty.
std::string cleaned_number(const std::string& number)
{
    std::string cleaned;
    for (const char32_t letter : to_code_points(number)) {
        // The test for ASCII has to come first: isalnum is only defined for values that fit an
        // unsigned char.
        const bool plain = letter < 0x80
            && (std::isalnum(static_cast<int>(letter)) || letter == U'_' || letter == U'/' || letter == U'-');
        cleaned += plain ? static_cast<char>(letter) : '-';
    }
    return text_or(without_ends(cleaned), "RE");
}

// Keeps the beginning and puts eight digits of the SHA-1 of the whole number behind it, so long
// numbers that differ only at the end stay apart. For a length of 36 that is 27 characters, "-"
// and 8 digits.
std::string shortened(const std::string& number, size_t length)
{
    constexpr size_t DIGITS = 8;
    const auto digest = to_upper(sha1_hex(number).substr(0, DIGITS));
    if (length <= DIGITS)
        return digest.substr(0, length);
    // The length is at least 9 here, so the subtraction cannot wrap round. At exactly 9 it gives
    // 0; one character is kept all the same, and the last substr takes a digit off the digest.
    const auto kept = std::max<size_t>(length - DIGITS - 1, 1);
    auto begin = number.substr(0, kept);
    // Without this a beginning like "RE-" would be followed by a second "-".
    begin.erase(begin.find_last_not_of("-_/") + 1);
    return (begin + "-" + digest).substr(0, length);
}

// Nothing when the template names something unknown or a brace stands alone.
std::optional<std::string> filled(const std::string& text, const BookingText& values)
{
    const std::pair<std::string_view, const std::string&> known[]
        = {{"{invoice_number}", values.invoice_number}, {"{customer_name}", values.customer_name},
            {"{vat_rate}", values.vat_rate}, {"{vat_key}", values.vat_key}};
    std::string result;
    for (size_t at = 0; at < text.size();) {
        const auto rest = std::string_view(text).substr(at);
        if (rest.front() != '{' && rest.front() != '}') {
            result += text[at++];
            continue;
        }
        // A doubled brace stands for the brace itself: "{{vat_key}}" comes out as the text
        // "{vat_key}" and is not replaced.
        if (rest.starts_with("{{") || rest.starts_with("}}")) {
            result += rest.front();
            at += 2;
            continue;
        }
        const auto* value
            = std::ranges::find_if(known, [&](const auto& each) { return rest.starts_with(each.first); });
        if (value == std::end(known))
            return std::nullopt;
        // The value goes straight to the result and is not searched again, so braces in a
        // customer's name do no harm.
        result += value->second;
        at += value->first.size();
    }
    return result;
}

// Counts code points, since an umlaut takes two bytes in UTF-8 and would otherwise use up room
// twice.
size_t length_of(const std::string& text)
{
    return to_code_points(text).size();
}

// For the full layout 12 and 50 both become 36, while 20 stays 20. Zero and negative limits pass
// through, so that normalize_belegfeld_1 can block them.
int belegfeld1_limit(const DatevSettings& settings, bool full)
{
    const auto limit = settings.belegfeld1_maxlen;
    return full && (limit == FORMER_BELEGFELD1 || limit > FULL_BELEGFELD1) ? FULL_BELEGFELD1 : limit;
}

// Serves one invoice and one call of run, which moves the result out. It keeps references, so its
// arguments must outlive it.
class Mapper {
public:
    Mapper(const DatevInvoiceData& invoice, const std::string& debtor_account, const DatevSettings& settings,
        const BookingLayout& layout)
        : invoice_(invoice), debtor_account_(debtor_account), settings_(settings), full_(layout.is_full())
    {
    }

    // Goes on after most blockers, so that the user sees several problems in one run. It stops
    // early only where no row could be built: without rates, or when a mapping in the settings is
    // not an object.
    MappedInvoice run()
    {
        if (invoice_.invoice_number.empty())
            block("DATEV_INVOICE_NUMBER_MISSING", "Rechnungsnummer fehlt.", "invoice.invoice_number");
        if (!invoice_.invoice_date)
            block("DATEV_INVOICE_DATE_INVALID", "Rechnungsdatum fehlt/ungültig.", "invoice.invoice_date");
        if (invoice_.currency != "EUR")
            block("DATEV_CURRENCY_UNSUPPORTED", "Nur EUR wird im Offline-Export unterstützt.",
                "invoice.currency");
        if (invoice_.booked.amounts.rates.empty()) {
            block("DATEV_TAX_BREAKDOWN_MISSING", "Steueraufschlüsselung fehlt; Export wird blockiert.",
                "invoice.tax_breakdown");
            return std::move(result_);
        }
        if (!read_common_fields())
            return std::move(result_);
        // Rates with a gross of zero count here too, although add makes no row for them: 19.0
        // beside an empty 7.0 still gets the rate in its text.
        const auto& rates = invoice_.booked.amounts.rates;
        for (const auto& amount : rates)
            add(amount, rates.size() > 1, {});
        // The amounts are passed on with the sign they carry; add makes "H" of a negative one.
        // Whether the rate is named depends on the rates of this deduction, not on those of the
        // invoice.
        for (const auto& deduction : invoice_.booked.deductions)
            for (const auto& amount : deduction.rates)
                add(amount, deduction.rates.size() > 1,
                    (deduction.replaces ? "Ersetzt " : "Abzug Anzahlung ") + deduction.invoice_number);
        return std::move(result_);
    }

private:
    void block(const char* code, const std::string& message, const char* field_path)
    {
        result_.blockers.push_back({code, message, field_path});
    }

    // The settings have fields for the usual rates alone: any other belongs to its invoice.
    void block_rate(const char* code, const char* what, const std::string& rate, const char* setting)
    {
        // Compared as text, so the rate has to come with one decimal: "19" would not count as
        // usual.
        const bool is_usual = rate == "19.0" || rate == "7.0" || rate == "0.0";
        block(code,
            fmt::format("{} für USt-Satz {} fehlt.{}", what, rate,
                is_usual ? " Bitte in den DATEV-Einstellungen eintragen." : ""),
            is_usual ? setting : "invoice.tax_breakdown");
    }

    // False when the accounts in the settings cannot be used at all.
    bool read_common_fields()
    {
        common_.konto = debtor_account_;
        if (invoice_.invoice_date)
            common_.belegdatum
                = format_belegdatum(*invoice_.invoice_date, full_ ? "ddMM" : settings_.belegdatum_format);
        // A missing date ends here as well, so it gives a second blocker beside the one from run.
        // With the full layout that is the only way to get here, since "ddMM" is a known format.
        if (common_.belegdatum.empty())
            block("DATEV_BELEGDATUM_FORMAT_INVALID",
                "Belegdatum konnte mit konfiguriertem Format nicht erzeugt werden.",
                "datev.extf700.belegdatum_format");

        auto number = normalize_belegfeld_1(
            invoice_.invoice_number, belegfeld1_limit(settings_, full_), settings_.belegfeld1_strategy);
        common_.belegfeld_1 = number.value;
        std::ranges::move(number.blockers, std::back_inserter(result_.blockers));
        std::ranges::move(number.warnings, std::back_inserter(result_.warnings));
        result_.normalization = number.mapping;
        // A negative length in the settings would turn into a huge size_t and cut nothing, hence
        // the floor of 0.
        common_.belegfeld_2 = first_characters(
            invoice_.customer_name, static_cast<size_t>(std::max(settings_.belegfeld2_maxlen, 0)));
        common_.belegfeld_3 = invoice_.xrechnung_status;

        // An unset mapping passes: add then reports the missing account for the rate concerned,
        // which tells the user more.
        const auto is_map = [&](const Json& value, const char* code, const char* message, const char* path) {
            if (!is_unset(value) && !value.is_object())
                block(code, message, path);
            return is_unset(value) || value.is_object();
        };
        // The second mapping is only checked when the first is usable, so at most one of the two
        // blockers appears.
        return is_map(settings_.revenue_accounts_by_vat, "DATEV_REVENUE_ACCOUNTS_INVALID",
                   "Erlöskonten-Mapping ist kein Objekt.", "datev.extf700.revenue_accounts_by_vat")
            && is_map(settings_.vat_keys_by_vat, "DATEV_VAT_KEYS_INVALID",
                "Steuerschlüssel-Mapping ist kein Objekt.", "datev.extf700.vat_keys_by_vat");
    }

    // `deducted` says which revenue is taken back.
    void add(const RateAmount& amount, bool one_of_several, const std::string& deducted)
    {
        // Comes before the look at the settings, so a rate without an amount needs neither account
        // nor key.
        if (amount.gross.is_zero())
            return;
        const auto account = for_rate(settings_.revenue_accounts_by_vat, amount.vat_rate);
        if (account.empty())
            return block_rate("DATEV_REVENUE_ACCOUNT_MISSING", "Erlöskonto", amount.vat_rate,
                "datev.extf700.revenue_accounts_by_vat");
        if (!is_account(account))
            return block("DATEV_REVENUE_ACCOUNT_INVALID",
                "Erlöskonto „" + account + "“ besteht nicht nur aus Ziffern.",
                "datev.extf700.revenue_accounts_by_vat");
        // Has to be checked before the padding, which lengthens an account but does not cut a
        // longer one.
        if (full_ && account.size() > static_cast<size_t>(settings_.account_length))
            return block("DATEV_REVENUE_ACCOUNT_TOO_LONG",
                "Erlöskonto " + account + " ist länger als die Sachkontenlänge.",
                "datev.extf700.revenue_accounts_by_vat");
        const auto vat_key = for_rate(settings_.vat_keys_by_vat, amount.vat_rate);
        if (vat_key.empty())
            return block_rate(
                "DATEV_VAT_KEY_MISSING", "Steuerschlüssel", amount.vat_rate, "datev.extf700.vat_keys_by_vat");

        // A copy, because the next rate starts from the same common fields.
        auto row = common_;
        // The sign moves into soll_haben and umsatz stays positive: -119.00 becomes "H" with
        // 119.00.
        row.soll_haben = amount.gross.is_negative() ? "H" : "S";
        row.umsatz = amount.gross.is_negative() ? -amount.gross : amount.gross;
        row.gegenkonto = full_ ? full_length_account(account, settings_.account_length) : account;
        row.vat_key = vat_key;
        row.buchungstext = booking_text(amount, vat_key, one_of_several, deducted);
        result_.rows.push_back(std::move(row));
    }

    // Keys are written as "19.0", "19,0" or "19".
    static std::string for_rate(const Json& by_rate, const std::string& rate)
    {
        // "19.0" is looked up as "19.0", then "19,0", then "19", and the first value that is not
        // blank wins. For "5.5" the last key repeats the first, which changes nothing.
        const auto whole = rate.ends_with(".0") ? rate.substr(0, rate.size() - 2) : rate;
        for (const auto& key : {rate, replace_all(rate, ".", ","), whole})
            if (auto value = trimmed(as_text(get(by_rate, key))); !value.empty())
                return value;
        return {};
    }

    std::string booking_text(const RateAmount& amount, const std::string& vat_key, bool one_of_several,
        const std::string& deducted) const
    {
        // Takes the name as a parameter so that the text can be built again with a shorter one.
        const auto text_for = [&](const std::string& customer_name) {
            return deducted.empty() ? render_booking_text(settings_.booking_text_template,
                       {invoice_.invoice_number, customer_name, amount.vat_rate, vat_key})
                                    : deducted + " - " + customer_name;
        };
        const auto reason = untaxed_as(amount);
        // Reason and rate are kept apart from the text because they must survive the shortening;
        // they tell rows of one invoice apart.
        const auto end = (reason.empty() ? "" : ", " + reason)
            + (one_of_several ? fmt::format(" ({}%/{})", amount.vat_rate, vat_key) : "");
        auto text = text_for(invoice_.customer_name);
        // The end " (19.0%/9)" takes 10 of the 60 characters and leaves room for 50. A text of 58
        // is then 8 too long, and a name of 20 characters is cut to 12.
        const auto room = FULL_TEXT - length_of(end);
        if (!full_ || length_of(text) <= room)
            return text + end;
        // The name gives way, not what stands behind it.
        const auto excess = length_of(text) - room;
        const auto name = length_of(invoice_.customer_name);
        text = text_for(trimmed(first_characters(invoice_.customer_name, name > excess ? name - excess : 0)));
        // Still needed when the number or the fixed words alone exceed the room, or the template
        // does not contain the name.
        return first_characters(text, room) + end;
    }

    const DatevInvoiceData& invoice_;
    const std::string& debtor_account_;
    const DatevSettings& settings_;
    bool full_;
    // What all rows of the invoice share; add sets amount, side, contra account, VAT key and text
    // on its copy.
    BookingRow common_;
    MappedInvoice result_;
};

}

// The value is filled in whatever happens, even beside a blocker, where it may still be too long.
// A mapping is given when the trimmed number was changed or is over the limit.
BelegfeldNormalization normalize_belegfeld_1(
    const std::string& invoice_number, int max_len, const std::string& strategy)
{
    constexpr const char* FIELD = "invoice.invoice_number";
    const auto number = trimmed(invoice_number);
    BelegfeldNormalization result;
    result.value = cleaned_number(number);
    if (max_len <= 0) {
        result.blockers.push_back({"DATEV_BELEGFELD1_MAXLEN_INVALID", "Belegfeld-1-Länge muss > 0 sein.",
            "datev.extf700.belegfeld1_maxlen"});
        return result;
    }
    const auto limit = static_cast<size_t>(max_len);
    if (result.value.size() > limit && strategy == "error_on_overflow") {
        result.blockers.push_back(
            {"DATEV_BELEGFELD1_OVERFLOW", "Rechnungsnummer überschreitet Belegfeld-1-Limit.", FIELD});
    } else if (result.value.size() > limit) {
        // Works on the cleaned number, and the one warning covers both changes.
        result.value = shortened(result.value, limit);
        result.warnings.push_back({"DATEV_BELEGFELD1_NORMALIZED",
            "Belegfeld 1 wurde deterministisch normalisiert.", FIELD, Audience::report});
    } else if (result.value != number) {
        // Compared with the trimmed number: blanks around it are not worth a warning.
        result.warnings.push_back({"DATEV_BELEGFELD1_CLEANED",
            "Rechnungsnummer wurde für DATEV-Zeichensatz bereinigt.", FIELD, Audience::report});
    } else {
        return result;
    }
    result.mapping = NumberChange{number, result.value};
    return result;
}

// Gives an empty text for any category not in the list. booking_text puts the reason behind the
// text, as in ", § 13b".
std::string untaxed_as(const RateAmount& amount)
{
    constexpr std::pair<std::string_view, const char*> REASONS[]
        = {{"AE", "§ 13b"}, {"K", "innergem. Lieferung"}, {"G", "Ausfuhr"}, {"O", "nicht steuerbar"}};
    for (const auto& [category, reason] : REASONS)
        if (amount.untaxed == category)
            return reason;
    return {};
}

std::string render_booking_text(const std::string& booking_template, const BookingText& values)
{
    const auto usual = text_at(fallback_settings(), "datev.extf700.booking_text_template");
    if (auto text = filled(text_or(trimmed(booking_template), usual), values))
        return std::move(*text);
    // Relies on the template in the fallback settings naming nothing but the known placeholders:
    // the optional is read unchecked.
    return trimmed(*filled(usual, values));
}

MappedInvoice map_invoice_to_booking_rows(const DatevInvoiceData& invoice, const std::string& debtor_account,
    const DatevSettings& settings, const BookingLayout& layout)
{
    return Mapper(invoice, debtor_account, settings, layout).run();
}

// Reports no issues: it takes the account from the settings as it stands, and a missing date
// leaves belegdatum empty. The row has no VAT key and stays on the "S" of its default.
BookingRow map_dunning_fee(const DatevInvoiceData& letter, const Decimal& fee, int stage,
    const std::string& debtor_account, const DatevSettings& settings, const BookingLayout& layout)
{
    const bool full = layout.is_full();
    const auto& account = settings.dunning_fee_account;
    BookingRow row;
    row.umsatz = fee;
    row.konto = debtor_account;
    row.gegenkonto = full ? full_length_account(account, settings.account_length) : account;
    if (letter.invoice_date)
        row.belegdatum = format_belegdatum(*letter.invoice_date, full ? "ddMM" : settings.belegdatum_format);
    // The strategy is fixed, so a long number is shortened here even where the settings would have
    // an invoice blocked.
    row.belegfeld_1
        = normalize_belegfeld_1(letter.invoice_number, belegfeld1_limit(settings, full), "normalize_stable")
              .value;
    row.buchungstext = fmt::format("Mahngebühr Mahnstufe {}", stage);
    row.wkz = full ? "EUR" : "";
    return row;
}

// 5 March 2024 gives "0503", "050324" or "05032024". The empty text for other formats is what
// read_common_fields turns into a blocker.
std::string format_belegdatum(Date date, std::string_view format_name)
{
    const auto day
        = fmt::format("{:02}{:02}", static_cast<unsigned>(date.day()), static_cast<unsigned>(date.month()));
    const auto year = static_cast<int>(date.year());
    if (format_name == "ddMM")
        return day;
    if (format_name == "ddMMyy")
        return day + fmt::format("{:02}", year % 100);
    return format_name == "ddMMyyyy" ? day + fmt::format("{:04}", year) : "";
}

std::string full_length_account(std::string account, int account_length)
{
    // std::max keeps resize from cutting digits off an account that is already longer.
    account.resize(std::max(account.size(), static_cast<size_t>(account_length)), '0');
    return account;
}

}
