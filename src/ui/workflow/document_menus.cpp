/*
 * Builds the entries of the four menus: a text, whether it can be chosen, and an action that calls
 * the commands. Whether an entry can be chosen is settled while the list is built, so the list has
 * to be built anew after the selection changes. The actions hold a reference to the commands,
 * which must outlive the entries.
 */
#include "ui/workflow/document_menus.h"

namespace orvedo::ui {

using sales::Paper;

std::vector<MenuEntry> open_entries(DocumentCommands& commands)
{
    // Asked once, so that the five papers and the folder entry below judge by the same findings.
    const auto papers = commands.papers();
    const auto paper = [&](const char* text, Paper which) {
        // The paper is captured by value, since the parameter is gone by the time the entry is
        // clicked.
        return MenuEntry{text, papers.has(which), [&commands, which] { commands.open_paper(which); }};
    };
    return {
        paper("PDF öffnen", Paper::pdf),
        paper("XML öffnen", Paper::xrechnung),
        paper("ZUGFeRD-XML öffnen", Paper::zugferd_xml),
        paper("ZUG-Hybrid-PDF öffnen", Paper::hybrid_pdf),
        paper("Letzte Mahnung öffnen", Paper::dunning),
        {""},
        {"E-Rechnung öffnen", commands.is_invoice(),
            [&commands] { commands.hand_over(EInvoiceView::xrechnung); }},
        {"Zielpfad öffnen", !papers.first().empty(), [&commands] { commands.show_folder(); }},
    };
}

std::vector<MenuEntry> create_entries(DocumentCommands& commands)
{
    return {
        {"PDF erstellen", commands.has_selection(), [&commands] { commands.create_pdf(); }},
        {"XRechnung erstellen", commands.is_invoice(),
            [&commands] { commands.hand_over(EInvoiceView::xrechnung); }},
        {"ZUGFeRD erzeugen", commands.is_invoice(),
            [&commands] { commands.hand_over(EInvoiceView::zugferd); }},
    };
}

std::vector<MenuEntry> series_entries(DocumentCommands& commands)
{
    return {
        {"Als Serie markieren...", commands.has_selection(), [&commands] { commands.mark_as_series(); }},
        {"Nächsten Serienentwurf erzeugen", commands.is_series(), [&commands] { commands.draft_next(); }},
    };
}

std::vector<MenuEntry> more_entries(DocumentCommands& commands)
{
    return {
        {"Zu Finanzen wechseln", commands.has_selection(), [&commands] { commands.show_in_finance(); }},
        {"Anhänge verwalten...", commands.has_selection(), [&commands] { commands.manage_attachments(); }},
        {"Löschen", commands.can_delete(), [&commands] { commands.remove(); }},
    };
}

}
