/*
 * Shows open tasks as rows of a button and a text, followed by a row for each due series. New
 * figures throw away the old container widget and fill a new one, while the card's title stays.
 * Clicks leave through the callbacks given at construction. The task rows are remembered, so that
 * a change of width can switch them between side by side and stacked.
 */
#include "ui/dashboard/todo_card.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/symbol_icon.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int TITLE_WIDTH = 240;
constexpr int SIGN_SIZE = 12;
constexpr int ONE_LINE_WIDTH = 460;

constexpr const char* NAMES[]
    = {"receipts", "inbox", "inbox_without_xml", "matching", "drafts", "backup", "dunning"};

}

TodoCard::TodoCard(Actions actions, QWidget* parent)
    : QFrame(parent), actions_(std::move(actions)), column_(new QVBoxLayout(this))
{
    setProperty("role", "card");
    column_->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    column_->setSpacing(GAP);
    column_->addWidget(make_label("To-dos & nächste Schritte", TextRole::card_title));
}

void TodoCard::show_figures(const DashboardFigures& figures)
{
    delete lines_;
    todos_.clear();
    lines_ = new QWidget;
    line_column_ = new QVBoxLayout(lines_);
    line_column_->setContentsMargins(0, 0, 0, 0);
    line_column_->setSpacing(GAP_SMALL);
    for (const auto& todo : build_todos(figures))
        add_line(QString("todo_") + NAMES[int(todo.target)], severity_icon(todo.severity, todo.count),
            to_qt(todo.title), to_qt(todo.details), to_qt(count_text(todo.count)),
            [this, target = todo.target] { actions_.open(target); });

    // Series that were not read become an empty list, so the loop below adds no rows. The line
    // itself still tells the cases apart: not read shows "—", none due shows 0, three due show 3
    // with medium severity.
    const auto series = figures.due_series.value_or(database::Records());
    add_line("todo_series",
        severity_icon(series.empty() ? DashboardTodo::Severity::low : DashboardTodo::Severity::medium,
            figures.due_series ? std::optional(static_cast<int>(series.size())) : std::nullopt),
        "Serienrechnungen fällig",
        !figures.due_series  ? DashboardTodo::UNKNOWN
            : series.empty() ? "Aktuell keine fälligen Serienrechnungen."
                             : "Fällige Serienrechnungen prüfen",
        figures.due_series ? QString::number(series.size()) : "—", actions_.show_series);
    for (const Json& each : series)
        add_series(each);
    line_column_->addStretch();
    column_->addWidget(lines_, 1);
    // New rows start from left to right and a resize event need not follow, so they are fitted to
    // the present width here.
    fit_lines();
}

// In a small window the text stands below its button.
void TodoCard::fit_lines()
{
    // At 459 pixels the rows stack, at 460 they stay on one line.
    const bool narrow = width() < ONE_LINE_WIDTH;
    for (auto* todo : todos_) {
        todo->setDirection(narrow ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
        todo->setSpacing(narrow ? GAP_SMALL : GAP_CARD);
    }
}

void TodoCard::resizeEvent(QResizeEvent* event)
{
    QFrame::resizeEvent(event);
    fit_lines();
}

// Needs line_column_, which show_figures sets first.
void TodoCard::add_line(const QString& name, const QString& sign, const QString& title,
    const QString& details, const QString& count, std::function<void()> open)
{
    auto* row = new QBoxLayout(QBoxLayout::LeftToRight);
    auto* button = make_button("", title, Tone::quiet);
    button->setObjectName(name);
    button->setIcon(symbol_icon(sign));
    button->setIconSize({SIGN_SIZE, SIGN_SIZE});
    button->setProperty("leading", true);
    button->setMinimumWidth(TITLE_WIDTH);
    connect(button, &QPushButton::clicked, this, guarded("dashboard.todo", std::move(open)));
    // The details are escaped because the label reads rich text; the count goes in as it stands
    // and must be free of markup. One arg call fills both places, so a "%2" within the details
    // stays text.
    auto* text
        = make_label(QString("%1 |&#8288;&nbsp;Anzahl:&nbsp;<b>%2</b>").arg(details.toHtmlEscaped(), count),
            TextRole::caption);
    text->setObjectName(name + "_text");
    text->setTextFormat(Qt::RichText);
    text->setWordWrap(true);
    row->addWidget(button);
    row->addWidget(text, 1);
    line_column_->addLayout(row);
    todos_.push_back(row);
}

void TodoCard::add_series(const Json& series)
{
    const auto id = static_cast<long long>(number_at(series, "id"));
    const auto title = text_or(first_text(series, {"template_label", "source_doc_number"}), "Serie");
    auto* row = new QHBoxLayout;
    row->setContentsMargins(GAP_PAGE + GAP_SMALL, 0, 0, 0);
    row->setSpacing(GAP);
    auto* text = make_label(
        QString("↳ %1 (%2)").arg(to_qt(title), to_qt(text_or(text_at(series, "next_due_date"), "-"))),
        TextRole::muted);
    // A long title must not widen the card, so its width hint is ignored and the tooltip carries
    // the whole title.
    text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    text->setToolTip(to_qt(title));
    row->addWidget(text, 1);

    // The click handler outlives this call and therefore holds copies of the action and the id.
    // Without an action the button stays visible but disabled.
    const auto add = [&](const char* name, const char* caption, Tone tone,
                         const std::function<void(long long)>& action) {
        auto* button = make_button(name, caption, tone);
        button->setEnabled(bool(action));
        if (action)
            connect(button, &QPushButton::clicked, this,
                guarded("dashboard.series", [action, id] { action(id); }));
        row->addWidget(button);
    };
    add("draft_series", "Jetzt Entwurf erzeugen", Tone::normal, actions_.draft);
    add("skip_series", "Überspringen", Tone::quiet, actions_.skip);
    line_column_->addLayout(row);
}

}
