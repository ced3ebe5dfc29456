/*
 * Holds the German texts for everything that can stop an output, and translates between a
 * `Failure` and its code as a string. Both look-ups search the one table from the top and take the
 * first match, so the order of rows counts where a failure has more than one. The table is
 * constant and nothing here changes state.
 */
#include "einvoice/outgoing/failures.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

// Shared by both failures of an attachment that is to be merged: with either, the way out is to
// keep the file separate or to take another.
constexpr const char* SEPARATE = "Im Dokumenteditor die Anhangmethode „SEPARATE“ wählen, oder einen anderen "
                                 "Anhang nehmen.";
// For failures where the reader has nothing to correct in the invoice, only a retry or a report to
// support.
constexpr const char* AGAIN = "Den Vorgang erneut starten. Bleibt der Fehler, ein Support-Bundle erstellen.";
// Serves all three veraPDF failures, whether it is missing, slow or does not start.
constexpr const char* FIND_VERAPDF = "veraPDF installieren, oder seinen Ort angeben.";

// Rows are filled by position: failure, code, title, what happened, then what to do and the
// `Remedy`. A row may stop early, and the members left out keep their defaults; one with a
// `Remedy` but no advice needs the empty string between, as `validator_not_run` has. Codes must
// stay unique, or the later row could not be found by its code. `letter_not_kept` has two rows on
// purpose: both codes lead to the same failure, but its text comes from the first, „Basis-PDF
// nicht registriert“.
constexpr FailureText FAILURES[] = {
    {Failure::none, "", "", ""},
    {Failure::cancelled, "cancelled", "Abgebrochen", "Der Vorgang wurde abgebrochen."},
    {Failure::incomplete, "invoice_incomplete", "Angaben fehlen",
        "Der Rechnung fehlen Angaben, oder sie widersprechen sich."},
    {Failure::rejected, "xrechnung_kosit_gate_failed", "Prüfung nicht bestanden",
        "Die amtlichen Regeln lehnen die Rechnung ab. Die Datei wurde nicht gespeichert."},
    {Failure::rules_not_run, "schematron_engine_failed", "Prüfung fehlgeschlagen",
        "Die Prüfung nach den amtlichen Regeln ist nicht zu Ende gekommen. Die Datei wurde nicht "
        "gespeichert."},
    {Failure::bundle_missing, "bundle_missing", "Kein aktives XRechnung-Bundle",
        "Die Regeln der XRechnung stehen im offiziellen XRechnung-Bundle der KoSIT. Es ist keines aktiv.",
        "Das Bundle als ZIP-Datei installieren und aktivieren.", Remedy::bundles},
    {Failure::bundle_damaged, "bundle_damaged", "XRechnung-Bundle unvollständig",
        "Das aktive XRechnung-Bundle ist nicht zu gebrauchen.",
        "Das Bundle erneut installieren und aktivieren.", Remedy::bundles},
    {Failure::bundle_unprepared, "bundle_unprepared", "XRechnung-Bundle nicht vorbereitet",
        "Das aktive XRechnung-Bundle wurde verändert oder ist noch nicht vorbereitet.",
        "Das Bundle erneut aktivieren.", Remedy::bundles},
    {Failure::validator_not_run, "xrechnung_kosit_gate_error", "KoSIT-Prüfung fehlgeschlagen",
        "Die automatische KoSIT-Prüfung konnte nicht abgeschlossen werden. Die Datei wurde nicht "
        "gespeichert.",
        "", Remedy::bundles},
    {Failure::pack_missing, "pack_not_active", "Kein aktives ProfilePack",
        "Die Regeln von ZUGFeRD stehen in einem Profilpaket. Es ist keines aktiv.",
        "Ein Profilpaket installieren oder aktivieren.", Remedy::packs},
    {Failure::pack_damaged, "pack_verify_failed", "Profilpaket verändert",
        "Die Dateien des aktiven Profilpakets wurden verändert.", "Das Profilpaket erneut installieren.",
        Remedy::packs},
    {Failure::profile_missing, "profile_not_found", "Profil nicht gefunden",
        "Das aktive Profilpaket enthält dieses Profil nicht.",
        "Auswahl prüfen oder anderes aktives Pack verwenden.", Remedy::packs},
    {Failure::profile_not_for_customers, "profile_disabled_productive",
        "Profil nicht für produktiven Export freigegeben",
        "Das Profil MINIMUM/BASIC WL wird in Orvedo V2 für produktive Ausgangsrechnungen nicht angeboten.",
        "BASIC, EN16931, EXTENDED oder XRECHNUNG wählen."},
    {Failure::guideline_missing, "guideline_id_not_found", "Guideline nicht im Pack gefunden",
        "Das Profil hat keine Kennung.", "Profil/aktives Pack prüfen oder passendes Pack aktivieren.",
        Remedy::packs},
    {Failure::java_missing, "java_missing", "Java Runtime erforderlich",
        "Die amtlichen Regeln prüft ein Java-Programm. Java wurde nicht gefunden.",
        "Java installieren und Orvedo neu starten."},
    {Failure::java_failed, "java_failed", "KoSIT-Prüfung fehlgeschlagen",
        "Java konnte die amtlichen Regeln nicht prüfen. Die Datei wurde nicht gespeichert.",
        "Eine aktuelle Java-Laufzeit installieren und Orvedo neu starten."},
    {Failure::saxon_missing, "saxon_unavailable", "Saxon fehlt", "Saxon fehlt in den Programmdateien.",
        "Orvedo neu installieren."},
    {Failure::verapdf_missing, "verapdf_missing", "veraPDF erforderlich",
        "Ein ZUGFeRD-PDF wird mit veraPDF geprüft. veraPDF wurde nicht gefunden.", FIND_VERAPDF,
        Remedy::verapdf},
    {Failure::verapdf_slow, "verapdf_timeout", "veraPDF erforderlich",
        "veraPDF wurde gefunden, hat aber nicht rechtzeitig geantwortet.", FIND_VERAPDF, Remedy::verapdf},
    {Failure::verapdf_broken, "verapdf_execution_failed", "veraPDF erforderlich",
        "veraPDF konnte nicht gestartet werden.", FIND_VERAPDF, Remedy::verapdf},
    {Failure::attachment_not_pdfa, "merged_attachment_not_pdfa", "PDF/A-Gate: MERGE-Anhang nicht konform",
        "Der gewählte MERGE-PDF-Anhang ist nicht PDF/A-konform.", SEPARATE},
    {Failure::attachment_not_pdf, "merge_attachment_non_pdf", "PDF/A-Gate: MERGE-Anhang nicht geeignet",
        "Im Modus MERGE ist dieser Anhang für ZUGFeRD/PDF-A nicht geeignet.", SEPARATE},
    {Failure::letter_not_pdfa, "pdfa_validation_failed", "PDF/A-Validierung fehlgeschlagen",
        "Die erzeugte Basis-PDF hat die PDF/A-Prüfung nicht bestanden.",
        "Eingabedaten/Anhänge prüfen und erneut starten."},
    {Failure::letter_not_made, "pdfa_generation_failed", "PDF/A-Erzeugung fehlgeschlagen",
        "Die automatische Erstellung der PDF/A-Basisdatei ist fehlgeschlagen.", AGAIN},
    {Failure::letter_not_kept, "base_pdf_not_registered", "Basis-PDF nicht registriert",
        "Die Basis-PDF wurde erzeugt, konnte aber intern nicht registriert werden.", AGAIN},
    {Failure::letter_not_kept, "base_pdf_not_resolved", "Basis-PDF nicht auflösbar",
        "Die Basis-PDF ist intern nicht auflösbar.", AGAIN},
    {Failure::pdfa_failed, "pdfa_failed", "PDF/A-Prüfung fehlgeschlagen",
        "Die PDF/A-Pflichtprüfung ist nicht grün. Das Hybrid-PDF wurde nicht gespeichert."},
    {Failure::not_written, "target_not_written", "Datei nicht gespeichert",
        "Die Datei konnte an ihrem Ziel nicht gespeichert werden.", "Einen anderen Ordner wählen."},
    {Failure::unexpected, "generator_unhandled_exception", "Unerwarteter Fehler",
        "Die Datei konnte nicht erzeugt werden.", AGAIN},
};

}

// The reference points into the constant table and stays valid as long as the program runs, so
// callers may keep it.
const FailureText& describe(Failure failure)
{
    // The result of the search is followed without a test. Each value of `Failure` that is passed
    // in needs a row, so a new one must be entered in the table together with the enumerator.
    return *std::ranges::find(FAILURES, failure, &FailureText::failure);
}

// Goes back from a code to its failure, comparing the whole code exactly, case included.
// „java_missing“ gives `Failure::java_missing`; a code that no row has gives `otherwise`, so the
// caller decides what an unknown one means. For each failure except `none`, the code from
// `describe` leads back to the same failure.
Failure failure_of(std::string_view code, Failure otherwise)
{
    const auto* known = std::ranges::find(FAILURES, code, &FailureText::code);
    // The empty code needs its own test: it would match the row of `none`, and a missing code
    // would pass for success. With „“ and `Failure::unexpected` the answer is therefore
    // `unexpected`. The test for the end comes before the row is read.
    return code.empty() || known == std::end(FAILURES) ? otherwise : known->failure;
}

}
