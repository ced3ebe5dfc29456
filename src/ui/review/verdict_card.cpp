/*
 * Builds a card of three columns once in the constructor and afterwards only refills it.
 * show_document derives the headline, the reasons and both statuses from the document and the
 * state of the last check, and enables the decision buttons by what actions_for allows. The notice
 * is written by set_notice alone, so it outlives a call of show_document. The card connects none
 * of its buttons to an action; whoever holds it has to. set_wide turns the same columns into a
 * stack and back.
 */
#include "ui/review/verdict_card.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QPushButton>
#include <tuple>

namespace orvedo::ui {

namespace {

// Both values go into one arg call, so a "%1" inside the text stays as it is instead of being
// filled in, and escaping keeps "<" or "&" from being read as markup. The theme is read at the
// call; the colour stays in the text until it is set again.
QString colored(const QString& text, Tone tone)
{
    return QString("<span style='color:%1'>%2</span>")
        .arg(to_qt(tone_color(applied_theme(), tone)), text.toHtmlEscaped());
}

// "Bewertung: …" with its caption muted.
QString captioned_text(const char* caption, const std::string& text)
{
    // Only the text is escaped, so the caption has to be plain UTF-8 without markup.
    return QString("<span style='color:%1'>%2</span> %3")
        .arg(to_qt(applied_theme().color("text_muted")), QString::fromUtf8(caption),
            to_qt(text).toHtmlEscaped());
}

// The format is fixed to rich text, so callers must escape what comes out of a document before
// they set it.
QLabel* make_rich_label(const char* name)
{
    auto* label = named(make_label({}), name);
    label->setTextFormat(Qt::RichText);
    label->setWordWrap(true);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

QVBoxLayout* make_column(QWidget* part)
{
    auto* column = new QVBoxLayout(part);
    column->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_CARD);
    column->setSpacing(GAP_ROW);
    return column;
}

}

VerdictCard::VerdictCard()
    : columns_(new QBoxLayout(QBoxLayout::LeftToRight, this)), lines_{make_line(), make_line()}
{
    setProperty("role", "card");
    columns_->setContentsMargins(0, 0, 0, 0);
    columns_->setSpacing(0);
    // The stretch of 2 to 5 shares the width left by the lines and the decisions, so 700 spare
    // pixels go roughly 200 to 500. Adding a part to the layout also makes the card its owner.
    columns_->addWidget(build_verdict(), 2);
    columns_->addWidget(lines_[0]);
    columns_->addWidget(build_reasons(), 5);
    columns_->addWidget(lines_[1]);
    columns_->addWidget(build_decisions());
}

QWidget* VerdictCard::build_verdict()
{
    auto* part = new QWidget;
    auto* column = make_column(part);
    light_ = make_label({}, TextRole::value);
    light_->setTextFormat(Qt::RichText);
    headline_ = named(make_label({}, TextRole::value), "verdict");
    headline_->setWordWrap(true);
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(light_, 0, Qt::AlignTop);
    row->addWidget(headline_, 1);
    counts_ = named(make_label({}, TextRole::muted), "verdict_counts");
    auto* legend = make_label({}, TextRole::caption);
    legend->setTextFormat(Qt::RichText);
    legend->setText(colored("●", Tone::success) + " OK &nbsp;&nbsp; " + colored("●", Tone::warning)
        + " Hinweis &nbsp;&nbsp; " + colored("●", Tone::danger) + " Fehler");
    column->addLayout(row);
    column->addWidget(counts_);
    column->addWidget(legend);
    column->addStretch();
    return part;
}

QWidget* VerdictCard::build_reasons()
{
    auto* part = new QWidget;
    auto* column = make_column(part);
    meaning_ = make_rich_label("meaning");
    conformance_ = make_rich_label("conformance");
    assessment_ = make_rich_label("assessment");
    next_step_ = make_rich_label("next_step");
    notice_ = make_rich_label("check_notice");
    more_ = make_label("Details im Validator-Tab.", TextRole::caption);
    for (auto* label : {meaning_, conformance_, assessment_, next_step_, more_, notice_})
        column->addWidget(label);
    column->addStretch();
    return part;
}

QWidget* VerdictCard::build_decisions()
{
    auto* part = new QWidget;
    auto* grid = new QGridLayout(part);
    grid->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_CARD, GAP_CARD);
    grid->setSpacing(GAP);
    validation_ = make_rich_label("validation_status");
    acceptance_ = make_rich_label("finance_status");
    // Undoes the wrapping set by make_rich_label, so each status stays on one line.
    for (auto* label : {validation_, acceptance_})
        label->setWordWrap(false);
    accept = make_button("accept", "Freigeben");
    reject = make_button("reject", "Ablehnen");
    open_vendor = make_button("open_vendor", "Lieferant öffnen");
    take_over_vendor = make_button("take_over_vendor", "Neuen Lieferanten übernehmen");
    auto* states = new QHBoxLayout;
    states->setSpacing(GAP_PAGE);
    states->addWidget(validation_);
    states->addWidget(acceptance_);
    states->addStretch();
    grid->addLayout(states, 0, 0, 1, 3);
    grid->addWidget(accept, 1, 0);
    grid->addWidget(reject, 1, 1, Qt::AlignLeft);
    grid->addWidget(open_vendor, 2, 0);
    grid->addWidget(take_over_vendor, 2, 1);
    // Row 3 and column 2 hold no button and take the spare room, which keeps the buttons together
    // at the top left.
    grid->setRowStretch(3, 1);
    grid->setColumnStretch(2, 1);
    return part;
}

void VerdictCard::show_document(const ReceivedDocument& document, LastCheck last_check)
{
    auto verdict = verdict_of(document);
    // Only documents that are no PDF get these headlines; a PDF keeps the one from verdict_of. A
    // running check replaces even a stored verdict, but a failed one does so only where no check
    // is stored: an XML with a stored check and LastCheck::failed still shows the stored result.
    // Counts and reasons stay as they are either way.
    if (!document.is_pdf() && last_check == LastCheck::running) {
        verdict.headline = "KoSIT: ⏳ Validierung läuft...";
        verdict.tone = Tone::info;
    } else if (!document.is_pdf() && !document.check && last_check == LastCheck::failed) {
        verdict.headline = "KoSIT: Prüfung nicht möglich"; // the notice says what is missing
        verdict.tone = Tone::quiet;
    }
    light_->setText(colored("●", verdict.tone));
    headline_->setText(to_qt(verdict.headline));
    counts_->setText(to_qt(verdict.counts));
    counts_->setVisible(!verdict.counts.empty());
    meaning_->setText(to_qt(verdict.meaning).toHtmlEscaped());
    meaning_->setVisible(!verdict.meaning.empty());
    more_->setVisible(!document.is_pdf());
    const std::tuple<QLabel*, const char*, const std::string&> reasons[]
        = {{conformance_, "Konformitätsprüfung:", verdict.conformance},
            {assessment_, "Bewertung:", verdict.assessment},
            {next_step_, "Nächster Schritt:", verdict.next_step}};
    for (const auto& [label, caption, text] : reasons) {
        // The caption is set even without a text, so visibility goes by the text and not by the
        // label.
        label->setText(captioned_text(caption, text));
        label->setVisible(!text.empty());
    }
    const auto status = document.check ? document.check->status : document.gate.validation;
    validation_->setText(captioned_text("Validierungsstatus:", einvoice::validation_text(status)));
    acceptance_->setText(
        captioned_text("Finanzen-Status:", einvoice::acceptance_text(document.gate.acceptance)));

    const auto actions = actions_for(document);
    accept->setEnabled(actions.accept);
    reject->setEnabled(actions.reject);
    open_vendor->setEnabled(actions.open_vendor);
    take_over_vendor->setEnabled(actions.take_over_vendor);
    set_tone(accept, Tone::normal, actions.accept ? Emphasis::filled : Emphasis::soft);
}

void VerdictCard::set_notice(const QString& text, Tone tone)
{
    notice_->setText(text.isEmpty()
            ? QString()
            : QString("<span style='color:%1'>%2</span>")
                  .arg(to_qt(mark_color(applied_theme(), tone)), text.toHtmlEscaped()));
    notice_->setVisible(!text.isEmpty());
}

void VerdictCard::set_wide(bool wide)
{
    columns_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    for (auto* line : lines_) {
        // When wide, the width is capped at 1 and the height is open; when stacked it is the other
        // way round, so the same frame serves as a vertical or a horizontal line one pixel thick.
        line->setMinimumSize(1, 1);
        line->setMaximumSize(wide ? 1 : QWIDGETSIZE_MAX, wide ? QWIDGETSIZE_MAX : 1);
    }
}

}
