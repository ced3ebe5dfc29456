/*
 * Turns a finding's rule name and report text into a German sentence and a named invoice field.
 * `explain` tidies the message, takes the rule's name from its head if there is one, and asks
 * `german_text`, which tries four sources in a fixed order: rules that miss one term, fixed
 * sentences, sentences for VAT categories, and patterns over the official wording. Only the last
 * source reads the wording; the others go by the rule's name. `name_term` comes at the end because
 * it searches the final message for a term number. The tables are constant, and each regular
 * expression is built once, on first use.
 */
#include "einvoice/checks/rule_texts.h"

#include "einvoice/model/terms.h"
#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>
#include <span>

namespace orvedo::einvoice {

namespace {

// A row of `REQUIRED` or `TEXTS`, found by the exact name of its rule. In `REQUIRED` the text is a
// bare term number, which `german_text` completes with "fehlt."; in `TEXTS` it is a whole
// sentence. A row can therefore not move from one table to the other without a new text.
struct RuleText {
    std::string_view rule;
    std::string_view text; // "@BT-1" becomes "Rechnungsnummer (BT-1)"
};

// What an invoice must contain: only the term is missing.
constexpr RuleText REQUIRED[] = {
    {"BR-01", "BT-24"},
    {"BR-02", "BT-1"},
    {"BR-03", "BT-2"},
    {"BR-04", "BT-3"},
    {"BR-05", "BT-5"},
    {"BR-06", "BT-27"},
    {"BR-07", "BT-44"},
    {"BR-09", "BT-40"},
    {"BR-11", "BT-55"},
    {"BR-12", "BT-106"},
    {"BR-13", "BT-109"},
    {"BR-14", "BT-112"},
    {"BR-15", "BT-115"},
    {"BR-17", "BT-59"},
    {"BR-18", "BT-62"},
    {"BR-20", "BT-69"},
    {"BR-21", "BT-126"},
    {"BR-22", "BT-129"},
    {"BR-23", "BT-130"},
    {"BR-24", "BT-131"},
    {"BR-25", "BT-153"},
    {"BR-26", "BT-146"},
    {"BR-31", "BT-92"},
    {"BR-32", "BT-95"},
    {"BR-33", "BT-97"},
    {"BR-36", "BT-99"},
    {"BR-37", "BT-102"},
    {"BR-38", "BT-104"},
    {"BR-41", "BT-136"},
    {"BR-42", "BT-139"},
    {"BR-43", "BT-141"},
    {"BR-44", "BT-144"},
    {"BR-45", "BT-116"},
    {"BR-46", "BT-117"},
    {"BR-47", "BT-118"},
    {"BR-48", "BT-119"},
    {"BR-49", "BT-81"},
    {"BR-50", "BT-84"},
    {"BR-52", "BT-122"},
    {"BR-53", "BT-111"},
    {"BR-55", "BT-25"},
    {"BR-56", "BT-63"},
    {"BR-57", "BT-80"},
    {"BR-61", "BT-84"},
    {"BR-62", "BT-34-1"},
    {"BR-63", "BT-49-1"},
    {"BR-65", "BT-158-1"},
    {"BR-CO-04", "BT-151"},
    {"BR-CO-21", "BT-97"},
    {"BR-CO-22", "BT-104"},
    {"BR-CO-23", "BT-139"},
    {"BR-CO-24", "BT-144"},
    {"BR-DE-3", "BT-37"},
    {"BR-DE-4", "BT-38"},
    {"BR-DE-5", "BT-41"},
    {"BR-DE-6", "BT-42"},
    {"BR-DE-7", "BT-43"},
    {"BR-DE-8", "BT-52"},
    {"BR-DE-9", "BT-53"},
    {"BR-DE-10", "BT-77"},
    {"BR-DE-11", "BT-78"},
    {"BR-DE-14", "BT-119"},
    {"BR-DE-15", "BT-10"},
    {"BR-DE-30", "BT-90"},
    {"BR-DE-31", "BT-91"},
    {"BR-DE-CVD-01", "BT-12"},
    {"BR-DE-CVD-02", "BT-17"},
    {"PEPPOL-EN16931-R001", "BT-23"},
    {"PEPPOL-EN16931-R010", "BT-49"},
    {"PEPPOL-EN16931-R020", "BT-34"},
    {"PEPPOL-EN16931-R061", "BT-89"},
};

// Only a number with an @ gets its name from the list of terms. A bare "BT-106" stays as written,
// for sentences that already say what the term is. `REQUIRED` is searched first, so a rule entered
// in both tables would never show its sentence from here. Names with a suffix, such as
// "BR-DE-23-a", need a row of their own, since nothing cuts the suffix off.
constexpr RuleText TEXTS[] = {
    {"BR-08", "Die Anschrift des Verkäufers (BG-5) fehlt."},
    {"BR-10", "Die Anschrift des Käufers (BG-8) fehlt."},
    {"BR-16", "Die Rechnung hat keine Position (BG-25)."},
    {"BR-19", "Die Anschrift des Steuervertreters (BG-12) fehlt."},
    {"BR-27", "@BT-146: Der Preis darf nicht negativ sein."},
    {"BR-28", "@BT-148: Der Preis darf nicht negativ sein."},
    {"BR-29", "Der Leistungszeitraum endet vor seinem Beginn (@BT-73, @BT-74)."},
    {"BR-30", "Der Zeitraum der Position endet vor seinem Beginn (BT-134, BT-135)."},
    {"BR-51", "@BT-87: Höchstens die ersten sechs und die letzten vier Ziffern dürfen genannt sein."},
    {"BR-54", "Eine Eigenschaft des Artikels braucht einen Namen (BT-160) und einen Wert (BT-161)."},
    {"BR-64", "@BT-157: Die Art der Artikelnummer fehlt."},
    {"BR-CO-03", "@BT-7 und @BT-8 dürfen nicht zusammen angegeben sein."},
    {"BR-CO-05", "Grund des Rabatts (BT-97) und sein Code (BT-98) meinen Verschiedenes."},
    {"BR-CO-06", "Grund des Zuschlags (BT-104) und sein Code (BT-105) meinen Verschiedenes."},
    {"BR-CO-07", "Grund des Rabatts der Position (BT-139) und sein Code (BT-140) meinen Verschiedenes."},
    {"BR-CO-08", "Grund des Zuschlags der Position (BT-144) und sein Code (BT-145) meinen Verschiedenes."},
    {"BR-CO-09",
        "Eine USt-IdNr. muss mit dem Länderkürzel beginnen, zum Beispiel DE (BT-31, BT-48 oder BT-63)."},
    {"BR-CO-10",
        "Die Summe der Positionen (BT-106) stimmt nicht mit den Nettobeträgen der Positionen überein."},
    {"BR-CO-11", "Die Summe der Rabatte (BT-107) stimmt nicht mit den einzelnen Rabatten überein."},
    {"BR-CO-12", "Die Summe der Zuschläge (BT-108) stimmt nicht mit den einzelnen Zuschlägen überein."},
    {"BR-CO-13",
        "Der Nettobetrag (BT-109) muss der Summe der Positionen abzüglich der Rabatte und zuzüglich der "
        "Zuschläge entsprechen."},
    {"BR-CO-14",
        "Die Umsatzsteuer (BT-110) muss der Summe der einzelnen Steuerbeträge (BT-117) entsprechen."},
    {"BR-CO-15",
        "Der Rechnungsbetrag mit Umsatzsteuer (BT-112) muss der Summe aus Nettobetrag (BT-109) und "
        "Umsatzsteuer (BT-110) entsprechen."},
    {"BR-CO-16",
        "Der Zahlbetrag (BT-115) muss dem Bruttobetrag (BT-112) abzüglich des bereits Gezahlten (BT-113) "
        "entsprechen, samt Rundung (BT-114)."},
    {"BR-CO-17",
        "Der Steuerbetrag (BT-117) stimmt nicht: Nettobetrag des Steuersatzes (BT-116) mal Steuersatz "
        "(BT-119)."},
    {"BR-CO-18", "Die Aufschlüsselung der Umsatzsteuer (BG-23) fehlt."},
    {"BR-CO-19", "Der Leistungszeitraum (BG-14) hat weder Beginn noch Ende."},
    {"BR-CO-20", "Der Zeitraum der Position (BG-26) hat weder Beginn noch Ende."},
    {"BR-CO-25",
        "Ist der Zahlbetrag (BT-115) positiv, muss ein Fälligkeitsdatum (BT-9) oder müssen "
        "Zahlungsbedingungen (BT-20) angegeben sein."},
    {"BR-CO-26",
        "Der Verkäufer ist nicht eindeutig: Es fehlt seine Kennung (BT-29), Registernummer (BT-30) oder "
        "USt-IdNr. (BT-31)."},
    {"BR-CO-27", "@BT-84: Es darf nur die IBAN oder eine andere Kontonummer angegeben sein."},
    {"BR-DE-1", "Die Angaben zur Zahlung (BG-16) fehlen."},
    {"BR-DE-2", "Der Ansprechpartner des Verkäufers (BG-6) fehlt."},
    {"BR-DE-16", "USt-IdNr. (BT-31) oder Steuernummer (BT-32) des Verkäufers fehlt."},
    {"BR-DE-17", "@BT-3: Diese Art von Rechnung ist in XRechnung nicht vorgesehen."},
    {"BR-DE-18",
        "@BT-20: Skonto muss in der Form #SKONTO#TAGE=14#PROZENT=2.00# angegeben sein, jede Angabe in einer "
        "eigenen Zeile."},
    {"BR-DE-19", "@BT-84: Die IBAN ist falsch; die Prüfziffer stimmt nicht."},
    {"BR-DE-20", "@BT-91: Die IBAN ist falsch; die Prüfziffer stimmt nicht."},
    {"BR-DE-21", "Die Kennung der Spezifikation (BT-24) entspricht nicht der aktuellen Fassung."},
    {"BR-DE-22", "Zwei eingebettete Anhänge haben denselben Dateinamen."},
    {"BR-DE-23-a", "Für eine Überweisung fehlt das Konto des Zahlungsempfängers (BG-17)."},
    {"BR-DE-23-b",
        "Bei einer Überweisung dürfen weder Karte (BG-18) noch Lastschrift (BG-19) angegeben sein."},
    {"BR-DE-24-a", "Für eine Kartenzahlung fehlen die Angaben zur Karte (BG-18)."},
    {"BR-DE-24-b",
        "Bei einer Kartenzahlung dürfen weder Überweisung (BG-17) noch Lastschrift (BG-19) angegeben sein."},
    {"BR-DE-25-a", "Für eine Lastschrift fehlen Mandat und Konto (BG-19)."},
    {"BR-DE-25-b",
        "Bei einer Lastschrift dürfen weder Überweisung (BG-17) noch Karte (BG-18) angegeben sein."},
    {"BR-DE-26", "Eine Rechnungskorrektur soll die korrigierte Rechnung nennen (BG-3)."},
    {"BR-DE-27", "@BT-42: Die Telefonnummer soll mindestens drei Ziffern haben."},
    {"BR-DE-28", "@BT-43: Die E-Mail-Adresse scheint nicht zu stimmen."},
    {"BR-DE-TMP-32",
        "Es fehlt, wann geliefert oder geleistet wurde: Lieferdatum (BT-72) oder Leistungszeitraum (BG-14)."},
    {"BR-FX-EN-04",
        "Es fehlt, wann geliefert oder geleistet wurde: Lieferdatum (BT-72) oder Leistungszeitraum (BG-14)."},
    {"BR-TMP-2", "@BT-124: Die Adresse muss vollständig sein, zum Beispiel https://…"},
    {"BR-B-01", "Geteilte Zahlung (Split Payment) gibt es nur bei Rechnungen innerhalb Italiens."},
    {"PEPPOL-EN16931-R005",
        "@BT-6: Die Währung der Steuerbuchung muss eine andere sein als die der Rechnung."},
    {"PEPPOL-EN16931-R008", "Die Datei enthält leere Angaben."},
    {"PEPPOL-EN16931-R040", "Ein Rabatt oder Zuschlag stimmt nicht mit Grundbetrag mal Prozentsatz überein."},
    {"PEPPOL-EN16931-R041", "Ein Rabatt oder Zuschlag in Prozent braucht seinen Grundbetrag."},
    {"PEPPOL-EN16931-R042", "Ein Rabatt oder Zuschlag mit Grundbetrag braucht seinen Prozentsatz."},
    {"PEPPOL-EN16931-R043", "Bei einem Rabatt oder Zuschlag ist unklar, welches von beiden er ist."},
    {"PEPPOL-EN16931-R044", "Auf einen Einzelpreis darf es keinen Zuschlag geben."},
    {"PEPPOL-EN16931-R046",
        "Der Preis pro Einheit (BT-146) muss dem Preis vor Nachlass (BT-148) abzüglich des Nachlasses "
        "(BT-147) entsprechen."},
    {"PEPPOL-EN16931-R053", "Die Umsatzsteuer darf nur einmal aufgeschlüsselt sein."},
    {"PEPPOL-EN16931-R054",
        "Die Umsatzsteuer in der Währung der Steuerbuchung darf nur einmal angegeben sein."},
    {"PEPPOL-EN16931-R055", "Die Umsatzsteuer hat in beiden Währungen verschiedene Vorzeichen."},
    {"PEPPOL-EN16931-R101",
        "Ein Verweis auf ein Dokument ist in der Position nur als Objektkennung erlaubt."},
    {"PEPPOL-EN16931-R110",
        "Der Zeitraum der Position (BT-134) beginnt vor dem Leistungszeitraum der Rechnung."},
    {"PEPPOL-EN16931-R111",
        "Der Zeitraum der Position (BT-135) endet nach dem Leistungszeitraum der Rechnung."},
    {"PEPPOL-EN16931-R120",
        "Der Nettobetrag der Position (BT-131) muss Menge mal Preis sein, zuzüglich der Zuschläge und "
        "abzüglich der Rabatte."},
    {"PEPPOL-EN16931-R121", "@BT-149: Die Menge zum Preis muss größer als 0 sein."},
    {"PEPPOL-EN16931-R130", "Die Einheit der Menge zum Preis (BT-150) muss die der Position (BT-130) sein."},
    {"CII-DT-097", "Ein Datum ist ungültig."},
    {"UBL-DT-01", "Ein Betrag hat mehr als zwei Nachkommastellen."},
    // Codes that stand in no official list.
    {"BR-CL-01", "@BT-3: Diesen Code gibt es nicht."},
    {"BR-CL-03", "Eine Währung ist kein gültiger Code wie EUR."},
    {"BR-CL-04", "@BT-5 ist kein gültiger Code wie EUR."},
    {"BR-CL-05", "@BT-6 ist kein gültiger Code wie EUR."},
    {"BR-CL-06", "@BT-8: Diesen Code gibt es nicht."},
    {"BR-CL-07", "Die Art einer Objektkennung (BT-18 oder BT-128) ist unbekannt."},
    {"BR-CL-08", "@BT-21: Diesen Code gibt es nicht."},
    {"BR-CL-10", "Die Art einer Kennung ist unbekannt."},
    {"BR-CL-11", "Die Art einer Registernummer ist unbekannt."},
    {"BR-CL-13", "@BT-158-1 ist unbekannt."},
    {"BR-CL-14", "Ein Land ist kein gültiger Code wie DE."},
    {"BR-CL-15", "@BT-159 ist kein gültiger Code wie DE."},
    {"BR-CL-16", "@BT-81: Diesen Code gibt es nicht."},
    {"BR-CL-17", "Diese Steuerkategorie gibt es nicht."},
    {"BR-CL-18", "@BT-151: Diese Steuerkategorie gibt es nicht."},
    {"BR-CL-19", "Den Code für den Grund eines Rabatts gibt es nicht."},
    {"BR-CL-20", "Den Code für den Grund eines Zuschlags gibt es nicht."},
    {"BR-CL-21", "@BT-157: Die Art der Artikelnummer ist unbekannt."},
    {"BR-CL-22", "@BT-121: Diesen Code gibt es nicht."},
    {"BR-CL-23", "@BT-130: Diese Einheit gibt es nicht in der amtlichen Liste."},
    {"BR-CL-24", "@BT-125: Dateien dieser Art dürfen nicht eingebettet sein."},
    {"BR-CL-25", "Die Art einer elektronischen Adresse (BT-34 oder BT-49) ist unbekannt."},
    {"BR-CL-26", "@BT-71: Die Art der Kennung ist unbekannt."},
};

// The official rules repeat about ten sentences for each VAT category.
struct Category {
    std::string_view key; // in the rule's name
    // Stands in quotes before the sentence, because the sentences themselves only say "diese
    // Kategorie" or leave it out.
    std::string_view name;
    // Decides what is said about rates: `taxed` asks for one above 0, `free` for 0, and
    // `not_taxable` for none at all.
    enum Kind { taxed, free, not_taxable } kind;
    bool needs_buyer = false; // his VAT id
    // Turns rule 10 round: with it the missing reason is the mistake, without it a reason that is
    // given.
    bool has_reason = false;
    bool needs_vat_id = false; // the seller's: his tax number is not enough
};

// The flags stand in the order buyer's id, reason, seller's id, and those left out are false. The
// row for G must therefore write its first `false` to reach the other two. Rules of a category
// that is not listed here fall through to the patterns in `FORMS`.
constexpr Category CATEGORIES[] = {
    {"S", "Regelsatz", Category::taxed},
    {"Z", "Nullsatz", Category::free},
    {"E", "Steuerbefreit", Category::free, false, true},
    {"AE", "Umkehrung der Steuerschuldnerschaft", Category::free, true, true},
    {"IC", "Innergemeinschaftliche Lieferung", Category::free, true, true, true},
    {"G", "Ausfuhr", Category::free, false, true, true},
    {"O", "Nicht steuerbar", Category::not_taxable, false, true},
    {"AF", "IGIC (Kanarische Inseln)", Category::taxed},
    {"AG", "IPSI (Ceuta und Melilla)", Category::taxed},
};

// `number` is the end of the rule's name, 5 for "BR-S-05". The categories share the numbers, and
// their fields choose between the wordings, so a new category usually needs only a row in
// `CATEGORIES`.
std::string sentence_of(const Category& category, int number)
{
    // Rules 5, 6 and 7 differ only in the field they name. For the rate of a line, S gives "…
    // (BT-152) muss größer als 0 sein.", Z gives "… muss 0 sein." and O gives "… darf nicht
    // angegeben sein."
    const auto rate = [&](const char* field) {
        return category.kind == Category::taxed ? fmt::format("{} muss größer als 0 sein.", field)
            : category.kind == Category::free   ? fmt::format("{} muss 0 sein.", field)
                                                : fmt::format("{} darf nicht angegeben sein.", field);
    };
    switch (number) {
    case 1:
        return "Die Aufschlüsselung der Umsatzsteuer (BG-23) muss diese Kategorie genau einmal enthalten.";
    case 2:
    case 3:
    case 4:
        // The order of these tests matters. O forbids VAT ids, so it is settled first. IC has both
        // `needs_buyer` and `needs_vat_id` and must get the sentence that also names the buyer;
        // asking for `needs_vat_id` first would lose him. G gets to the last choice and hears that
        // a tax number is not enough, while S hears that either number will do.
        if (category.kind == Category::not_taxable)
            return "Weder Verkäufer noch Käufer dürfen eine USt-IdNr. nennen (BT-31, BT-48).";
        if (category.needs_buyer)
            return "Die USt-IdNr. des Verkäufers (BT-31) oder des Käufers (BT-48) fehlt.";
        return category.needs_vat_id
            ? "Die USt-IdNr. des Verkäufers (BT-31) fehlt. Seine Steuernummer genügt nicht."
            : "USt-IdNr. (BT-31) oder Steuernummer (BT-32) des Verkäufers fehlt.";
    case 5:
        return rate("Der Steuersatz der Position (BT-152)");
    case 6:
        return rate("Der Steuersatz des Rabatts (BT-96)");
    case 7:
        return rate("Der Steuersatz des Zuschlags (BT-103)");
    case 8:
        return "Der Nettobetrag (BT-116) muss der Summe der Positionen dieses Satzes entsprechen, abzüglich "
               "der Rabatte und zuzüglich der Zuschläge.";
    case 9:
        // `free` and `not_taxable` share the second sentence, since neither leads to a tax amount.
        return category.kind == Category::taxed
            ? "Der Steuerbetrag (BT-117) muss Nettobetrag (BT-116) mal Steuersatz (BT-119) sein."
            : "Der Steuerbetrag (BT-117) muss 0 sein.";
    case 10:
        return category.has_reason ? "Der Grund der Steuerbefreiung fehlt (BT-120 oder BT-121)."
                                   : "Es darf kein Grund für eine Steuerbefreiung angegeben sein (BT-120).";
    case 11:
        // This number has two meanings: for O that no other category may stand beside it, for the
        // rest that the time of delivery is missing. Number 12 is split in the same way.
        return category.kind == Category::not_taxable
            ? "Daneben darf es keine andere Steuerkategorie geben (BG-23)."
            : "Lieferdatum (BT-72) oder Leistungszeitraum (BG-14) fehlt.";
    case 12:
        return category.kind == Category::not_taxable
            ? "Alle Positionen müssen diese Kategorie haben (BT-151)."
            : "Das Land der Lieferung (BT-80) fehlt.";
    case 13:
    case 14:
        return "Alle Rabatte und Zuschläge müssen diese Kategorie haben (BT-95, BT-102).";
    default:
        // An unknown number is no failure: the empty text makes `german_text` go on to the
        // official wording.
        return {};
    }
}

// "BR-IC-02"
std::string find_category_text(const std::string& rule)
{
    // "BR-CO-15" and "BR-CL-01" have this form as well. They are turned away by the search in
    // `CATEGORIES`, which has no such keys. "BR-DE-1" already fails for want of a second digit.
    static const std::regex FORM(R"(BR-([A-Z]{1,2})-(\d\d))");
    std::smatch parts;
    if (!matches(rule, parts, FORM))
        return {};
    const auto category = std::ranges::find(CATEGORIES, parts.str(1), &Category::key);
    if (category == std::end(CATEGORIES))
        return {};
    // The pattern guarantees two digits, so `std::stoi` cannot throw. "BR-IC-02" is split into IC
    // and 2 and becomes "Steuerkategorie „Innergemeinschaftliche Lieferung“: Die USt-IdNr. des
    // Verkäufers (BT-31) oder des Käufers (BT-48) fehlt."
    const auto sentence = sentence_of(*category, std::stoi(parts.str(2)));
    return sentence.empty() ? sentence : fmt::format("Steuerkategorie „{}“: {}", category->name, sentence);
}

// Rules that were made by a program name an element or attribute.
struct Form {
    // A regular expression that is compiled only when `find_form_text` is first called, so a
    // mistake in its syntax shows up as an exception then and not in the build.
    const char* official;
    const char* text; // $1 is the first name
};

// The first row that fits wins, so a wide pattern belongs below the narrow ones it would cover.
// "@$1" is filled in two steps: the group turns it into something like "@BT-110", then
// `with_names` adds the term's name. Element names keep their „“, because `with_field_name` looks
// for these quotes later. Example: "Element 'cbc:ID' must occur exactly 1 times." becomes
// "„cbc:ID“ muss genau 1-mal vorkommen."
constexpr Form FORMS[] = {
    {R"(.*maximum number of decimals for the .*\((BT-\d+)\) is 2.*)",
        "@$1: Höchstens zwei Nachkommastellen sind erlaubt."},
    {R"(Only one (BT-\d+) element is allowed on an invoice\.)", "@$1 darf nur einmal angegeben sein."},
    {R"(Any scheme identifier.*)", "Die Art einer Kennung ist unbekannt."},
    {R"(A UBL (?:invoice|credit note) (?:should|shall) not include (?:the |an? )?(.+?)\.?)",
        "„$1“ gehört nicht in eine E-Rechnung."},
    {R"((.+?) ?(?:should|shall) not be (?:present|used)\.?)", "„$1“ gehört nicht in eine E-Rechnung."},
    {R"(Only one (.+?) (?:should|shall) be present.*)", "„$1“ darf nur einmal angegeben sein."},
    {R"((.+?) (?:should|shall|may) (?:exist|occur) maximum (?:once|twice).*)", "„$1“ ist zu oft angegeben."},
    {R"((.+?) must exist exactly once\.?)", "„$1“ muss genau einmal angegeben sein."},
    {R"(Element (?:variant )?'(.+)' must occur exactly (\d+) times\.)", "„$1“ muss genau $2-mal vorkommen."},
    {R"(Element (?:variant )?'(.+)' may occur at maximum (\d+) times\.)",
        "„$1“ darf höchstens $2-mal vorkommen."},
    {R"(Element (?:variant )?'(.+)' must occur at least (\d+) times\.)",
        "„$1“ muss mindestens $2-mal vorkommen."},
    {R"((?:Element|Attribute) (?:variant )?'?(.+?)'? ?(?:is )?marked as not used in the given context\.)",
        "„$1“ ist hier nicht vorgesehen."},
    {R"(Attribute '?([^' ]+)'? is required in this context\.)", "Die Angabe „$1“ fehlt."},
    {R"(Value of '([^']+)' is not allowed\.)", "Der Wert von „$1“ ist nicht erlaubt."},
    // Of the schema, in the words of the official validator and of our own check.
    {R"xx(cvc-complex-type\.2\.4\.[a-z]: .*element '\{?(?:"[^"]*":)?([\w:]+)\}?'.*)xx",
        "„$1“ steht an falscher Stelle oder gehört nicht in die Rechnung."},
    {R"(cvc-[\w.-]+: (?:Value )?'([^']*)' (?:is not|with).*)", "„$1“ ist hier kein gültiger Wert."},
    {R"(.*Element '(?:\{[^}]*\})?([\w:]+)': This element is not expected\..*)",
        "„$1“ steht an falscher Stelle oder gehört nicht in die Rechnung."},
    {R"(.*Element '(?:\{[^}]*\})?([\w:]+)': Missing child element\(s\)\..*)", "In „$1“ fehlen Angaben."},
    {R"(.*Element '(?:\{[^}]*\})?([\w:]+)': '([^']*)' is not a valid value.*)",
        "„$2“ ist kein gültiger Wert für „$1“."},
};

// A number that the list of terms does not have comes back alone, so the sentence around it still
// reads well.
std::string named_term(const std::string& number)
{
    const auto* term = find_term(number);
    return term ? fmt::format("{} ({})", term->name, number) : number;
}

std::string with_names(std::string text)
{
    // The optional second part keeps "@BT-158-1" whole. Without it BT-158 would be looked up and
    // "-1" would be left standing behind its name.
    static const std::regex TERM(R"(@(BT-\d+(-\d+)?))");
    // Each replacement changes the text that `found` points into, so the search starts afresh
    // every time. It comes to an end because the number is put back without its @, which leaves
    // one mark fewer after each round.
    for (std::smatch found; finds(text, found, TERM);)
        text.replace(found.position(), found.length(), named_term(found.str(1)));
    return text;
}

std::string find_form_text(const std::string& official)
{
    // Compiling the patterns is the slow part, so it is done once and kept in the order of
    // `FORMS`. C++ makes other threads wait while the first one fills a static variable.
    static const auto forms = [] {
        std::vector<std::pair<std::regex, const char*>> forms;
        for (const auto& form : FORMS)
            forms.emplace_back(std::regex(form.official, std::regex::optimize), form.text);
        return forms;
    }();
    // Some list everything that is allowed, after what we look for.
    const auto beginning = matched_part(official);
    // `found` holds iterators into `beginning`, which must therefore be a variable that lives
    // until `format` has built the sentence.
    std::smatch found;
    for (const auto& [form, text] : forms)
        if (matches(beginning, found, form))
            return with_names(found.format(text));
    return {};
}

// Compares whole names, one row after the other. The pointer leads into a constant table and stays
// valid for good; null sends `german_text` to its next source.
const std::string_view* find_text(std::span<const RuleText> texts, std::string_view rule)
{
    const auto found = std::ranges::find(texts, rule, &RuleText::rule);
    return found == texts.end() ? nullptr : &found->text;
}

// The profile EXTENDED has milder copies of the common rules: BR-FXEXT-CO-15, BR-FXEXT-BR-22.
std::string common_rule(const std::string& rule)
{
    // The short name serves only the search; the finding keeps the name from the report.
    // "BR-FXEXT-S-08" becomes "BR-S-08" and so gets to the sentences for VAT categories too.
    constexpr std::string_view PREFIX = "BR-FXEXT-";
    if (!rule.starts_with(PREFIX))
        return rule;
    // Cuts off nine characters. "BR-FXEXT-CO-15" leaves "CO-15", which needs its "BR-" back, while
    // "BR-FXEXT-BR-22" leaves "BR-22", which already has it.
    const auto name = rule.substr(PREFIX.size());
    return name.starts_with("BR-") ? name : "BR-" + name;
}

// Goes from the most exact source to the vaguest: a rule with its own row never gets to the
// patterns, even if its wording would fit one. For BR-07 the row holds BT-44, and the answer is
// that term's name and number with " fehlt." behind it. An empty result tells `explain` to keep
// the report's text.
std::string german_text(const std::string& rule_name, const std::string& official)
{
    const auto rule = common_rule(rule_name);
    if (const auto* term = find_text(REQUIRED, rule))
        return named_term(std::string(*term)) + " fehlt.";
    if (const auto* text = find_text(TEXTS, rule))
        return with_names(std::string(*text));
    if (auto text = find_category_text(rule); !text.empty())
        return text;
    return find_form_text(official);
}

// "Der Wert von „ram:CountryID“ ist nicht erlaubt."
std::string with_field_name(const std::string& message, const std::string& name)
{
    // Quotes and prefix are both required: „ram:CountryID“ is replaced, but a rejected value such
    // as „EUR“ stays.
    static const std::regex ELEMENT("„\\w{1,9}:\\w{1,60}“");
    return std::regex_replace(message, ELEMENT, "„" + name + "“");
}

// Fills `term` and `field` only where they are still empty, so whatever was set before `explain`
// is kept.
void name_term(Finding& finding)
{
    static const std::regex TERM(R"(\bB[TG]-\d+(-\d+)?\b)");
    std::smatch term;
    // The first number in the message wins, groups such as BG-25 included. The sentence for
    // BR-CO-10 names only BT-106, so that becomes the term. The order of the numbers in a sentence
    // of `TEXTS` thus decides which field a finding belongs to.
    if (finding.term.empty() && finds(finding.message, term, TERM))
        finding.term = term.str();
    // The place in the file counts only if the message names no term. Such a message may still
    // quote an XML element, so its name is exchanged for the field's here and in no other case.
    if (const auto* named = finding.term.empty() ? find_term_at(finding.place) : nullptr) {
        finding.term = named->number;
        finding.message = with_field_name(finding.message, named->name);
    }
    // A term that the list does not have leaves `field` empty.
    if (const auto* known = find_term(finding.term); known && finding.field.empty())
        finding.field = known->name;
}

}

void explain(Finding& finding)
{
    // "[BR-CO-16]-Amount due …": some reports name the rule only here.
    static const std::regex HEAD(R"(^\[([A-Z][A-Za-z0-9-]+)\][\s:-]*)");
    std::smatch head;
    auto official = collapse_blanks(finding.message);
    // A name in the head replaces the rule that the finding came with. `head` points into
    // `official`, so it has to be read before `erase` changes that string. "[BR-CO-16]-Amount due
    // …" gives the rule "BR-CO-16" and leaves "Amount due …", as the pattern also takes the dash
    // after the bracket.
    if (finds(official, head, HEAD)) {
        finding.rule = head.str(1);
        official.erase(0, head.length());
    }
    // Stored even if no German sentence follows, so an untranslated message at least loses its
    // head and surplus blanks.
    finding.message = official;
    if (auto text = german_text(finding.rule, official); !text.empty()) {
        // `official` is filled only together with a German sentence; otherwise the report's words
        // are the message itself.
        finding.message = std::move(text);
        finding.official = std::move(official);
    }
    // Must follow the translation: a German sentence often names a term that the official wording
    // lacks.
    name_term(finding);
}

}
