/*
 * Builds the German texts of the invoice archive's preview and the entries of its menu for opening
 * files. The describe functions take one row of the list as JSON and put a filler where a value is
 * missing, so that an incomplete row still gives a full text. The finance text also looks up the
 * payments linked to the invoice, while readable_xml prepares the content of a file for display.
 * No state is kept between calls.
 */
#include "ui/archive/archive_texts.h"

#include "finance/open_items/open_items.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::Paper;

const Logger LOG("archive");

// The limit counts characters, not bytes. The notice in readable_xml spells out the same number
// and has to change with it.
constexpr size_t MOST_LETTERS = 1'000'000;
constexpr const char* NOTHING = "—";

constexpr ArchivePaper PAPERS[] = {
    {Paper::pdf, "PDF", "Rechnungs-PDF im Archiv angezeigt", "PDF nicht gefunden",
        "Kein kanonischer PDF-Artefaktpfad vorhanden."},
    {Paper::xrechnung, "XR-XML", "XML im Archiv angezeigt", "XML nicht gefunden",
        "Für dieses Dokument wurde kein XML-Artefakt gefunden."},
    {Paper::zugferd_xml, "ZUGFeRD XML", "ZUGFeRD-XML im Archiv angezeigt", "Nicht gefunden",
        "Für dieses Dokument wurde kein ZUGFeRD-XML-Artefakt gefunden."},
    {Paper::hybrid_pdf, "ZUGFeRD Hybrid-PDF", "ZUGFeRD-Hybrid-PDF im Archiv angezeigt", "Nicht gefunden",
        "Für dieses Dokument wurde kein ZUGFeRD-Hybrid-PDF-Artefakt gefunden."},
    {Paper::dunning, "Letzte Mahnung", nullptr, "Nicht gefunden",
        "Für diese Rechnung wurde keine Mahnung gefunden."},
};

std::string value_of(const Json& row, const char* key)
{
    return is_missing(row, key) ? "N/A" : text_at(row, key);
}

}

std::span<const ArchivePaper> archive_papers()
{
    return PAPERS;
}

std::string archive_hint()
{
    return "RECHNUNGSARCHIV\n\n"
           "Rechnung auswählen für:\n\n"
           "PDF öffnen\nXML öffnen\nZUGFeRD-XML öffnen\nZUGFeRD-Hybrid-PDF öffnen\nAls Vorlage laden\n\n"
           "Finale und archivierte Rechnungen lassen sich lesen, aber nicht ändern. Ist eine falsch, laden "
           "Sie sie als Vorlage und machen daraus eine Korrekturrechnung oder eine Stornorechnung.\n\n"
           "Doppelklick = Als Vorlage laden";
}

std::string describe_invoice(const Json& row)
{
    return fmt::format(
        "RECHNUNG: {}\n\nDatum: {}\nKunde: {}\nBetrag: {}\nStatus: {}\nFällig: {}\n\nID: {}\n\n"
        "AKTIONEN:\nPDF öffnen\nXML öffnen\nZUGFeRD-XML öffnen\nZUGFeRD-Hybrid-PDF öffnen\n"
        "Zur E-Rechnung\nAls Vorlage laden",
        value_of(row, "number"), value_of(row, "date"), value_of(row, "customer"), value_of(row, "amount"),
        value_of(row, "status"), value_of(row, "due_date"), value_of(row, "id"));
}

std::string describe_finance(const finance::OpenItems& items, const Json& row)
{
    // Declared outside the try, so that after a failed read the text is still built, from an empty
    // list.
    database::Records payments;
    try {
        payments = items.linked_transactions(text_at(row, "id"));
    } catch (const std::exception& error) {
        LOG.warning("Zahlungen nicht gelesen: {}", error.what());
    }
    // The first record stands for the last payment, so this line depends on the order in which
    // linked_transactions returns them.
    const auto date = payments.empty() ? "" : text_at(payments[0], "booking_date");
    const auto amount
        = payments.empty() ? NOTHING : fmt::format("{:.2f} EUR", number_at(payments[0], "amount"));
    // The number of reminder cases is derived, not counted: 1 when the row has a text under `dun`,
    // otherwise 0.
    return fmt::format("FINANZEN QUICK-PEEK (read-only)\n\nRechnung: {}\nZahlung: {}\nMahnstatus: {}\n\n"
                       "Zugeordnete Zahlungen: {}\nLetzte Zahlung: {} | {}\nMahnfälle: {}\n\n"
                       "Hinweis: Bearbeitung weiterhin über Deep-Link nach Finanzen.",
        text_at(row, "number"), text_or(text_at(row, "pay"), "OPEN"), text_or(text_at(row, "dun"), NOTHING),
        payments.size(), text_or(date, NOTHING), amount,
        text_or(text_at(row, "dun"), NOTHING) == NOTHING ? 0 : 1);
}

// Line breaks go in before the length is checked, because they make the text longer.
std::string readable_xml(std::string text)
{
    // A single line of that length takes seconds to lay out.
    if (std::ranges::count(text, '\n') < 3)
        text = replace_all(std::move(text), "><", ">\n<");
    // size() counts bytes, and a character takes at least one, so a text this short cannot exceed
    // the limit.
    if (text.size() <= MOST_LETTERS)
        return text;
    const auto start = first_characters(text, MOST_LETTERS);
    // More than a million bytes can still be fewer characters: 600,000 times "ä" is 1,200,000
    // bytes in UTF-8. Then nothing was cut, and the notice would be wrong.
    return start.size() == text.size()
        ? text
        : "[Hinweis] Datei ist groß, Anzeige gekürzt auf 1.000.000 Zeichen.\n\n" + start;
}

}
