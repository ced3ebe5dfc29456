/*
 * Keeps the German help texts for the fields of the party forms and finds them by a short key.
 * PartyFields::add() passes the help key of a row to info_text() and builds an info icon from the
 * answer, or none when the answer is empty. The table is constant and needs no setup, so lookups
 * depend on no earlier call and leave nothing behind.
 */
#include "ui/widgets/dialogs/party_tables.h"

namespace orvedo::ui {

namespace {

// Each entry pairs a key with the text for it. The keys are distinct, so the order of the entries
// has no effect on what is found. The pieces of a text are joined into one literal, which is why
// each line carries its own "\n" and an empty "\n" makes a blank line; without it two lines would
// run together. The text must not be a null pointer, because info_text() builds a std::string from
// it. A new key has to be spelled the same here and in the row that uses it, as a mismatch raises
// no error and only leaves the field without its icon.
constexpr std::pair<std::string_view, const char*> INFO_TEXTS[] = {
    {"global_id",
        "Leitweg-ID für öffentliche Auftraggeber\n"
        "oder GLN (Global Location Number).\n"
        "\n"
        "BT-10-Logik:\n"
        "• B2G: Leitweg-ID wird als Käuferreferenz (BT-10) verwendet.\n"
        "• B2B: BT-10 kommt aus Endpoint-ID.\n"
        "\n"
        "PFLICHT für XRechnung an Behörden!"},
    {"global_id_scheme",
        "Schema-Code der Leitweg-ID:\n"
        "\n"
        "• 0204 = Leitweg-ID (Deutschland)\n"
        "• 0088 = GLN (Global Location Number)\n"
        "• 0060 = DUNS (Dun & Bradstreet)\n"
        "• 0177 = ODETTE\n"
        "• 9956 = Benutzerdefiniert"},
    {"endpoint_id",
        "Endpoint-ID (BT-34/BT-49)\n"
        "\n"
        "Elektronische Adresse gemäß EAS.\n"
        "Beispiele: Leitweg-ID, GLN, etc.\n"
        "\n"
        "BT-10-Logik:\n"
        "• B2B: Endpoint-ID wird als Käuferreferenz (BT-10) genutzt.\n"
        "• B2G: BT-10 kommt aus Leitweg-ID.\n"
        "\n"
        "Dokumenteditor:\n"
        "Erweiterte Informationen > Referenzen > Käuferreferenz (BT-10)\n"
        "kann dokumentbezogen überschrieben werden.\n"
        "\n"
        "E-Mail (einfacher Fall):\n"
        "schemeID = \"EM\" und als Wert die E-Mail-Adresse."},
    {"endpoint_scheme",
        "Endpoint-Schema (EAS Code)\n"
        "\n"
        "Muss aus der offiziellen EAS-Liste stammen.\n"
        "Kein Default – bitte explizit auswählen.\n"
        "\n"
        "BT-10-Logik:\n"
        "• B2B: Endpoint-ID + Endpoint-Schema pflegen.\n"
        "• B2G: Leitweg-ID + passendes Schema (typisch 0204) pflegen.\n"
        "\n"
        "E-Mail (einfacher Fall):\n"
        "schemeID = \"EM\" und als Wert die E-Mail-Adresse."},
    {"hr_no",
        "Handelsregisternummer\n"
        "\n"
        "Beispiel: HRB 12345 B\n"
        "(Pflichtangabe für Kapitalgesellschaften)"},
    {"register",
        "Registergericht und Nummer, wie sie unten auf dem Briefbogen stehen\n"
        "\n"
        "Beispiel: Amtsgericht Kiel, HRB 12345\n"
        "\n"
        "Eine GmbH nennt dahinter auch ihre Geschäftsführer:\n"
        "Amtsgericht Kiel, HRB 12345, Geschäftsführerin: Anna Voß"},
    {"legal_form",
        "Rechtsform des Unternehmens\n"
        "\n"
        "Beispiele:\n"
        "• GmbH (Gesellschaft mit beschränkter Haftung)\n"
        "• AG (Aktiengesellschaft)\n"
        "• e.K. (eingetragener Kaufmann)\n"
        "• GbR (Gesellschaft bürgerlichen Rechts)"},
    {"small_business",
        "Kleinunternehmer gemäß §19 UStG\n"
        "\n"
        "Keine Umsatzsteuer-Ausweisung auf Rechnungen.\n"
        "Jahresumsatz unter 25.000 € (Vorjahr)\n"
        "und 100.000 € (laufendes Jahr)."},
    {"vat_id",
        "Umsatzsteuer-Identifikationsnummer\n"
        "\n"
        "Format: DE + 9 Ziffern\n"
        "Beispiel: DE123456789\n"
        "\n"
        "Pflicht für innergemeinschaftliche Lieferungen."},
    {"tax_no",
        "Steuernummer\n"
        "\n"
        "Format: XX/XXX/XXXXX\n"
        "Beispiel: 12/345/67890\n"
        "\n"
        "Vom Finanzamt vergeben."},
    {"datev_debtor",
        "DATEV-Debitorennummer\n"
        "\n"
        "Für DATEV-Export.\n"
        "Automatisch generiert wenn leer."},
    {"datev_creditor",
        "DATEV-Kreditorennummer\n"
        "\n"
        "Für DATEV-Export.\n"
        "Automatisch generiert wenn leer."},
    {"bank_account_holder",
        "Kontoinhaber\n"
        "\n"
        "Kann vom Firmennamen abweichen.\n"
        "Z.B. Geschäftsführer als Kontoinhaber."},
    {"address_addition",
        "Adresszusatz\n"
        "\n"
        "Beispiele:\n"
        "• c/o Erika Beispiel\n"
        "• Gebäude A\n"
        "• 3. Etage\n"
        "• Hintereingang"},
    {"department",
        "Abteilung\n"
        "\n"
        "Beispiele:\n"
        "• Einkauf\n"
        "• Buchhaltung\n"
        "• Vertrieb\n"
        "• Geschäftsführung"},
    {"contact_person",
        "Ansprechpartner im Unternehmen\n"
        "\n"
        "Name der primären Kontaktperson."},
};

}

// Goes through the table from the top and returns a copy of the first text whose key matches, so
// the caller owns the result. The search is linear, which is enough for a short table that is
// asked once for each row while a form is built.
std::string info_text(std::string_view key)
{
    // The whole key has to match, including case: "global_id" does not find "global_id_scheme",
    // and "VAT_ID" finds nothing.
    for (const auto& [name, text] : INFO_TEXTS) {
        if (name == key)
            return text;
    }
    // An unknown key is no error. The caller reads the empty text as a field without help.
    return {};
}

}
