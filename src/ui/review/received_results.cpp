/*
 * Lays out and fills the tabs with an invoice's summary, findings, content and report, taking
 * their wording from the functions of received_texts. Both kinds use the same widgets in a
 * different arrangement, and show_document tells them apart by whether check_lines_ exists. A new
 * document has to go through show_another_document, which also sets the content and returns to the
 * first tab; after a check or a decision show_document is enough.
 */
#include "ui/review/received_results.h"

#include "einvoice/incoming/finance_gate.h"
#include "foundation/text.h"
#include "ui/review/received_texts.h"
#include "ui/review/validation_texts.h"
#include "ui/widgets/lists/findings_list.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/text_view.h"
#include "ui/widgets/look/theme_style.h"

#include <QBoxLayout>
#include <QPlainTextEdit>
#include <QTabBar>

namespace orvedo::ui {

namespace {

constexpr int LEAST_HEIGHT = 260;
constexpr const char* FIGURE_GAP = "&nbsp; &nbsp; &nbsp; ";

QString figures_of(const ReceivedDocument& document)
{
    if (document.id.empty())
        return document.is_pdf() ? "Noch keine Incoming-Prüfung ausgeführt." : "Keine Daten verfügbar.";
    // A document without a check takes the same path with a default FileCheck. verdict_of leaves
    // the counts empty then, so none follow the status.
    const auto check = document.check.value_or(einvoice::FileCheck());
    const auto verdict = verdict_of(document);
    // The label reads rich text, so texts from the check are escaped; a "<" in them would
    // otherwise start a tag. The counts need no escaping, as verdict_of builds them from numbers
    // and fixed words.
    auto figures = QString("Status: <b style='color:%1'>%2</b>")
                       .arg(to_qt(mark_color(applied_theme(), verdict.tone)),
                           to_qt(einvoice::validation_text(check.status)).toHtmlEscaped());
    if (!check.kosit_status.empty())
        figures += FIGURE_GAP + ("KoSIT: " + to_qt(check.kosit_status).toHtmlEscaped());
    if (!verdict.counts.empty())
        figures += FIGURE_GAP + to_qt(verdict.counts);
    return figures;
}

}

ReceivedResults::ReceivedResults(ReceivedKind kind)
    : check_figures_(named(make_label({}), "check_figures")), head_(new InfoGrid), sums_(new InfoGrid),
      report_(make_text_view("report")), content_(make_text_view("content")), findings_(new FindingsList)
{
    setObjectName("received_tabs");
    setMinimumHeight(LEAST_HEIGHT);
    set_tab_look(tabBar(), TabLook::sub);
    addTab(build_summary(), "Zusammenfassung");
    // On both branches each widget made above finds its place: findings_ is a tab of its own for
    // XML, while for PDF build_check puts it below the check lines.
    if (kind == ReceivedKind::xrechnung) {
        report_->setLineWrapMode(QPlainTextEdit::WidgetWidth);
        addTab(report_, "Prüfbericht");
        addTab(findings_, "Probleme");
        addTab(content_, "XML/Details");
    } else {
        addTab(build_check(), "Prüfung");
        addTab(content_, "Inhalt");
        addTab(report_, "Details/Diagnose");
    }
}

QWidget* ReceivedResults::build_summary()
{
    check_figures_->setTextFormat(Qt::RichText);
    check_figures_->setWordWrap(true);
    auto* strip = new QFrame;
    strip->setProperty("role", "inset");
    auto* strip_row = new QHBoxLayout(strip);
    strip_row->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    strip_row->addWidget(make_label("VALIDIERUNG", TextRole::heading));
    strip_row->addSpacing(GAP_PAGE);
    strip_row->addWidget(check_figures_, 1);
    auto* grids = new QHBoxLayout;
    grids->setSpacing(2 * GAP_PAGE);
    grids->addWidget(head_, 1, Qt::AlignTop);
    grids->addWidget(sums_, 1, Qt::AlignTop);

    auto* summary = new QWidget;
    auto* rows = new QVBoxLayout(summary);
    rows->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    rows->setSpacing(GAP_CARD);
    rows->addWidget(strip);
    rows->addLayout(grids);
    // Takes up the height that is left, so the strip and the grids stay at the top of a tall tab.
    rows->addStretch();
    return summary;
}

QWidget* ReceivedResults::build_check()
{
    // Made here and not in the constructor's list, so that the pointer stays null for XML.
    check_lines_ = new InfoGrid;
    auto* lines = new QHBoxLayout;
    lines->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    lines->addWidget(check_lines_);
    auto* check = new QWidget;
    auto* rows = new QVBoxLayout(check);
    rows->setContentsMargins(0, GAP_CARD, 0, 0);
    rows->addLayout(lines);
    rows->addWidget(findings_, 1);
    return check;
}

void ReceivedResults::show_another_document(const ReceivedDocument& document)
{
    // Set only here, since a check or a decision does not change what the file says, and setting
    // the text again would throw the reader back to its start.
    content_->setPlainText(to_qt(document.content));
    setCurrentIndex(0);
    show_document(document);
}

void ReceivedResults::show_document(const ReceivedDocument& document)
{
    check_figures_->setText(figures_of(document));
    head_->show_lines(invoice_head(document));
    sums_->show_lines(invoice_sums(document), due_caption(document));
    // Without a check the list gets no findings, which also clears those of the document shown
    // before.
    findings_->show_findings(document.check ? document.check->findings : einvoice::Findings(),
        to_qt(text_without_findings(document.check)));
    // The report widget has two uses: for XML it holds the report of the check, or a line that
    // there is none, and for PDF the diagnosis.
    if (!check_lines_)
        return report_->setPlainText(to_qt(text_or(document.report, "Kein Prüfbericht verfügbar.")));
    check_lines_->show_lines(check_lines(document));
    report_->setPlainText(to_qt(diagnosis_of(document)));
}

}
