/*
 * Shows the check of an XML or hybrid PDF against the active pack as a summary, a findings list,
 * two XML texts and a PDF preview. ValidatorFrame keeps the file, the result and the running
 * state; of its hooks, show_result fills the tabs and enables what the result offers, clear_result
 * takes both back, and tell_end announces the end. Findings made elsewhere enter through
 * show_findings, which first converts them to the same FileCheck. Buttons and menu entries that
 * read the result rely on being disabled while there is none.
 */
#include "ui/review/zugferd_page.h"

#include "einvoice/zugferd/pack_store.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/review/received_actions.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/findings_list.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/pdfa/verapdf_guide.h"
#include "ui/widgets/previews/pdf_preview_canvas.h"

#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QMenu>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QTabWidget>

namespace orvedo::ui {

namespace {

constexpr int PREVIEW_WIDTH = 465; // the texts of its buttons
constexpr size_t SHOWN_OF_ID = 8;

constexpr const char* NO_FINDINGS = "Keine SVRL-Fehlerliste verfügbar.";

// The text that goes to the findings list along with the findings. NO_XML_ATTACHMENT and RED have
// their own wording and are asked first; after them a check with a verdict just lacks a list, and
// one without gives its own message.
QString text_without_findings_of(const einvoice::FileCheck& check)
{
    if (check.status == "NO_XML_ATTACHMENT")
        return to_qt("Kein eingebettetes XML gefunden (Status=NO_XML_ATTACHMENT, error_code="
            + text_or(check.error_code, "no_xml_attachment") + ").");
    if (check.status == "RED")
        return "Validierung konnte nicht bis zur SVRL-Auswertung durchgeführt werden.\n\n"
            + to_qt(check.message);
    return check.has_verdict() ? NO_FINDINGS : to_qt(check.message);
}

einvoice::FileCheck to_check(const einvoice::ZugferdFindings& findings)
{
    const auto& result = findings.result;
    const bool has_warnings = count(result.findings, einvoice::Severity::warning) > 0;
    // The order decides: a result that has not run gets an empty status, one that ran but is not
    // ok is RED even if it has warnings, and only an ok one is split by them. An ok result with
    // two warnings is YELLOW, with none GREEN.
    return {.status = !result.has_run() ? ""
            : !result.ok                ? "RED"
            : has_warnings              ? "YELLOW"
                                        : "GREEN",
        .error_code = result.error_code,
        .message = result.message,
        .findings = result.findings,
        .rules = einvoice::Rules::pack,
        .specification = result.guideline_id,
        .profile = result.profile,
        .xsd_ok = result.xsd_ok,
        .schematron_ok = result.schematron_ok,
        .failed_asserts = result.svrl_failed_asserts,
        .xml = findings.file,
        .report_xml = result.summary_xml_path,
        .svrl = result.svrl_path};
}

}

ZugferdPage::ZugferdPage(AppContext& app, QWidget* parent)
    : ValidatorFrame(app,
        {.name = "zugferd_page",
            .title = "ZUGFeRD Validator",
            .rules = einvoice::Rules::pack,
            .start = "▶ Validieren",
            .running = "⏳ Validierung läuft...",
            .choose_xml = "XML zur ZUGFeRD-Validierung auswählen",
            .choose_folder = "ZUGFeRD Report-Ordner",
            .no_file = "Bitte Datei auswählen (XML oder Hybrid-PDF).",
            .takes_pdf = true},
        parent),
      preview_card_(new Card), preview_(new PdfPreviewCanvas("Keine PDF-Vorschau verfügbar.")),
      summary_(add_blocks_tab("Zusammenfassung")), findings_(new FindingsList)
{
    add_action("open_reports", "Report-Ordner öffnen", [this] { open_report_folder(); })->setEnabled(true);
    // This action and the next dereference the result without asking, so show_result may enable
    // them and clear_result has to disable them.
    svrl_ = add_action("open_svrl", "SVRL öffnen", [this] { open(result()->svrl); });
    summary_xml_ = add_action("open_summary", "Summary XML öffnen", [this] { open(result()->report_xml); });
    build_more_menu();

    static_cast<Card*>(preview_card_)->body()->addWidget(preview_);
    preview_card_->setMinimumWidth(PREVIEW_WIDTH);
    results()->insertWidget(0, preview_card_, 1);
    // The summary got its tab in the initializer list, ahead of this one; show_result counts on
    // finding it at index 0.
    tabs()->addTab(findings_, "Fehlerliste");
    svrl_text_ = add_text_tab("svrl_text", "SVRL (XML)", TextWrap::no);
    summary_text_ = add_text_tab("summary_text", "Diagnose (Summary XML)", TextWrap::no);
    clear_result();
}

void ZugferdPage::build_more_menu()
{
    // The button itself only opens the menu. It is enabled from the start because the last two
    // entries need no result; those that do are switched singly.
    auto* more = add_action("more", "Weitere ▾", [] {});
    more->setEnabled(true);
    auto* menu = new QMenu(more);
    const auto add = [&](const QString& text, std::function<void()> act) {
        auto* action = menu->addAction(text);
        connect(action, &QAction::triggered, this, guarded("zugferd_page.menu", std::move(act)));
        return action;
    };
    input_xml_ = add("Input-XML öffnen", [this] { open_foreign_xml(app_, result()->xml, this); });
    pdfa_report_ = add("PDF/A-Report öffnen", [this] { open(result()->report_pdfa); });
    setup_pdfa_ = add("PDF/A-Prüfung einrichten...", [this] {
        // A true answer opens the same file again with start set, so the user need not choose or
        // start it anew.
        if (guide_to_verapdf(this))
            open_file(file(), true);
    });
    menu->addSeparator();
    add("Diagnose kopieren", [this] { copy_diagnosis(); });
    add("Zu Editor springen", [this] { jump_to_editor(); });
    more->setMenu(menu);
}

void ZugferdPage::show_findings(const einvoice::ZugferdFindings& findings)
{
    const auto check = to_check(findings);
    show_check(findings.file, check);
    // State and summary are written after show_check, so the handed-over wording stands whatever
    // that call has put in the same places. Replacing the first block needs zugferd_summary to
    // return at least one.
    show_state(handed_over_state(check));
    auto blocks = zugferd_summary(check, paths(), active_pack());
    blocks.front() = handed_over_summary(check);
    show_blocks(summary_, blocks);
}

void ZugferdPage::show_result()
{
    const auto& check = *result();
    svrl_->setEnabled(is_file(check.svrl));
    summary_xml_->setEnabled(is_file(check.report_xml));
    input_xml_->setEnabled(is_file(check.xml));
    pdfa_report_->setEnabled(is_file(check.report_pdfa));
    setup_pdfa_->setEnabled(is_pdf() && !check.pdfa_ok);
    show_blocks(summary_, zugferd_summary(check, paths(), active_pack()));
    findings_->show_findings(check.findings, text_without_findings_of(check));
    // The path is copied because the text is read later, when the result that check refers to may
    // already be replaced. An empty path gives an empty text without a read.
    const auto preview = [](const std::filesystem::path& report) {
        return [report] { return report.empty() ? std::string() : xml_preview(report); };
    };
    show_texts({{svrl_text_, preview(check.svrl)}, {summary_text_, preview(check.report_xml)}});
    tabs()->setCurrentIndex(check.findings.empty() ? 0 : tabs()->indexOf(findings_));
}

void ZugferdPage::clear_result()
{
    for (auto* button : {svrl_, summary_xml_})
        button->setEnabled(false);
    for (auto* action : {input_xml_, pdfa_report_, setup_pdfa_})
        action->setEnabled(false);
    preview_card_->setVisible(is_pdf());
    preview_->load_pdf(is_pdf() ? to_qt(file()) : QString());
    show_start();
    findings_->show_findings({}, NO_FINDINGS);
    // An empty list takes the place of the texts still awaited, so one of the former file cannot
    // arrive in the fields cleared below.
    show_texts({});
    svrl_text_->clear();
    summary_text_->clear();
}

void ZugferdPage::show_start()
{
    const auto state = is_running()
        ? TextBlock{"⏳ VALIDIERUNG LÄUFT", {{"", "Bitte warten, die Prüfung läuft im Hintergrund."}}}
        : TextBlock{"⏳ BEREIT", {{"", "Bereit. Bitte XML oder Hybrid-PDF auswählen und validieren."}}};
    show_blocks(summary_, {state, {"PACK", active_pack()}});
}

void ZugferdPage::tell_end()
{
    // Needs a result. A RED one is also told as completed, but as a warning; only GREEN and YELLOW
    // count as ok.
    const auto& status = result()->status;
    if (status == "NO_XML_ATTACHMENT")
        app_.notify("PDF-Extraktion: kein XML gefunden", Notice::warning);
    else
        app_.notify(is_pdf() ? "Hybrid-PDF-Validierung abgeschlossen" : "ZUGFeRD-Validierung abgeschlossen",
            status == "GREEN" || status == "YELLOW" ? Notice::ok : Notice::warning);
}

// Another pack may have been activated meanwhile.
void ZugferdPage::showEvent(QShowEvent* event)
{
    ValidatorFrame::showEvent(event);
    if (!result())
        show_start();
}

std::vector<InfoLine> ZugferdPage::active_pack() const
{
    const auto pack = einvoice::ZugferdPackManager().get_active_pack();
    if (!pack)
        return {{"Status:", "nicht aktiv / nicht verfügbar"}};
    // Start of the last eight characters; min keeps the unsigned subtraction from wrapping round.
    // An id of 12 characters starts at 4, one of 5 at 0 and is shown whole.
    const auto from = pack->pack_id.size() - std::min(SHOWN_OF_ID, pack->pack_id.size());
    return {{"Version:", pack->pack_version}, {"Quelle:", pack->source_display},
        {"Profile:", std::to_string(pack->profile_count)}, {"Pack-ID:", "…" + pack->pack_id.substr(from)}};
}

void ZugferdPage::copy_diagnosis()
{
    const auto text = diagnosis(result(), paths(), einvoice::ZugferdPackManager().get_active_pack());
    QApplication::clipboard()->setText(to_qt(text));
    notify_info("Diagnose kopiert", "Diagnose-Informationen wurden in die Zwischenablage kopiert.", this);
}

void ZugferdPage::jump_to_editor()
{
    // Asked before the switch, so the user stays here when no file is chosen. A chosen file is
    // enough; it need not have a result.
    if (file().empty())
        return notify_warning("Kein XML", "Bitte zuerst ein Dokument XML oder Hybrid-PDF validieren.", this);
    if (!app_.show_neighbour<DocumentEditorAccess>())
        return notify_warning(
            "Fehler", "Fehler beim Wechsel zum Editor: Der Dokumenteditor ist nicht verfügbar.", this);
    notify_info("Editor Link",
        "Bitte öffnen Sie hier die Rechnung, zu der diese Datei gehört:\n" + to_qt(file()), this);
}

}
