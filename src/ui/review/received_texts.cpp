/*
 * Puts a received document into the German wording of its page: verdict, summary, content, check
 * lines and diagnosis, and decides which actions are offered. The functions keep no state and work
 * from the document they are given. What a check's status means is looked up by outcome_of in one
 * table, which the headline, the next step and the check lines share. An empty id stands for no
 * document to show, and a missing check or invoice is an ordinary state; is_refund and
 * content_of_pdf alone rely on their callers to have tested for the invoice.
 */
#include "ui/review/received_texts.h"

#include "einvoice/xrechnung/specification_id.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "ui/review/validation_texts.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace orvedo::ui {

using einvoice::FileCheck;
using einvoice::Number;
using einvoice::Severity;

namespace {

constexpr size_t XML_LINES = 120;
constexpr size_t MOST_POSITIONS = 2000; // a longer text holds up the window
constexpr const char* NOT_FOUND = "(nicht gefunden)";

// The wording for one status of a check. XML invoices need only a headline and a next step; PDFs
// have their own, and also a meaning and a line for the check tab.
struct Outcome {
    std::string_view status;
    Tone tone;
    const char* of_xml;
    const char* next_step_of_xml;
    const char* of_pdf;
    const char* meaning_of_pdf;
    const char* next_step_of_pdf;
    const char* check_of_pdf;
};

constexpr const char* SEE_RESULTS = "Bitte prüfen Sie die Reiter 'Prüfung' und 'Details/Diagnose'.";

// The last row, with the empty status, serves documents that have not been checked and is also the
// fallback of outcome_of, so it has to stay last. New statuses go above it.
constexpr Outcome OUTCOMES[] = {
    {"GREEN", Tone::success, "KoSIT: OK", "Inhalt prüfen und die Rechnung für Finanzen freigeben.",
        "Formal akzeptabel", "Die eingehende Rechnung ist formal gültig. Prüfen Sie nun Inhalt und Freigabe.",
        "Für Finanzen freigeben oder Lieferantendaten prüfen.", "Validierung erfolgreich"},
    {"YELLOW", Tone::warning, "KoSIT: Hinweise",
        "Hinweise lesen. Freigeben lässt sich nur eine Rechnung ohne Hinweise: bitten Sie den Absender um "
        "eine berichtigte.",
        "Gültig mit Hinweisen", SEE_RESULTS,
        "Freigeben lässt sich nur eine Rechnung ohne Hinweise: bitten Sie den Absender um eine berichtigte.",
        "Gültig mit Hinweisen"},
    {"RED", Tone::danger, "KoSIT: Fehler", "Probleme lesen und den Absender um eine gültige Rechnung bitten.",
        "Prüfung mit Problemen", SEE_RESULTS,
        "Probleme lesen und den Absender um eine gültige Rechnung bitten.", "Validierung fehlgeschlagen"},
    {"NO_XML_ATTACHMENT", Tone::danger, "Kein XML-Anhang", "", "Kein XML-Anhang", einvoice::NO_ATTACHMENT,
        "Andere PDF wählen oder Lieferant kontaktieren.", "Kein eingebettetes XML gefunden"},
    {"", Tone::quiet, "KoSIT: —", "Rechnung prüfen.", "Bereit zur Prüfung",
        "XML wurde extrahiert. Prüfen Sie Inhalt und starten Sie dann 'Prüfen'.", "Prüfen starten.",
        "Prüfung nicht möglich"},
};

const Outcome& outcome_of(const ReceivedDocument& document)
{
    const auto status = document.check ? document.check->status : std::string();
    // Without a check the status is empty and matches the last row; a status that the table does
    // not list ends there too. The view of the local string is needed only for the search, and the
    // reference that is returned points into the constant table.
    const auto* found = std::ranges::find(OUTCOMES, std::string_view(status), &Outcome::status);
    return found == std::end(OUTCOMES) ? *std::prev(std::end(OUTCOMES)) : *found;
}

std::string shown(const std::string& text)
{
    return text_or(collapse_blanks(text), "-");
}

std::string amount(const Number& number)
{
    // A missing amount is a dash and not 0.00, so that it can be told from a real zero. 19.5 is
    // shown as 19.50.
    return number ? number->to_fixed(2) : "-";
}

// 20.0000 pieces are 20.
std::string plain(const Number& number)
{
    return number ? shortest_text(number->to_double()) : "-";
}

std::string yes_no(bool value)
{
    return value ? "ja" : "nein";
}

bool is_rejected(const ReceivedDocument& document)
{
    return document.gate.acceptance == einvoice::REJECTED_FOR_FINANCE;
}

std::string next_step(const ReceivedDocument& document)
{
    if (document.id.empty())
        return document.is_pdf() ? "" : "Rechnung auswählen.";
    // The user's decision is asked before the outcome of the check. Otherwise a released invoice
    // with the status GREEN would still be told to be released.
    if (document.gate.is_open())
        return "Optional: Lieferant prüfen oder nächsten Beleg laden.";
    if (is_rejected(document))
        return "Details prüfen oder Beleg erneut bewerten.";
    const auto& outcome = outcome_of(document);
    return document.is_pdf() ? outcome.next_step_of_pdf : outcome.next_step_of_xml;
}

// Title and meaning: what the user has decided, else what the check has found.
std::pair<std::string, std::string> state_of_pdf(const ReceivedDocument& document)
{
    if (document.id.empty())
        return {"Bereit", "Wählen Sie eine Hybrid-PDF und starten Sie dann die Prüfung."};
    if (document.gate.is_open())
        return {"Für Finanzen freigegeben", "Die Rechnung wurde für den Finanzprozess markiert."};
    if (is_rejected(document))
        return {"Für Finanzen abgelehnt", "Die Rechnung wurde als nicht freigegeben markiert."};
    // Only if both are missing has the extraction failed. With a check but no invoice the table
    // speaks, for example with its row for NO_XML_ATTACHMENT.
    if (!document.check && !document.invoice)
        return {"Extraktion fehlgeschlagen", "Es konnte kein nutzbares XML extrahiert werden."};
    const auto& outcome = outcome_of(document);
    return {outcome.of_pdf, outcome.meaning_of_pdf};
}

// Finds sentences that rule out warnings, in any case of letters, since conformance_of must not
// put one beside a count of warnings.
bool denies_warnings(const std::string& conformance)
{
    const auto text = to_lower(conformance);
    return std::ranges::any_of(std::initializer_list<const char*>{"weder fehler noch warnungen",
                                   "keine fehler und keine warnungen", "neither errors nor warnings"},
        [&](const char* denial) { return text.find(denial) != std::string::npos; });
}

// The validator knows nothing of warnings that only the scenario makes of its findings.
std::string conformance_of(const FileCheck& check)
{
    if (check.status == "GREEN")
        return text_or(check.conformance, "Keine Fehler oder Hinweise erkannt.");
    // Covers RED and whatever else is neither GREEN nor YELLOW: first the conformance, then the
    // message, then a fixed sentence, so the result is not left empty.
    if (check.status != "YELLOW")
        return text_or(check.conformance, text_or(check.message, "Validierung fehlgeschlagen."));
    const auto hint = fmt::format("Hinweise erkannt ({}).", count(check.findings, Severity::warning));
    // With two warnings, "Keine Fehler und keine Warnungen" is replaced by "Hinweise erkannt
    // (2).", because it contradicts them. Another text, say "Konform", is kept and becomes
    // "Konform (Hinweise erkannt (2).)".
    return check.conformance.empty() || denies_warnings(check.conformance)
        ? hint
        : fmt::format("{} ({})", check.conformance, hint);
}

// Needs an invoice, which the callers have to test for. The sign is taken from what booked() makes
// of the amount due, not from the total as it stands in the invoice; without an amount due there
// is no refund.
bool is_refund(const ReceivedDocument& document)
{
    const auto due = document.invoice->booked(document.invoice->invoice.totals.due);
    return due && due->is_negative();
}

std::string positions_text(const ReceivedDocument& document)
{
    if (!document.invoice || document.invoice->invoice.lines.empty())
        return "Keine Positionen gefunden.\n";
    std::string text;
    size_t number = 0;
    const auto& lines = document.invoice->invoice.lines;
    // The minimum is needed because first() must not be asked for more than the span has. Of 2500
    // lines the first 2000 are listed, and the closing line speaks of 500 more.
    for (const auto& line : std::span(lines).first(std::min(lines.size(), MOST_POSITIONS)))
        text += fmt::format("{}. {} | Menge: {} {} | Preis: {} | Summe: {} | USt: {}\n", ++number,
            shown(line.name), plain(line.quantity), line.unit_code, plain(line.net_price),
            amount(line.net_amount), plain(line.vat_rate));
    if (lines.size() > MOST_POSITIONS)
        text += fmt::format("... ({} weitere Positionen) ...\n", lines.size() - MOST_POSITIONS);
    return text;
}

std::string passed(bool value)
{
    return value ? "OK" : "FEHLER";
}

// Reads the invoice without a test; content_text calls it only when there is one.
std::string content_of_pdf(const ReceivedDocument& document)
{
    const auto& invoice = document.invoice->invoice;
    const auto& totals = invoice.totals;
    const auto& other = document.invoice->other_side();
    // Drops the sign: -50 is written as 50.00, and the caption before it tells which way the money
    // goes.
    const auto due = totals.due && totals.due->is_negative() ? -*totals.due : totals.due;
    std::string text = fmt::format(
        "RECHNUNGSINHALT\n\nRechnungsnummer: {}\nRechnungsdatum: {}\n{}: {}\n"
        "Währung: {}\nNetto: {}\nSteuer: {}\nRechnungsbetrag (Brutto): {}\n{} {}\n",
        shown(invoice.number), shown(invoice.issue_date),
        document.invoice->is_own_sale ? "Kunde" : "Lieferant", shown(text_or(other.name, other.trading_name)),
        shown(invoice.currency), amount(totals.net), amount(totals.vat), amount(totals.gross),
        is_refund(document) ? due_caption(document) : "Zahlbetrag / Restbetrag:", amount(due));
    if (totals.paid)
        text += "Abzüglich Vorauszahlungen: " + amount(totals.paid) + "\n";
    return text + "\n";
}

}

// Begins with the table's wording for XML and replaces it step by step, from the state of a PDF to
// the results of the check. Each early return leaves the remaining fields as they are by then, so
// the order of the steps decides which wording wins.
ReceivedVerdict verdict_of(const ReceivedDocument& document)
{
    const auto& outcome = outcome_of(document);
    ReceivedVerdict verdict{
        .tone = outcome.tone, .headline = outcome.of_xml, .next_step = next_step(document)};
    // A PDF takes its headline from state_of_pdf, where a decision outweighs the check. An XML
    // invoice keeps the headline of the check and gets placeholders that stay until a check
    // replaces them.
    if (document.is_pdf())
        std::tie(verdict.headline, verdict.meaning) = state_of_pdf(document);
    else
        verdict.conformance = verdict.assessment = document.id.empty() ? "—" : NOT_FOUND;
    if (!document.check)
        return verdict;
    const auto& check = *document.check;
    // A check without a verdict overrides the headline, even that of a decision, and the tone of
    // its status. Its message takes the place of the conformance, and the counts stay empty.
    if (!check.has_verdict()) {
        verdict.headline = "Prüfung nicht möglich";
        verdict.tone = Tone::quiet;
        verdict.conformance = check.message;
        return verdict;
    }
    const auto errors = count(check.findings, Severity::error);
    const auto warnings = count(check.findings, Severity::warning);
    // Without errors and warnings the counts stay empty, and figures_of leaves them out. No error
    // and two warnings give "Fehler: 0 | Hinweise: 2".
    if (errors + warnings > 0)
        verdict.counts = fmt::format("Fehler: {} | Hinweise: {}", errors, warnings);
    // An XML invoice gets conformance and assessment whatever rules were used, a PDF only if it
    // was checked by those of KoSIT. Other checks of a PDF give just their message, and only for
    // RED.
    if (!document.is_pdf() || check.rules == einvoice::Rules::kosit) {
        verdict.conformance = conformance_of(check);
        verdict.assessment = text_or(check.assessment, NOT_FOUND);
    } else if (check.status == "RED") {
        verdict.conformance = check.message;
    }
    // The note that a check is not stored needs counts to stand behind, so zeros are written out
    // here even if nothing was found: "Fehler: 0 | Hinweise: 0 | nicht gespeichert".
    if (!document.check_is_stored)
        verdict.counts = text_or(verdict.counts, "Fehler: 0 | Hinweise: 0") + " | nicht gespeichert";
    return verdict;
}

std::vector<InfoLine> invoice_head(const ReceivedDocument& document)
{
    if (document.id.empty())
        return {};
    // Without an invoice the reason kept with the document takes the place of its fields, so the
    // summary does not stay blank.
    if (!document.invoice)
        return {{"Inhalt:", document.problem}};
    const auto& invoice = document.invoice->invoice;
    return {{"Rechnungsnummer:", shown(invoice.number)}, {"Datum:", shown(invoice.issue_date)},
        {"Währung:", shown(invoice.currency)}, {"Typ:", shown(invoice.type_code)},
        {"Verkäufer:", shown(text_or(invoice.seller.name, invoice.seller.trading_name))},
        {"Käufer:", shown(invoice.buyer.name)}, {"Buyer Reference:", shown(invoice.buyer_reference)},
        {"Projekt/Bestellung:", shown(text_or(invoice.project, invoice.purchase_order))}};
}

// What comes back is a positive amount with a name of its own.
std::vector<InfoLine> invoice_sums(const ReceivedDocument& document)
{
    // Nothing is said here about a missing invoice, as invoice_head already gives the reason in
    // the grid beside it.
    if (!document.invoice)
        return {};
    const auto& invoice = document.invoice->invoice;
    const auto& totals = invoice.totals;
    const auto due = totals.due && totals.due->is_negative() ? -*totals.due : totals.due;
    std::vector<InfoLine> lines{{"Nettosumme:", amount(totals.net)}, {"Steuer:", amount(totals.vat)},
        {"Brutto:", amount(totals.gross)}};
    // A prepayment of zero gets no line of its own.
    if (totals.paid && !totals.paid->is_zero())
        lines.push_back({"Abzüglich Vorauszahlungen:", amount(totals.paid)});
    // The caption is chosen from the document and not from the amount above, which has lost its
    // sign.
    lines.push_back({due_caption(document), amount(due)});
    lines.push_back({"Fällig:", shown(invoice.due_date)});
    lines.push_back({"Zahlkonto (IBAN):", shown(invoice.payment.account)});
    return lines;
}

std::string due_caption(const ReceivedDocument& document)
{
    // The test for an invoice has to come first, because is_refund reads it.
    if (!document.invoice || !is_refund(document))
        return "Zahlbetrag:";
    return document.invoice->is_own_sale ? "Sie erhalten:" : "Erstattungsbetrag:";
}

std::string content_text(const ReceivedDocument& document)
{
    if (document.id.empty())
        return document.is_pdf() ? "Noch keine Rechnungsinhalte geladen." : "";
    // positions_text copes with a missing invoice, so an XML file whose fields could not be read
    // still shows its excerpt below the line that there are no positions.
    const auto positions = "POSITIONEN\n\n" + positions_text(document);
    if (document.is_pdf())
        return document.invoice ? content_of_pdf(document) + positions
                                : "Noch keine Rechnungsinhalte extrahiert.";
    return document.xml.empty() ? positions
                                : positions + "\nXML (AUSZUG)\n\n" + xml_preview(document.xml, XML_LINES);
}

std::string received_report_text(const std::optional<FileCheck>& check)
{
    return check ? report_text(*check, "PRÜFBERICHT (HTML-TEXTEXTRAKT, NICHT 1:1)",
               "Hinweis: Für die vollständige Originaldarstellung bitte extern öffnen.")
                 : std::string();
}

std::string with_values_beside_captions(const std::string& text)
{
    std::vector<std::string> lines;
    for (auto& line : split(text, "\n")) {
        if (trimmed(line).empty())
            continue;
        // A value moves up to the caption before it: "Rechnungsnummer:" and "4711" become
        // "Rechnungsnummer: 4711", even with blank lines between them, as those are skipped above.
        // The joined line no longer ends with a colon, so the next line starts anew, and of two
        // captions in a row each keeps its own line.
        if (!lines.empty() && lines.back().ends_with(':') && !line.ends_with(':'))
            lines.back() += " " + line;
        else
            lines.push_back(std::move(line));
    }
    return join(lines, "\n");
}

std::vector<InfoLine> check_lines(const ReceivedDocument& document)
{
    if (document.id.empty())
        return {{"Noch keine Incoming-Prüfung ausgeführt.", ""}};
    const InfoLine stored{"Artefakte gespeichert:",
        fmt::format("PDF={}, XML={}", yes_no(!document.file.empty()), yes_no(!document.xml.empty()))};
    if (!document.check) {
        const auto guideline = document.invoice ? document.invoice->invoice.specification : std::string();
        // Before the first check the status tells how far the extraction came: with an invoice the
        // check can start, without XML nothing was embedded, and XML without an invoice means that
        // it could not be read.
        return {{"STATUS:",
                    document.invoice           ? "Bereit zur Prüfung"
                        : document.xml.empty() ? "Kein eingebettetes XML gefunden"
                                               : "Fehler bei Extraktion"},
            {"Profil-Autodetect:", shown(einvoice::describe_specification(guideline))},
            {"GuidelineID:", shown(guideline)}, {"XML gefunden:", yes_no(!document.xml.empty())}, stored,
            {"Dateigrößen:", fmt::format("PDF={} B, XML={} B", document.file_bytes, document.xml_bytes)},
            {"Nächster Schritt:", "'Prüfen' starten."}};
    }
    const auto& check = *document.check;
    std::vector<InfoLine> lines{
        {"STATUS:", outcome_of(document).check_of_pdf}, {"XML gefunden:", yes_no(!document.xml.empty())}};
    if (!check.attachment.empty())
        lines.push_back({"Anhangname:", check.attachment});
    lines.push_back({"GuidelineID:", shown(check.specification)});
    // passed() knows only OK and FEHLER, so these lines appear only when the rules of the pack
    // came to a verdict and a profile is known; otherwise a flag that nothing has set could read
    // as a result.
    if (check.rules == einvoice::Rules::pack && check.has_verdict() && !check.profile.empty()) {
        lines.push_back({"Profil:", check.profile});
        lines.push_back({"XSD:", passed(check.xsd_ok)});
        lines.push_back({"Schematron:", passed(check.schematron_ok)});
        lines.push_back({"Failed Asserts:", std::to_string(check.failed_asserts)});
    }
    // Three states: without a value PDF/A was not checked, which must not look like a failure.
    lines.push_back({"PDF/A:", !check.pdfa_ok ? "nicht geprüft" : passed(*check.pdfa_ok)});
    // The empty caption makes this a continuation of the PDF/A line, so it has to follow directly.
    if (!check.pdfa_message.empty())
        lines.push_back({"", check.pdfa_message});
    lines.push_back(stored);
    if (!check.findings.empty())
        lines.push_back({"", "Details siehe SVRL/Summary."});
    return lines;
}

std::string diagnosis_of(const ReceivedDocument& document)
{
    if (document.id.empty())
        return "Noch keine Diagnose verfügbar.";
    const auto path = [](const std::filesystem::path& file) { return file.empty() ? "-" : from_path(file); };
    // With a default check the same layout serves documents that have not been checked; paths and
    // texts that are empty come out as dashes.
    const auto check = document.check.value_or(FileCheck());
    auto text = fmt::format(
        "id: {}\nstatus: {}\nerror_code: {}\npdf: {}\nxml: {}\nreport: {}\nsvrl: {}\npdfa_report: {}",
        document.id, shown(check.status), shown(check.error_code), path(document.file), path(document.xml),
        path(check.report_xml), path(check.svrl), path(check.report_pdfa));
    // The format {:d} writes a bool as 1 or 0 instead of true or false. pdfa_ok is a dash when it
    // was not checked. Unlike in check_lines, no profile is needed for these values.
    if (check.has_verdict() && check.rules == einvoice::Rules::pack)
        text += fmt::format("\n\nxsd_ok={:d}\nschematron_ok={:d}\npdfa_ok={}\nfailed_asserts={}",
            check.xsd_ok, check.schematron_ok, check.pdfa_ok ? fmt::format("{:d}", *check.pdfa_ok) : "-",
            check.failed_asserts);
    return text;
}

ReceivedActions actions_for(const ReceivedDocument& document)
{
    if (document.id.empty())
        return {};
    const bool has_vendor = !document.known_vendor.empty();
    const bool is_of_customer = document.invoice && document.invoice->is_own_sale;
    // An action is offered when there is no reason to refuse it, that is, when the refusal text is
    // empty. The values are matched to the fields of ReceivedActions by position, so their order
    // must follow the declaration. The last two exclude each other: the fourth needs a vendor that
    // is named but not yet known, and an invoice that is not the user's own sale.
    return {refusal_to_accept(document.record, document.gate).empty(),
        refusal_to_reject(document.record, document.gate).empty(), has_vendor,
        !has_vendor && !is_of_customer && !trimmed(document.vendor.name).empty()};
}

}
