/*
 * Finds the help text for a form label in a fixed table and formats it as one line. A label is
 * tried as it stands, then stripped of its terms and remarks, then by the business term written in
 * it. The overview has one more fallback, the name of the term from the term list, before it says
 * that there is no tooltip. The table is constant and the lookups keep no results, so calls do not
 * affect each other.
 */
#include "einvoice/checks/field_help.h"

#include "einvoice/model/terms.h"
#include "foundation/text.h"

#include <optional>
#include <regex>

namespace orvedo::einvoice {

namespace {

// The views point at string literals and stay valid for the whole run.
struct FieldTooltip {
    std::string_view label;
    std::string_view term; // one number, or several joined by " / "
    std::string_view description;
};

// Labels must match to the letter, blanks and umlauts included. Row order matters where a term
// occurs twice: a search for BT-34 finds "E-Mail (Verkäufer)" before "Leitweg-ID (Verkäufer)", and
// BT-125 finds the file name before the embedded file. Put the row that should answer for a term
// first.
constexpr FieldTooltip FIELD_TOOLTIPS[] = {
    {"Rechnungsnummer", "BT-1", "Eindeutige Rechnungsnummer"},
    {"Rechnungsdatum", "BT-2", "Ausstellungsdatum der Rechnung"},
    {"Rechnungsart", "BT-3", "Art des Belegs (z.B. 380=Rechnung, 381=Gutschrift)"},
    {"Währung", "BT-5", "Währung aller Beträge (z.B. EUR)"},
    {"Leitweg-ID", "BT-10", "Leitweg-ID für öffentliche Auftraggeber (z.B. 992-12345-67)"},
    {"Fälligkeitsdatum", "BT-9", "Tag, bis zu dem zu zahlen ist"},
    {"Rechnungsnotiz", "BT-22", "Freier Text zur ganzen Rechnung"},
    {"Verkäufer Name", "BT-27", "Vollständiger Name des Unternehmens"},
    {"USt-ID Verkäufer", "BT-31", "Umsatzsteuer-ID (z.B. DE123456789)"},
    {"Straße (Verkäufer)", "BT-35", "Straße und Hausnummer"},
    {"PLZ (Verkäufer)", "BT-38", "Postleitzahl"},
    {"Ort (Verkäufer)", "BT-37", "Ort des Unternehmens"},
    {"Land (Verkäufer)", "BT-40", "Ländercode mit zwei Buchstaben (z.B. DE)"},
    {"Ansprechpartner (Verkäufer)", "BT-41", "Wer Fragen zur Rechnung beantwortet"},
    {"Telefon (Verkäufer)", "BT-42", "Telefonnummer"},
    {"E-Mail (Verkäufer)", "BT-34", "E-Mail-Adresse (Pflichtfeld!)"},
    {"Leitweg-ID (Verkäufer)", "BT-34", "Elektronische Adresse (Endpoint)"},
    {"Endpoint Scheme (Verkäufer)", "BT-34-1", "Endpoint-Schema (z.B. 0204=Leitweg-ID)"},
    {"Käufer Name", "BT-44", "Vollständiger Name des Kunden"},
    {"Straße (Käufer)", "BT-50", "Straße und Hausnummer des Kunden"},
    {"PLZ (Käufer)", "BT-53", "Postleitzahl des Kunden"},
    {"Ort (Käufer)", "BT-52", "Ort des Kunden"},
    {"Land (Käufer)", "BT-55", "Ländercode mit zwei Buchstaben (z.B. AT)"},
    {"USt-ID (Käufer)", "BT-48", "Nötig für EU-Lieferungen und Reverse Charge"},
    {"Leitweg-ID (Käufer)", "BT-49", "Elektronische Adresse des Kunden"},
    {"Endpoint Scheme (Käufer)", "BT-49-1", "Art der Adresse (z.B. EM=E-Mail)"},
    {"Position ID", "BT-126", "Nummer der Position"},
    {"Artikelname", "BT-153", "Bezeichnung der Ware oder Leistung"},
    {"Menge", "BT-129", "Gelieferte Menge in der Einheit der Position"},
    {"Einheit", "BT-130", "Code der Einheit (z.B. C62=Stück, HUR=Stunde)"},
    {"Nettobetrag (Position)", "BT-131", "Menge mal Preis, nach Rabatt und Zuschlag"},
    {"Steuerkategorie", "BT-151", "Art der Besteuerung (z.B. S=Regelsatz)"},
    {"Steuersatz", "BT-152", "Umsatzsteuer in Prozent (z.B. 19)"},
    {"Zahlungsart", "BT-81", "Code der Zahlungsart (z.B. 58=SEPA-Überweisung)"},
    {"IBAN", "BT-84 / BT-91", "IBAN für Überweisung (BT-84) oder Lastschrift (BT-91)"},
    {"BIC", "BT-86", "Kennung der Bank"},
    {"Kontoinhaber", "BT-85", "Name, auf den das Konto läuft"},
    {"Verwendungszweck", "BT-83", "Text, den der Kunde beim Zahlen angibt"},
    {"Mandate ID", "BT-89", "Referenz des SEPA-Lastschriftmandats"},
    {"Creditor ID", "BT-90", "Gläubiger-ID (z.B. DE98ZZZ09999999999)"},
    {"Card PAN", "BT-87", "Kartennummer, höchstens die letzten Ziffern"},
    {"Card Holder", "BT-88", "Name auf der Karte"},
    {"Zahlungsbedingungen", "BT-20", "Zahlungsziel und Skonto in Worten"},
    {"Lieferdatum", "BT-72", "Tag der Lieferung oder Leistung"},
    {"Straße (Lieferung)", "BT-75", "Straße und Hausnummer der Lieferadresse"},
    {"PLZ (Lieferung)", "BT-78", "Postleitzahl der Lieferadresse"},
    {"Ort (Lieferung)", "BT-77", "Ort der Lieferadresse"},
    {"Land (Lieferung)", "BT-80", "Ländercode der Lieferadresse (z.B. DE)"},
    {"Bestellnummer", "BT-13", "Nummer der Bestellung des Kunden"},
    {"Vertragsnummer", "BT-12", "Nummer des Vertrags"},
    {"Projektreferenz", "BT-11", "Kennung des Projekts"},
    {"Leistungszeitraum Start", "BT-73", "Erster Tag der Leistung"},
    {"Leistungszeitraum Ende", "BT-74", "Letzter Tag der Leistung"},
    {"Rabatt/Zuschlag Art", "BG-20/21", "Art: Rabatt (BG-20) oder Zuschlag (BG-21)"},
    {"Betrag (Rabatt)", "BT-92", "Rabatt auf die ganze Rechnung, netto"},
    {"Prozentsatz (Rabatt)", "BT-94", "Rabatt in Prozent"},
    {"Grund (Rabatt)", "BT-97", "Grund des Rabatts in Worten"},
    {"Grund-Code (Rabatt)", "BT-98", "Code des Grundes (z.B. 95=Rabatt)"},
    {"Betrag (Zuschlag)", "BT-99", "Zuschlag auf die ganze Rechnung, netto"},
    {"Prozentsatz (Zuschlag)", "BT-101", "Zuschlag in Prozent"},
    {"Grund (Zuschlag)", "BT-104", "Grund des Zuschlags in Worten"},
    {"Grund-Code (Zuschlag)", "BT-105", "Code des Grundes (z.B. FC=Frachtkosten)"},
    {"Anhang Beschreibung", "BT-123", "Was der Anhang enthält"},
    {"Anhang Dateiname", "BT-125", "Dateiname des Anhangs"},
    {"Anhang MIME-Type", "BT-125-1", "Dateityp (z.B. application/pdf)"},
    {"Anhang Embedded", "BT-125", "Eingebettete Datei (Base64-codiert)"},
    {"Anhang URL", "BT-124", "Adresse, unter der der Anhang im Netz liegt"},
};

// `term` owns its text because it may be one piece cut from a joined cell, which would not outlive
// the search. `description` can stay a view into the table.
struct Help {
    std::string term;
    std::string_view description;
};

// "PLZ" for "PLZ (BT-38) – Pflichtfeld".
std::string normalized(std::string_view label)
{
    // Only brackets that open with BT or BG go, so "(Verkäufer)" stays and still tells seller from
    // buyer. Static, as building a regex costs far more than using it.
    static const std::regex TERMS(R"(\s*\(B[TG][^)]*\)\s*)");
    // A blank replaces the bracket because the pattern also eats the blanks around it. Without it
    // "PLZ (BT-38) – Pflichtfeld" would become "PLZ– Pflichtfeld", and the search for " – " below
    // would miss the dash.
    auto text = std::regex_replace(trimmed(label), TERMS, " ");
    // The blanks around each dash keep "E-Mail" and "Leitweg-ID" whole. The kinds are tried in
    // this order, wherever they stand, and the first kind found makes the only cut: "A - B – C"
    // becomes "A - B".
    for (const char* dash : {" – ", " - ", " — "})
        if (const auto place = text.find(dash); place != std::string::npos) {
            text.resize(place);
            break;
        }
    return collapse_blanks(text);
}

// Answers the term cell whole, so "IBAN" gives "BT-84 / BT-91", where a search by term gives just
// the one asked for.
std::optional<Help> find_label(std::string_view label)
{
    for (const auto& row : FIELD_TOOLTIPS)
        if (row.label == label)
            return Help{std::string(row.term), row.description};
    return std::nullopt;
}

// The first BT number wins, and a BG number counts only when there is no BT: "BG-20, BT-92" gives
// "BT-92". The optional ending is taken along, so "BT-34-1" is not mistaken for "BT-34". Empty
// when the label names neither.
std::string term_in(const std::string& label)
{
    static const std::regex TERM(R"(BT-\d+(-\d+)?)");
    static const std::regex GROUP(R"(BG-\d+(/\d+)?)");
    // The match holds positions inside `label`, so the text is copied out before returning.
    std::smatch found;
    const bool has_term = std::regex_search(label, found, TERM) || std::regex_search(label, found, GROUP);
    return has_term ? found.str() : std::string();
}

// The first row that names the term.
std::optional<Help> find_term_in(const std::string& label)
{
    const auto wanted = term_in(label);
    // Cells are split so that either number of "BT-84 / BT-91" is found. "BG-20/21" has no blanks
    // around its slash and stays one term, just as the group pattern reads it.
    for (const auto& row : FIELD_TOOLTIPS)
        for (const auto& term : split(row.term, " / "))
            if (!wanted.empty() && term == wanted)
                return Help{term, row.description};
    return std::nullopt;
}

// The last resort for a term that no row of the table explains: the line then shows the term with
// its name only.
std::string name_of_term_in(const std::string& label)
{
    const auto term = term_in(label);
    const auto name = term_name(term);
    return name.empty() ? "(kein Tooltip)" : term + " - " + name;
}

// Goes from exact to loose, and the first hit wins. "PLZ (Verkäufer) (BT-38) – Pflichtfeld" is
// found by its stripped label, "PLZ (BT-38)" only by its term, as no row is called "PLZ". The last
// step needs the original label because stripping has removed the term.
std::optional<Help> find_help(const std::string& label)
{
    if (auto help = find_label(label))
        return help;
    if (auto help = find_label(normalized(label)))
        return help;
    return find_term_in(label);
}

}

// Unlike the overview, this does not fall back to the name of the term: a label without a row
// gives an empty text.
std::string get_tooltip_text(std::string_view field_name)
{
    const auto help = find_help(std::string(field_name));
    return help ? help->term + ": " + std::string(help->description) : "";
}

std::string build_tooltip_overview(const std::vector<std::string>& field_names)
{
    std::vector<std::string> lines;
    for (const auto& name : field_names) {
        // A label that is nothing but a term could be stripped to nothing; the original name is
        // then shown. The lookups below also take the original, since they need the term in it.
        const auto shown = text_or(normalized(name), name);
        const auto help = find_help(name);
        lines.push_back(help ? shown + ": " + help->term + " - " + std::string(help->description)
                             : shown + ": " + name_of_term_in(name));
    }
    // Lines keep the order of `field_names`, repeated names included, with no line break at the
    // end; no names give an empty text.
    return join(lines, "\n");
}

}
