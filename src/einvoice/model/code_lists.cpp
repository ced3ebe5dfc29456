/*
 * Holds the codes an e-invoice may carry and the specifications it may name. The code lists are
 * built once, on first use, from the tables here, with ICU supplying the German names of countries
 * and currencies; lookups scan one list from the front. The specifications come from the
 * validator's scenarios file and are kept until its path or write time changes; a built-in set
 * takes over when none are found. A mutex guards that kept state, whereas the code lists do not
 * change once built.
 */
#include "einvoice/model/code_lists.h"

#include "einvoice/model/einvoice.h"
#include "foundation/files/xml.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <mutex>
#include <unicode/locid.h>
#include <unicode/ucurr.h>

namespace orvedo::einvoice {

namespace {

const Logger LOG("code_lists");

using Codes = std::vector<Code>;

Codes invoice_types()
{
    return {{"380", "Rechnung"}, {"326", "Teilrechnung"}, {"381", "Gutschrift"},
        {"384", "Korrigierte Rechnung"}, {"389", "Selbstabrechnung"}, {"875", "Teilrechnung (Bau)"},
        {"876", "Teilschlussrechnung (Bau)"}, {"877", "Schlussrechnung (Bau)"}};
}

Codes vat_categories()
{
    return {{"S", "Regelsteuersatz oder ermäßigter Satz"}, {"Z", "Nullsatz"}, {"E", "Steuerbefreit"},
        {"AE", "Reverse Charge"}, {"K", "Innergemeinschaftliche Lieferung"}, {"G", "Export (außerhalb EU)"},
        {"O", "Außerhalb des Anwendungsbereichs"}, {"L", "Kanarische Inseln (IGIC)"},
        {"M", "Ceuta und Melilla (IPSI)"}};
}

// payment_kind in the invoice model sorts these codes: 30 and 58 are credit transfers, 48, 54 and
// 55 cards, 49 and 59 direct debits. The rest fall to PaymentKind::other, and so does a code added
// here until payment_kind names it too.
Codes payment_means()
{
    return {{"58", "SEPA-Überweisung"}, {"30", "Überweisung"}, {"59", "SEPA-Lastschrift"},
        {"49", "Lastschrift"}, {"48", "Bankkarte"}, {"54", "Kreditkarte"}, {"55", "Debitkarte"},
        {"10", "Barzahlung"}, {"20", "Scheck"}, {"31", "Abbuchung"}, {"42", "Zahlung auf Bankkonto"},
        {"57", "Dauervereinbarung"}, {"68", "Online-Bezahldienst"}, {"97", "Verrechnung zwischen Partnern"},
        {"1", "Zahlungsart nicht definiert"}, {"ZZZ", "Gegenseitig vereinbart"}};
}

// The codes that guess_unit_code returns, C62, KGM, GRM, LTR, MTR and HUR, all stand here, so a
// guessed unit has a name; one removed from this list would still be guessed. A leading X marks a
// package code of Recommendation 21: XBX is its BX for a box.
Codes units()
{
    return {{"C62", "Stück"}, {"HUR", "Stunde"}, {"DAY", "Tag"}, {"MTR", "Meter"}, {"KGM", "Kilogramm"},
        {"LTR", "Liter"}, {"EA", "Element"}, {"H87", "Stück (physisch)"}, {"NAR", "Anzahl Artikel"},
        {"LS", "Pauschale"}, {"KMT", "Kilometer"}, {"KWH", "Kilowattstunde"}, {"TNE", "Tonne (metrisch)"},
        {"GRM", "Gramm"}, {"MTK", "Quadratmeter"}, {"MTQ", "Kubikmeter"}, {"MIN", "Minute"},
        {"SEC", "Sekunde"}, {"WEE", "Woche"}, {"MON", "Monat"}, {"ANN", "Jahr"}, {"MMT", "Millimeter"},
        {"CMT", "Zentimeter"}, {"DMT", "Dezimeter"}, {"KT", "Kit"}, {"SET", "Set"}, {"XPP", "Teil"},
        {"XPA", "Paket"}, {"XPK", "Packung"}, {"XBX", "Box"}, {"XCT", "Karton"}, {"XRO", "Rolle"},
        {"XPX", "Palette"}, {"ZZ", "Gegenseitig vereinbart"}};
}

// The schemes are text, not numbers: 0088 keeps its leading zeros, and a search for 88 finds
// nothing. After the first six the order is ascending, which helps when adding one, but no lookup
// depends on it.
Codes address_schemes()
{
    return {{"EM", "E-Mail-Adresse"}, {"0204", "Leitweg-ID"}, {"9930", "USt-IdNr. Deutschland"},
        {"9914", "UID Österreich"}, {"0088", "GLN (Global Location Number)"}, {"0060", "D-U-N-S-Nummer"},
        {"0002", "SIRENE (Frankreich)"}, {"0007", "Organisationsnummer (Schweden)"},
        {"0009", "SIRET (Frankreich)"}, {"0037", "LY-tunnus (Finnland)"}, {"0096", "P-Nummer (Dänemark)"},
        {"0097", "Ediforum Italia"}, {"0106", "Handelskammer der Niederlande"},
        {"0130", "Generaldirektionen der EU-Kommission"}, {"0135", "SIA Object Identifier (Italien)"},
        {"0142", "SECETI Object Identifier (Italien)"}, {"0147", "Standard Company Code (Japan)"},
        {"0151", "ABN (Australien)"}, {"0154", "IČO (Tschechien)"}, {"0158", "IČO (Slowakei)"},
        {"0170", "Teikoku Company Code (Japan)"}, {"0177", "Odette International"}, {"0183", "UID (Schweiz)"},
        {"0184", "DIGSTORG (Dänemark)"}, {"0188", "Unternehmensnummer (Japan)"},
        {"0190", "OIN (Niederlande)"}, {"0191", "Registerzentrum des Justizministeriums (Estland)"},
        {"0192", "Organisationsnummer (Norwegen)"}, {"0193", "UBL.BE (Belgien)"},
        {"0194", "KOIOS Open Technical Dictionary"}, {"0195", "UEN (Singapur)"},
        {"0196", "Kennitala (Island)"}, {"0198", "ERSTORG (Dänemark)"}, {"0199", "LEI (Rechtsträgerkennung)"},
        {"0200", "Unternehmenscode (Litauen)"}, {"0201", "Codice Univoco iPA (Italien)"},
        {"0202", "Zertifizierte E-Mail PEC (Italien)"}, {"0203", "eDelivery-Teilnehmer (Schweden)"},
        {"0205", "CODDEST (Italien)"}, {"0208", "Unternehmensnummer (Belgien)"},
        {"0209", "GS1-Identschlüssel"}, {"0210", "Codice Fiscale (Italien)"},
        {"0211", "Partita IVA (Italien)"}, {"0212", "Organisationskennung (Finnland)"},
        {"0213", "USt-IdNr. der Organisation (Finnland)"}, {"0215", "Net Service ID (Finnland)"},
        {"0216", "OVT-Code (Finnland)"}, {"0217", "Niederlassungsnummer (Niederlande)"},
        {"0218", "Einheitliche Registernummer (Lettland)"},
        {"0221", "Registrierter Rechnungsaussteller (Japan)"}, {"0225", "Elektronische Adresse (Frankreich)"},
        {"0230", "National e-Invoicing Framework (Malaysia)"}, {"0235", "TIN (Vereinigte Arabische Emirate)"},
        {"0240", "Register juristischer Personen (Frankreich)"}, {"0244", "Tax ID (Nigeria)"},
        {"9910", "USt-IdNr. Ungarn"}, {"9913", "Business Registers Network"},
        {"9915", "Verwaltungskennzeichen (Österreich)"}, {"9918", "S.W.I.F.T."},
        {"9919", "Unternehmensregister (Österreich)"}, {"9920", "Steuerbehörde (Spanien)"},
        {"9922", "USt-IdNr. Andorra"}, {"9923", "USt-IdNr. Albanien"},
        {"9924", "USt-IdNr. Bosnien und Herzegowina"}, {"9925", "USt-IdNr. Belgien"},
        {"9926", "USt-IdNr. Bulgarien"}, {"9927", "MWST-Nr. Schweiz"}, {"9928", "USt-IdNr. Zypern"},
        {"9929", "USt-IdNr. Tschechien"}, {"9931", "USt-IdNr. Estland"},
        {"9932", "USt-IdNr. Vereinigtes Königreich"}, {"9933", "USt-IdNr. Griechenland"},
        {"9934", "USt-IdNr. Kroatien"}, {"9935", "USt-IdNr. Irland"}, {"9936", "USt-IdNr. Liechtenstein"},
        {"9937", "USt-IdNr. Litauen"}, {"9938", "USt-IdNr. Luxemburg"}, {"9939", "USt-IdNr. Lettland"},
        {"9940", "USt-IdNr. Monaco"}, {"9941", "USt-IdNr. Montenegro"}, {"9942", "USt-IdNr. Nordmazedonien"},
        {"9943", "USt-IdNr. Malta"}, {"9944", "USt-IdNr. Niederlande"}, {"9945", "USt-IdNr. Polen"},
        {"9946", "USt-IdNr. Portugal"}, {"9947", "USt-IdNr. Rumänien"}, {"9948", "USt-IdNr. Serbien"},
        {"9949", "USt-IdNr. Slowenien"}, {"9950", "USt-IdNr. Slowakei"}, {"9951", "USt-IdNr. San Marino"},
        {"9952", "USt-IdNr. Türkei"}, {"9953", "USt-IdNr. Vatikanstadt"}, {"9957", "USt-IdNr. Frankreich"},
        {"9959", "EIN (USA)"}, {"AN", "OFTP (ODETTE)"}, {"AQ", "X.400-Adresse"}, {"AS", "AS2"},
        {"AU", "File Transfer Protocol"}};
}

Codes item_classes()
{
    return {{"STI", "CPV (Gemeinsames Vokabular für öffentliche Aufträge)"}, {"TST", "UNSPSC"},
        {"HS", "Zolltarifnummer (HS)"}, {"SRV", "GTIN"}, {"AA", "Produktversionsnummer"}, {"AB", "Baugruppe"},
        {"AC", "HIBC (Barcode im Gesundheitswesen)"}, {"AD", "Kaltwalznummer"}, {"AE", "Warmwalznummer"},
        {"AF", "Brammennummer"}, {"SN", "Seriennummer"}, {"BB", "Losnummer"}};
}

Codes allowance_reasons()
{
    return {{"95", "Rabatt"}, {"100", "Sonderrabatt"}, {"64", "Sondervereinbarung"},
        {"41", "Bonus für vorzeitige Fertigstellung"}, {"42", "Sonstiger Bonus"},
        {"60", "Verbraucherrabatt des Herstellers"}, {"62", "Aufgrund des Militärstatus"},
        {"63", "Aufgrund eines Arbeitsunfalls"}, {"65", "Nachlass wegen Produktionsfehlern"},
        {"66", "Eröffnungsrabatt"}, {"67", "Musterrabatt"}, {"68", "Auslaufrabatt"},
        {"70", "Nachlass nach Incoterms"}, {"71", "Nachlass ab Verkaufsschwelle"},
        {"88", "Materialzuschlag oder -abzug"}, {"102", "Langfristig festgelegt"}, {"103", "Befristet"},
        {"104", "Standard"}, {"105", "Jahresumsatzbonus"}};
}

Codes charge_reasons()
{
    return {{"FC", "Frachtkosten"}, {"SAA", "Versand und Bearbeitung"}, {"PC", "Verpackung"},
        {"ABL", "Zusätzliche Verpackung"}, {"DL", "Lieferung"}, {"HD", "Bearbeitung"}, {"SU", "Einrichtung"},
        {"IAA", "Installation"}, {"MAE", "Montage"}, {"AAT", "Eillieferung"}, {"AEK", "Nachnahme"},
        {"AEL", "Kleinauftragszuschlag"}, {"DAN", "Mindermengenzuschlag"}, {"ABD", "Überstunden"},
        {"LAA", "Arbeitslohn"}, {"AAE", "Auslagen"}, {"AEM", "Büro- und Verwaltungsleistungen"},
        {"AEO", "Abholung und Verwertung"}, {"CG", "Reinigung"}, {"FI", "Finanzierung"}, {"TAC", "Prüfung"},
        {"WH", "Lagerung"}, {"AA", "Werbung"}, {"SH", "Sonderbehandlung"},
        {"ADR", "Sonstige Dienstleistungen"}, {"ABK", "Sonstiges"}, {"ZZZ", "Gegenseitig vereinbart"}};
}

// The literals join into one string that named() splits at blanks, so each row but the last must
// end in a blank: without it, MT and AD at the first break would become the single code MTAD. The
// first row holds the countries offered first; the alphabet begins with AD.
constexpr const char* COUNTRIES
    = "DE AT CH FR IT NL BE LU DK SE NO FI PL CZ SK HU SI HR RO BG GR ES PT IE GB US CA LT LV EE CY MT "
      "AD AE AF AG AI AL AM AO AQ AR AS AU AW AX AZ BA BB BD BF BH BI BJ BL BM BN BO BQ BR BS BT BV BW "
      "BY BZ CC CD CF CG CI CK CL CM CN CO CR CU CV CW CX DJ DM DO DZ EC EG EH ER ET FJ FK FM FO GA GD "
      "GE GF GG GH GI GL GM GN GP GQ GS GT GU GW GY HK HM HN HT ID IL IM IN IO IQ IR IS JE JM JO JP KE "
      "KG KH KI KM KN KP KR KW KY KZ LA LB LC LI LK LR LS LY MA MC MD ME MF MG MH MK ML MM MN MO MP MQ "
      "MR MS MU MV MW MX MY MZ NA NC NE NF NG NI NP NR NU NZ OM PA PE PF PG PH PK PM PN PR PS PW PY QA "
      "RE RS RU RW SA SB SC SD SG SH SJ SL SM SN SO SR SS ST SV SX SY SZ TC TD TF TG TH TJ TK TL TM TN "
      "TO TR TT TV TW TZ UA UG UM UY UZ VA VC VE VG VI VN VU WF WS XI YE YT ZA ZM ZW";

constexpr const char* CURRENCIES
    = "EUR USD GBP CHF SEK NOK DKK PLN CZK HUF RON BGN ISK TRY JPY CNY INR BRL ZAR AED AFN ALL AMD AOA "
      "ARS AUD AWG AZN BAM BBD BDT BHD BIF BMD BND BOB BSD BTN BWP BYN BZD CAD CDF CLP COP CRC CUP CVE "
      "DJF DOP DZD EGP ERN ETB FJD FKP GEL GHS GIP GMD GNF GTQ GYD HKD HNL HTG IDR ILS IQD IRR JMD JOD "
      "KES KGS KHR KMF KPW KRW KWD KYD KZT LAK LBP LKR LRD LSL LYD MAD MDL MGA MKD MMK MNT MOP MRU MUR "
      "MVR MWK MXN MYR MZN NAD NGN NIO NPR NZD OMR PAB PEN PGK PHP PKR PYG QAR RSD RUB RWF SAR SBD SCR "
      "SDG SGD SHP SOS SRD SSP SVC SYP SZL THB TJS TMT TND TOP TTD TWD TZS UAH UGX UYU UZS VES VND VUV "
      "WST XAF XOF XPF YER ZMW";

constexpr const char* EXEMPTIONS
    = "VATEX-EU-132 VATEX-EU-132-1A VATEX-EU-132-1B VATEX-EU-132-1C VATEX-EU-132-1D VATEX-EU-132-1E "
      "VATEX-EU-132-1F VATEX-EU-132-1G VATEX-EU-132-1H VATEX-EU-132-1I VATEX-EU-132-1J VATEX-EU-132-1K "
      "VATEX-EU-132-1L VATEX-EU-132-1M VATEX-EU-132-1N VATEX-EU-132-1O VATEX-EU-132-1P VATEX-EU-132-1Q "
      "VATEX-EU-135-1 VATEX-EU-143 VATEX-EU-143-1A VATEX-EU-143-1B VATEX-EU-143-1C VATEX-EU-143-1D "
      "VATEX-EU-143-1E VATEX-EU-143-1F VATEX-EU-143-1FA VATEX-EU-143-1G VATEX-EU-143-1H VATEX-EU-143-1I "
      "VATEX-EU-143-1J VATEX-EU-143-1K VATEX-EU-143-1L VATEX-EU-144 VATEX-EU-146-1E VATEX-EU-148 "
      "VATEX-EU-148-A VATEX-EU-148-B VATEX-EU-148-C VATEX-EU-148-D VATEX-EU-148-E VATEX-EU-148-F "
      "VATEX-EU-148-G VATEX-EU-151 VATEX-EU-151-1A VATEX-EU-151-1AA VATEX-EU-151-1B VATEX-EU-151-1C "
      "VATEX-EU-151-1D VATEX-EU-151-1E VATEX-EU-153 VATEX-EU-159 VATEX-EU-309 VATEX-EU-79-C VATEX-EU-AE "
      "VATEX-EU-D VATEX-EU-F VATEX-EU-G VATEX-EU-I VATEX-EU-IC VATEX-EU-J VATEX-EU-O VATEX-FR-298SEXDECIESA "
      "VATEX-FR-AE VATEX-FR-CGI261-1 VATEX-FR-CGI261-2 VATEX-FR-CGI261-3 VATEX-FR-CGI261-4 "
      "VATEX-FR-CGI261-5 VATEX-FR-CGI261-7 VATEX-FR-CGI261-8 VATEX-FR-CGI261A VATEX-FR-CGI261B "
      "VATEX-FR-CGI261C-1 VATEX-FR-CGI261C-2 VATEX-FR-CGI261C-3 VATEX-FR-CGI261D-1 VATEX-FR-CGI261D-1BIS "
      "VATEX-FR-CGI261D-2 VATEX-FR-CGI261D-3 VATEX-FR-CGI261D-4 VATEX-FR-CGI261E-1 VATEX-FR-CGI261E-2 "
      "VATEX-FR-CGI275 VATEX-FR-CGI277A VATEX-FR-CGI295 VATEX-FR-CNWVAT VATEX-FR-FRANCHISE";

std::string country_name(const std::string& code)
{
    // XI is no country of ISO 3166-1 but the prefix of Northern Ireland in VAT matters, so its
    // name is given here instead of being asked of ICU.
    if (code == "XI")
        return "Nordirland";
    icu::UnicodeString name;
    icu::Locale("", code.c_str()).getDisplayCountry(icu::Locale::getGerman(), name);
    std::string text;
    return name.toUTF8String(text);
}

std::string currency_name(const std::string& code)
{
    // ICU functions do nothing when the status they receive already holds a failure, so it must
    // start as U_ZERO_ERROR.
    UErrorCode status = U_ZERO_ERROR;
    int32_t length = 0;
    // ucurr_getName takes no length for the code and reads up to a terminator, which
    // getTerminatedBuffer provides; the length of the name comes back separately.
    const auto* name = ucurr_getName(icu::UnicodeString::fromUTF8(code).getTerminatedBuffer(), "de",
        UCURR_LONG_NAME, nullptr, &length, &status);
    std::string text;
    return U_SUCCESS(status) ? icu::UnicodeString(name, length).toUTF8String(text) : code;
}

// Pairs each code of a blank-separated string with what name returns for it, in the order of the
// string. Name is a template parameter so that both plain functions and the lambda for exemptions
// fit.
template <class Name>
Codes named(const char* codes, Name name)
{
    Codes list;
    for (const auto& code : split(codes, " "))
        list.push_back({code, name(code)});
    return list;
}

// In the order of the enumeration.
const std::array<Codes, 11>& all_lists()
{
    // Threads that arrive during the first call wait until the array is finished. get_codelist
    // uses the enumerator's value as index, so position decides: units is 5 and must be the sixth
    // entry. A new CodeList value needs its list at the same place and a larger array size; two
    // lists swapped here would still compile.
    static const std::array<Codes, 11> lists{invoice_types(), named(CURRENCIES, currency_name),
        named(COUNTRIES, country_name), vat_categories(), payment_means(), units(), address_schemes(),
        item_classes(), allowance_reasons(), charge_reasons(),
        named(EXEMPTIONS, [](const std::string& code) { return code; })};
    return lists;
}

// Matches exactly, so c62 is not found where C62 is. A code has meaning only within its list: AE
// is reverse charge among the VAT categories and a hot-rolling number among the item classes. The
// pointer leads into the lists of all_lists and stays valid until the program ends; null means not
// listed.
const Code* find(CodeList list, std::string_view code)
{
    const auto& codes = get_codelist(list);
    const auto found = std::ranges::find(codes, code, &Code::code);
    return found == codes.end() ? nullptr : &*found;
}

const Specification BASELINE{"EN16931 (Baseline)", "urn:cen.eu:en16931:2017"};

// Stands in when the scenarios file is absent, unreadable or without a usable id. The extension's
// id is the standard id with a further part appended, so it contains the standard id whole;
// telling the two apart needs the appended part.
std::vector<Specification> built_in_specifications()
{
    return {BASELINE, {"XRechnung 3.0 (Standard)", XRECHNUNG_SPECIFICATION},
        {"XRechnung 3.0 Extension",
            std::string(XRECHNUNG_SPECIFICATION)
                + "#conformant#urn:xeinkauf.de:kosit:extension:xrechnung_3.0"}};
}

std::string label_of(const std::string& id)
{
    if (id == BASELINE.id)
        return BASELINE.label;
    // Matches a number right after xrechnung_ or xrechnung: and takes the first hit; an id without
    // one is labelled 3.0.
    static const std::regex VERSION(R"(xrechnung[_:](\d+\.\d+))");
    std::smatch version;
    const auto number = finds(id, version, VERSION) ? version.str(1) : "3.0";
    const char* kind = "Standard";
    if (id.find("#conformant#urn:xeinkauf.de:kosit:extension") != std::string::npos)
        kind = "Extension";
    else if (id.find("#compliant#urn:xeinkauf.de:kosit:xrechnung:cvd") != std::string::npos)
        kind = "CVD (COVID-19)";
    return fmt::format("XRechnung {} ({})", number, kind);
}

// Gives the place of the first kind whose word occurs in the label: EN16931 (Baseline) is 0,
// XRechnung 3.0 (Standard) 1, an extension 2. Whatever matches none, such as the CVD label, gets 3
// and sorts last. The words must agree with those that label_of and BASELINE write.
int rank_of(const Specification& specification)
{
    constexpr const char* KINDS[] = {"EN16931", "Standard", "Extension"};
    for (int rank = 0; const char* kind : KINDS) {
        if (specification.label.find(kind) != std::string::npos)
            return rank;
        ++rank;
    }
    return static_cast<int>(std::size(KINDS));
}

// What the scenarios for UBL invoices ask of BT-24.
std::vector<Specification> read_scenarios(const std::filesystem::path& path)
{
    static const std::regex IDENTIFIER(R"(CustomizationID\[\s*\.\s*=\s*'([^']+)'\s*\])");
    std::vector<Specification> found;
    const auto document = parse_foreign_xml_file(path);
    const auto* root = xmlDocGetRootElement(document.get());
    for (const auto* node = root; node; node = xml_next(node, root)) {
        if (xml_name(node) != "match")
            continue;
        const auto match = xml_own_text(node);
        std::smatch id;
        if (match.find("/invoice:Invoice/") == std::string::npos || !finds(match, id, IDENTIFIER))
            continue;
        // Two ids can share a label, because label_of reads just the version and the kind. The
        // entry found later replaces the earlier one, so a label stands once in the list and the
        // last scenario in the file decides its id.
        std::erase_if(found, [&](const auto& known) { return known.label == label_of(id.str(1)); });
        found.push_back({label_of(id.str(1)), id.str(1)});
    }
    // The baseline joins only a list that has something in it. An empty result has to stay empty,
    // because get_specifications takes it as the sign to use the built-in ones.
    if (!found.empty() && std::ranges::find(found, BASELINE.label, &Specification::label) == found.end())
        found.push_back(BASELINE);
    // Orders by kind, then by label as text, so 2.3 stands before 3.0 within the standards. As
    // labels are unique here, the order does not depend on that of the file.
    std::ranges::sort(found, {}, [](const auto& entry) { return std::pair(rank_of(entry), entry.label); });
    return found;
}

}

const std::vector<Code>& get_codelist(CodeList list)
{
    return all_lists()[static_cast<size_t>(list)];
}

bool is_listed(CodeList list, std::string_view code)
{
    return find(list, code) != nullptr;
}

std::string get_code_name(CodeList list, std::string_view code)
{
    const auto* known = find(list, code);
    return known ? known->name : std::string(code);
}

// Returns a copy that is made while the lock is still held, so a caller's list stays as it is when
// another thread reads a new file.
std::vector<Specification> get_specifications()
{
    // Read again only when another bundle brings another file.
    static std::mutex mutex;
    // Without a value until the first call, which differs from every path, even an empty one; the
    // first call therefore always reads or reports.
    static std::optional<std::filesystem::path> read_path; // empty: no bundle has one
    static std::filesystem::file_time_type read_time;
    static std::vector<Specification> read;

    const auto path = get_kosit_scenarios_path().value_or(std::filesystem::path());
    std::error_code error;
    const auto time = platform::write_time(path, error);
    const std::scoped_lock lock(mutex);
    if (path != read_path || time != read_time) {
        // Cleared first, so that a failed reading leads to the built-in set and not to the
        // specifications of the bundle before.
        read.clear();
        try {
            if (!path.empty())
                read = read_scenarios(path);
        } catch (const std::exception& failure) {
            LOG.error("scenarios.xml nicht lesbar: {}", failure.what());
        }
        if (read.empty())
            LOG.warning("{}",
                path.empty() ? "scenarios.xml nicht gefunden - nutze Fallback-Werte"
                             : "Keine CustomizationIDs gefunden - nutze Fallback");
        // Remembered after a failure too, so a file that cannot be read is not parsed and reported
        // again at each call, but only when its path or write time differs.
        read_path = path;
        read_time = time;
    }
    return read.empty() ? built_in_specifications() : read;
}

std::string get_customization_id_from_label(std::string_view label)
{
    for (const auto& list : {get_specifications(), built_in_specifications()})
        for (const auto& specification : list)
            if (specification.label == label)
                return specification.id;
    return XRECHNUNG_SPECIFICATION;
}

}
