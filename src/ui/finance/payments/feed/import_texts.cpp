/*
 * Puts the outcome of a statement import into words and supplies the sample file and the help
 * text. import_notice() decides in steps: first an ERROR status, then the reasons that have a text
 * of their own, and what is left is reported as success. sample_statement_csv() and import_help()
 * draw on the same SAMPLE rows, so a change to the columns reaches both.
 */
#include "ui/finance/payments/feed/import_texts.h"

#include "foundation/files/csv.h"
#include "foundation/text.h"

#include <array>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using finance::ImportReason;

using SampleRow = std::array<const char*, 8>;
// The first row is the header, and the cells of the others follow its order. Each row needs all
// eight cells, with "" for a missing value as in the last one: a cell left out would be a null
// pointer, from which no string can be built.
constexpr SampleRow SAMPLE[] = {
    {"booking_date", "value_date", "amount", "purpose", "bank_reference", "counterparty_name",
        "counterparty_iban", "currency"},
    {"2026-03-01", "2026-03-01", "-49,90", "Büromaterial", "RE-2026-0001", "Muster GmbH",
        "DE44500105175407324931", "EUR"},
    {"2026-03-03", "2026-03-03", "1200,00", "Kundenzahlung März", "INV-2026-0032", "Beispielkunde AG",
        "DE75512108001245126199", "EUR"},
    {"2026-03-05", "", "-19,95", "Gebühren", "BANK-FEE-03", "Bank", "", "EUR"},
};

std::string counts(const finance::ImportResult& result, bool with_errors)
{
    // The error line brings its own line break, so leaving it out leaves no gap. With 12 imported,
    // 3 duplicates and 15 read, the success notice gets three lines, the last one "Gesamt gelesen:
    // 15".
    return fmt::format("Neu importiert: {}\nIgnoriert/Dubletten: {}\n{}Gesamt gelesen: {}", result.imported,
        result.duplicates, with_errors ? fmt::format("Warn-/Fehlerzeilen: {}\n", result.errors) : "",
        result.total);
}

}

ImportNotice import_notice(const finance::ImportResult& result)
{
    // An empty message adds nothing, not even the caption; any other follows after a blank line.
    const auto with = [&](const char* caption) {
        return result.message.empty() ? std::string() : fmt::format("\n\n{}: {}", caption, result.message);
    };
    // Starts with its own line break, so it can end any of the texts, and is empty when there is
    // no label.
    const auto profile
        = result.csv_profile.label.empty() ? std::string() : "\nCSV-Profil: " + result.csv_profile.label;
    using Kind = ImportNotice::Kind;
    // Tested before the reason, so an ERROR is reported as such whatever reason comes with it.
    if (result.status == "ERROR")
        return {Kind::error, "Import Fehler",
            "Beim Import ist ein Fehler aufgetreten. Bitte prüfen Sie Logs/Historie." + with("Details")
                + profile};
    switch (result.reason) {
    // Both cases share one text, which gives only the number of duplicates.
    case ImportReason::duplicate_file:
    case ImportReason::duplicate_only:
        return {Kind::info, "Import Info",
            fmt::format("Datei bereits importiert oder alle Buchungen sind Dubletten.\n\n"
                        "Ignoriert/Dubletten: {}{}",
                result.duplicates, profile)};
    case ImportReason::profile_mismatch:
        return {Kind::warning, "Import Warnung",
            "CSV konnte mit den eingebauten CSV-Profilen nicht sinnvoll importiert werden.\n"
            "Bitte Dateistruktur/Spaltenzuordnung prüfen."
                + with("Details") + profile};
    case ImportReason::no_importable_rows:
        return {Kind::warning, "Import Warnung",
            "Es wurden keine importierbaren Buchungszeilen gefunden.\nBitte Dateiinhalt und Format prüfen."
                + with("Details") + profile};
    case ImportReason::parse_warning:
        return {Kind::warning, "Import Warnung",
            "Import mit Warnungen abgeschlossen.\n\n" + counts(result, true) + with("Hinweis") + profile};
    // Named one by one instead of a default, so that the compiler can warn when a new reason is
    // not handled here.
    case ImportReason::success:
    case ImportReason::error:
    case ImportReason::likely_duplicates: // has been asked about
        break;
    }
    return {
        Kind::success, "Import erfolgreich", "Import abgeschlossen.\n\n" + counts(result, false) + profile};
}

std::string sample_statement_csv()
{
    // The UTF-8 byte order mark lets spreadsheet programs read the umlauts in the sample
    // correctly.
    std::string csv = "\xEF\xBB\xBF";
    for (const auto& row : SAMPLE)
        append_csv_row(csv, {row.begin(), row.end()}, {.line_end = "\n"});
    return csv;
}

std::string import_help()
{
    // Joined with semicolons because the amounts contain a comma: "-49,90" stays one field without
    // quotes.
    const auto example = [](const SampleRow& row) { return join({row.begin(), row.end()}, ";"); };
    return fmt::format(
        "Unterstützte Formate:\n- CAMT.053\n- MT940\n- CSV (inkl. DKB-Umsatzliste Girokonto)\n\n"
        "CSV-Profile:\n- DKB Umsatzliste wird automatisch erkannt (Meta-Vorspann + Header)\n"
        "- Sonst gilt das eingebaute Default-CSV-Profil\n\n"
        "CSV – unterstützte Grundformen:\n1. Betrag mit Vorzeichen\n2. Betrag + Typ/Richtung\n"
        "3. Getrennte Debit-/Credit-Spalten\n\n"
        "CSV – mindestens nötig:\n- Buchungsdatum\n- Betrag bzw. Debit/Credit\n"
        "- Typ/Richtung oder eindeutige Vorzeichenlogik\n"
        "- Mindestens eines von: Verwendungszweck, Referenz, Gegenpartei\n\n"
        "CSV – sinnvoll zusätzlich:\n- Valuta, Name, IBAN, Währung\n\n"
        "Beispiel (CSV):\n{}\n{}\n\n"
        "Wichtige Hinweise:\n- Summen-/Saldozeilen werden nicht importiert\n"
        "- Bei unpassender Struktur erscheint eine Warnung\n"
        "- Im Zweifel zuerst mit einer kleinen Testdatei prüfen\n\n"
        "Tipp: „Importieren“, „Beispiel-CSV herunterladen“ speichert eine passende Vorlage.\n\n"
        "MT940-Kontoauszugsdateien werden unterstützt.",
        example(SAMPLE[0]), example(SAMPLE[1]));
}

}
