#include "ui/review/received_texts.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "ui/review/validation_texts.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

using einvoice::FileCheck;
using einvoice::Number;
using einvoice::Severity;

namespace {

constexpr size_t XML_LINES = 120;

struct Outcome {
    std::string_view status;
    Tone tone;
    const char* of_xml;
    const char* of_pdf;
    const char* next_step;
};

constexpr Outcome OUTCOMES[] = {
    {"GREEN", Tone::success, "KoSIT: OK", "Formal akzeptabel",
        "Inhalt prüfen und die Rechnung für Finanzen freigeben."},
    {"YELLOW", Tone::warning, "KoSIT: Hinweise", "Gültig mit Hinweisen",
        "Hinweise lesen. Freigeben lässt sich nur eine Rechnung ohne Hinweise: bitten Sie den Absender um "
        "eine "
        "berichtigte."},
    {"RED", Tone::danger, "KoSIT: Fehler", "Prüfung mit Problemen",
        "Probleme lesen und den Absender um eine gültige Rechnung bitten."},
    {"NO_XML_ATTACHMENT", Tone::danger, "Kein XML-Anhang", "Kein XML-Anhang",
        "Diese PDF ist keine E-Rechnung. Bitten Sie den Absender um eine, oder erfassen Sie den Beleg von "
        "Hand."},
    {"", Tone::quiet, "KoSIT: —", "Bereit zur Prüfung", "Rechnung prüfen."},
};

const Outcome& outcome_of(const ReceivedDocument& document)
{
    const auto status = document.check ? document.check->status : std::string();
    const auto* found = std::ranges::find(OUTCOMES, std::string_view(status), &Outcome::status);
    return found == std::end(OUTCOMES) ? *std::prev(std::end(OUTCOMES)) : *found;
}

std::string shown(const std::string& text)
{
    return text_or(collapse_blanks(text), "-");
}

std::string amount(const Number& number)
{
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

std::string next_step(const ReceivedDocument& document)
{
    if (document.id.empty())
        return "Rechnung auswählen.";
    if (document.gate.is_open())
        return "Lieferant prüfen oder nächsten Beleg laden.";
    if (document.gate.acceptance == einvoice::REJECTED_FOR_FINANCE)
        return "Den Absender benachrichtigen.";
    return outcome_of(document).next_step;
}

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
    for (const auto& line : document.invoice->invoice.lines)
        text += fmt::format("{}. {} | Menge: {} {} | Preis: {} | Summe: {} | USt: {}\n", ++number,
            shown(line.name), plain(line.quantity), line.unit_code, plain(line.net_price),
            amount(line.net_amount), plain(line.vat_rate));
    return text;
}

std::string passed(bool value)
{
    return value ? "bestanden" : "nicht bestanden";
}

}

ReceivedVerdict verdict_of(const ReceivedDocument& document)
{
    const auto& outcome = outcome_of(document);
    ReceivedVerdict verdict{.tone = outcome.tone,
        .headline = document.is_pdf() ? outcome.of_pdf : outcome.of_xml,
        .next_step = next_step(document)};
    if (!document.check)
        return verdict;
    const auto& check = *document.check;
    if (!check.has_verdict()) {
        verdict.headline = "Prüfung nicht möglich";
        verdict.tone = Tone::warning;
        verdict.conformance = check.message;
        return verdict;
    }
    const auto errors = count(check.findings, Severity::error);
    const auto warnings = count(check.findings, Severity::warning);
    if (errors + warnings > 0)
        verdict.counts = fmt::format("Fehler: {} | Hinweise: {}", errors, warnings);
    verdict.conformance = text_or(check.conformance, check.message);
    verdict.assessment = check.assessment;
    if (!document.check_is_stored)
        verdict.counts = text_or(verdict.counts, "Fehler: 0 | Hinweise: 0") + " | nicht gespeichert";
    return verdict;
}

std::vector<InfoLine> invoice_head(const ReceivedDocument& document)
{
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
    if (!document.invoice)
        return {};
    const auto& invoice = document.invoice->invoice;
    const auto& totals = invoice.totals;
    const auto due = totals.due && totals.due->is_negative() ? -*totals.due : totals.due;
    std::vector<InfoLine> lines{{"Nettosumme:", amount(totals.net)}, {"Steuer:", amount(totals.vat)},
        {"Brutto:", amount(totals.gross)}};
    if (totals.paid && !totals.paid->is_zero())
        lines.push_back({"Abzüglich Vorauszahlungen:", amount(totals.paid)});
    lines.push_back({due_caption(document), amount(due)});
    lines.push_back({"Fällig:", shown(invoice.due_date)});
    lines.push_back({"Zahlkonto (IBAN):", shown(invoice.payment.account)});
    return lines;
}

std::string due_caption(const ReceivedDocument& document)
{
    return document.invoice && is_refund(document) ? "Erstattungsbetrag:" : "Zahlbetrag:";
}

std::string content_text(const ReceivedDocument& document)
{
    if (document.id.empty())
        return {};
    const auto positions = "POSITIONEN\n\n" + positions_text(document);
    return document.is_pdf() || document.xml.empty()
        ? positions
        : positions + "\nXML (AUSZUG)\n\n" + xml_preview(document.xml, XML_LINES);
}

std::string with_values_beside_captions(const std::string& text)
{
    std::vector<std::string> lines;
    for (auto& line : split(text, "\n")) {
        if (trimmed(line).empty())
            continue;
        if (!lines.empty() && lines.back().ends_with(':') && !line.ends_with(':'))
            lines.back() += " " + line;
        else
            lines.push_back(std::move(line));
    }
    return join(lines, "\n");
}

std::vector<InfoLine> check_lines(const ReceivedDocument& document)
{
    std::vector<InfoLine> lines{{"XML gefunden:", yes_no(!document.xml.empty())}};
    if (!document.check)
        return lines;
    const auto& check = *document.check;
    if (!check.attachment.empty())
        lines.push_back({"Anhangname:", check.attachment});
    lines.push_back({"Spezifikation:", shown(check.specification)});
    if (check.rules == einvoice::Rules::pack && check.has_verdict() && !check.profile.empty()) {
        lines.push_back({"Profil:", check.profile});
        lines.push_back({"Schema (XSD):", passed(check.xsd_ok)});
        lines.push_back({"Regeln (Schematron):", passed(check.schematron_ok)});
    }
    lines.push_back({"PDF/A:", !check.pdfa_ok ? "nicht geprüft" : passed(*check.pdfa_ok)});
    if (!check.pdfa_message.empty())
        lines.push_back({"", check.pdfa_message});
    return lines;
}

std::string diagnosis_of(const ReceivedDocument& document)
{
    const auto path = [](const std::filesystem::path& file) { return file.empty() ? "-" : from_path(file); };
    const auto check = document.check.value_or(FileCheck());
    return fmt::format(
        "id: {}\nstatus: {}\nerror_code: {}\npdf: {}\nxml: {}\nreport: {}\nsvrl: {}\npdfa_report: {}",
        document.id, shown(check.status), shown(check.error_code), path(document.file), path(document.xml),
        path(check.report_xml), path(check.svrl), path(check.report_pdfa));
}

ReceivedActions actions_for(const ReceivedDocument& document)
{
    if (document.id.empty())
        return {};
    const bool has_vendor = !document.known_vendor.empty();
    return {refusal_to_accept(document.record, document.gate).empty(),
        refusal_to_reject(document.record, document.gate).empty(), has_vendor,
        !has_vendor && !trimmed(document.vendor.name).empty()};
}

}
