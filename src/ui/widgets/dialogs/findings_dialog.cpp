/*
 * Shows a findings report in a modal dialog and returns the id of the action that ended it. The
 * helpers each build one part without a parent: the verdict row, the framed figures, the groups,
 * and the scroll area around both. The entry function adds the buttons, puts the parts into one
 * column and runs the dialog. A button ends it with its index plus one, so that zero is left for
 * Escape and closing, which count as the last action. The dialog and its window are held by weak
 * pointers, because either can be destroyed while the dialog runs.
 */
#include "ui/widgets/dialogs/findings_dialog.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/look/window_log.h"

#include <QBoxLayout>
#include <QDialog>
#include <QGridLayout>
#include <QPointer>
#include <QPushButton>
#include <QScrollArea>
#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace orvedo::ui {

namespace {

constexpr QSize SIZE(650, 500);
constexpr QSize LEAST_SIZE(500, 300);
constexpr int BUTTON_WIDTH = 140;

// Tones without a badge of their own, such as accent and quiet, get the one for information.
NoticeKind kind_of(Tone tone)
{
    switch (tone) {
    case Tone::danger:
        return NoticeKind::error;
    case Tone::warning:
        return NoticeKind::warning;
    case Tone::success:
        return NoticeKind::success;
    default:
        return NoticeKind::info;
    }
}

// The log has three names here: a success is logged as "info", although its badge is that of a
// success.
const char* type_name(Tone tone)
{
    return tone == Tone::danger ? "error" : tone == Tone::warning ? "warning" : "info";
}

QLabel* make_text(const std::string& text, TextRole role = TextRole::body)
{
    auto* label = make_label(to_qt(text), role);
    label->setWordWrap(true);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // Must come after the interaction flags: making a label selectable also lets it take focus on
    // a click.
    label->setFocusPolicy(Qt::NoFocus);
    return label;
}

// Only the explanation wraps and stretches; the verdict keeps its natural width beside the badge.
// The labels get their parent when the row is added to the dialog's column.
QLayout* make_verdict(const FindingsReport& report)
{
    auto* badge = new QLabel;
    badge->setPixmap(notice_badge(kind_of(report.tone)));
    auto* row = new QHBoxLayout;
    row->setSpacing(10);
    row->addWidget(badge, 0, Qt::AlignTop);
    row->addWidget(make_label(to_qt(report.verdict), TextRole::card_title));
    row->addWidget(make_text(report.explanation, TextRole::muted), 1);
    return row;
}

QWidget* make_figures(const std::vector<FindingsReport::Figure>& figures)
{
    auto* box = new QFrame;
    box->setProperty("role", "inset");
    // Never taller than its content, so spare height goes to the stretch at the end of the column.
    box->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    row->setSpacing(GAP);
    for (const auto& figure : figures) {
        auto* count = make_label(QString::number(figure.count), TextRole::total);
        // A count of zero keeps the plain text colour, so that only kinds that did occur stand
        // out.
        if (figure.count > 0)
            color_text(count, figure.tone);
        auto* cell = new QVBoxLayout;
        cell->setSpacing(0);
        cell->addWidget(count);
        cell->addWidget(make_label(to_qt(figure.label), TextRole::caption));
        cell->addStretch();
        row->addLayout(cell, 1);
    }
    return box;
}

// A grid with the heading in row 0 over both columns. Line n then stands in row n, its number on
// the left and its text in the wide column, where it wraps.
QWidget* make_group(const FindingsReport::Group& group)
{
    auto* box = new QWidget;
    auto* rows = new QGridLayout(box);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setHorizontalSpacing(GAP);
    rows->setVerticalSpacing(GAP_SMALL);
    rows->setColumnStretch(1, 1);
    auto* heading = make_label(to_qt(group.heading), TextRole::heading);
    color_text(heading, group.tone);
    rows->addWidget(heading, 0, 0, 1, 2);
    // Each line costs two labels: ten thousand would freeze the window.
    constexpr size_t MOST_LINES = 100;
    const auto shown = std::min(group.lines.size(), MOST_LINES);
    // What the report left out itself is added to what is cut here. With 130 lines and a left_out
    // of 5, 100 are shown and the note says 35. Nothing can fall below zero, as shown is at most
    // the number of lines.
    const auto left_out = group.left_out + group.lines.size() - shown;
    int number = 0;
    for (const auto& line : std::span(group.lines).first(shown)) {
        ++number;
        rows->addWidget(make_label(QString::number(number) + ".", TextRole::muted), number, 0, Qt::AlignTop);
        rows->addWidget(make_text(line), number, 1);
    }
    // The note goes into the row after the last line, which is row 1 when a group has no lines at
    // all.
    if (left_out > 0)
        rows->addWidget(make_text(fmt::format("… und {} weitere {}", left_out, group.noun), TextRole::muted),
            number + 1, 1);
    return box;
}

QWidget* make_content(const FindingsReport& report)
{
    auto* content = new QWidget;
    auto* column = new QVBoxLayout(content);
    // The right margin keeps the text away from the vertical scroll bar.
    column->setContentsMargins(0, 0, GAP, 0);
    column->setSpacing(GAP_CARD);
    if (!report.figures_heading.empty())
        column->addWidget(make_label(to_qt(report.figures_heading), TextRole::heading));
    if (!report.figures.empty())
        column->addWidget(make_figures(report.figures));
    for (const auto& group : report.groups)
        column->addWidget(make_group(group));
    column->addStretch();
    auto* area = named(new QScrollArea, "findings_report");
    // The content follows the width of the area, so long lines wrap. Without this they could be
    // cut off, since the horizontal bar is switched off.
    area->setWidgetResizable(true);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->setWidget(content);
    return area;
}

}

std::string show_findings_dialog(
    QWidget* parent, const FindingsReport& report, const std::vector<DialogAction>& actions)
{
    const QPointer<QWidget> window = parent ? parent->window() : nullptr;
    if (window)
        recover_visibility(window, "xrechnung_tab.validation_result_open");
    const QPointer<QDialog> dialog = new QDialog(window);
    dialog->setObjectName("findings_dialog");
    dialog->setWindowTitle(to_qt(report.title));
    dialog->setMinimumSize(LEAST_SIZE);
    dialog->resize(SIZE);

    // Never empty from here on: the first entry is styled as the default button, and the last one
    // is read after closing.
    const auto offered = actions.empty() ? std::vector<DialogAction>{{"ok", "OK"}} : actions;
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    buttons->addStretch();
    for (size_t i = 0; i < offered.size(); ++i) {
        const bool first = i == 0;
        auto* button = make_button(offered[i].id.c_str(), to_qt(offered[i].text),
            first ? report.tone : Tone::quiet, first ? Emphasis::filled : Emphasis::soft, Place::dialog);
        button->setMinimumWidth(BUTTON_WIDTH);
        button->setDefault(first);
        // Index 0 ends with 1, index 1 with 2. Ending with the bare index would make the first
        // button look like QDialog::Rejected, which is 0.
        QObject::connect(button, &QPushButton::clicked, dialog, [dialog, i] { dialog->done(int(i) + 1); });
        buttons->addWidget(button);
        if (first)
            button->setFocus();
    }

    auto* column = new QVBoxLayout(dialog);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addLayout(make_verdict(report));
    column->addWidget(make_content(report), 1);
    column->addLayout(buttons);

    constexpr const char* SOURCE = "xrechnung_tab.validation_result";
    window_log::log_window_event("DIALOG_OPEN", SOURCE,
        {{"dialog_type", type_name(report.tone)}, {"fullscreen", window && window->isFullScreen()},
            {"title_len", dialog->windowTitle().size()}},
        window);
    const int chosen = dialog->exec();
    // Null when the window was destroyed meanwhile and took the dialog with it; deleting null does
    // nothing.
    delete dialog.data();
    // With three actions, 2 gives offered[1], while 0 gives offered[2].
    auto action = chosen > 0 ? offered[chosen - 1].id : offered.back().id;
    window_log::log_window_event("DIALOG_CLOSE", SOURCE, {{"action", action}}, window);
    return action;
}

}
