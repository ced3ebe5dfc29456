/*
 * Shows the outcome of a KoSIT validation in tabs for summary, details, findings, XML and report,
 * and opens the HTML report or a shortened preview of it. The frame it derives from supplies the
 * file, the result and the time; this page turns them into content in show_result and goes back to
 * its starting state in clear_result. Both report buttons depend on a result with a report path,
 * so these two methods also switch them on and off.
 */
#include "ui/review/kosit_page.h"

#include "einvoice/xrechnung/kosit.h"
#include "foundation/hash.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/findings_list.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QTabWidget>

namespace orvedo::ui {

namespace {

constexpr const char* NO_REPORT = "Kein eingebetteter Prüfbericht verfügbar.";

QString text_without_findings_of(const einvoice::FileCheck& check)
{
    // Only GREEN may claim that there are no problems. A check with another status can also lack
    // findings, and then its own text is used.
    if (check.status == "GREEN")
        return "✓ Keine Probleme gefunden!\n\nDie Validierung ergab keine Fehler oder Warnungen.\n"
               "Die XRechnung entspricht dem Standard.";
    return to_qt(text_without_findings(check));
}

}

KositPage::KositPage(AppContext& app, QWidget* parent)
    : ValidatorFrame(app,
        {.name = "kosit_page",
            .title = "KoSIT-Validator",
            .rules = einvoice::Rules::kosit,
            .start = "▶ Validierung starten",
            .running = "⏳ Läuft...",
            .choose_xml = "XML zur Validierung auswählen",
            .choose_folder = "Report-Ordner",
            .no_file = "Bitte gültige XML-Datei wählen."},
        parent),
      report_(add_action("open_report", "📄 Prüfbericht", [this] { open_report(); })),
      preview_(add_action("open_preview", "👁 Vorschau", [this] { open_preview(); })),
      summary_(add_blocks_tab("Zusammenfassung")), details_(add_blocks_tab("Details")),
      findings_(new FindingsList)
{
    tabs()->addTab(findings_, "Probleme");
    xml_text_ = add_text_tab("xml_text", "XML", TextWrap::no);
    report_text_ = add_text_tab("report_text", "Prüfbericht", TextWrap::yes);
    // Has to come last, since it fills the tabs and buttons made above.
    clear_result();
}

void KositPage::show_result()
{
    // Needs a result to be present, as it is dereferenced without a check.
    const auto& check = *result();
    const auto at = from_qt(time());
    report_->setEnabled(!check.report_html.empty());
    preview_->setEnabled(!check.report_html.empty());
    show_blocks(summary_, kosit_summary(check, file(), at, einvoice::get_validator_info().xrechnung_version));
    show_blocks(details_, kosit_details(check, at));
    findings_->show_findings(check.findings, text_without_findings_of(check));
    // The texts are handed over as functions that own copies of the file path and the check, so
    // they don't depend on what the page holds when they run.
    show_texts({{xml_text_, [file = file()] { return xml_preview(file); }},
        {report_text_, [check] {
             return text_or(report_text(check, "PRÜFBERICHT (HTML EMBEDDED)"),
                 std::string(NO_REPORT)
                     + "\n\nHinweis:\n- Nach Validierung wird zuerst HTML embedded angezeigt.\n"
                       "- Falls kein HTML vorhanden ist, wird XML/Summary embedded angezeigt.");
         }}});
    // Findings bring their own tab to the front; without them the first tab is shown.
    tabs()->setCurrentIndex(check.findings.empty() ? 0 : tabs()->indexOf(findings_));
}

void KositPage::clear_result()
{
    // open_report and open_preview dereference the result, so neither may be clicked while there
    // is none.
    for (auto* button : {report_, preview_})
        button->setEnabled(false);
    const TextBlock hint{"HINWEIS",
        {{"Ablauf:", "XML-Datei auswählen und validieren. Die Prüfung dauert etwa 15 bis 20 Sekunden."}}};
    show_blocks(summary_, {hint});
    show_blocks(details_, {});
    findings_->show_findings({}, to_qt(text_without_findings({})));
    // A file may already be chosen before it is checked, and then its XML is shown; an empty path
    // gives an empty text and reads nothing.
    show_texts({{xml_text_, [file = file()] { return file.empty() ? std::string() : xml_preview(file); }}});
    report_text_->setPlainText(NO_REPORT);
}

void KositPage::open_report()
{
    open(result()->report_html);
}

// The report without the invoice's content, which makes it long.
void KositPage::open_preview()
{
    const auto report = platform::read_file(result()->report_html);
    // Without a readable report, nothing is written or opened.
    if (!report.ok())
        return notify_warning("Vorschau nicht verfügbar",
            "Der menschenlesbare Teil konnte nicht extrahiert werden.\n\n" + to_qt(report.error), this);
    // Four random bytes give eight hex digits, as in validator_1a2b3c4d-preview.html, so that
    // previews don't overwrite one another. The report itself stays unchanged.
    const auto page
        = std::filesystem::temp_directory_path() / ("validator_" + to_hex(random_bytes(4)) + "-preview.html");
    // The temporary directory may be shared with other users of the machine, hence the access for
    // the owner only.
    platform::write_file_atomic(page, without_document_section(report.text), platform::Access::owner_only);
    open(page);
}

}
