/*
 * Lets the user arrange the columns of a list and hide some of them. ColumnChoice works on its own
 * copy of the layout and turns it into lines of text; ColumnDialog shows these lines and passes
 * each button press on to it, then fills the list anew. The rows themselves stay as they are:
 * ask_column_layout() returns the new layout after "Übernehmen", and the caller applies it.
 */
#include "ui/widgets/lists/column_dialog.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QDialog>
#include <QListWidget>
#include <QPushButton>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

std::vector<std::string> ColumnChoice::lines() const
{
    std::vector<std::string> lines;
    for (const std::string& id : layout_.column_order) {
        const ColumnDef& shown = column(id);
        // A hidden column "Ort" that may be hidden gives "[ ] Ort".
        lines.push_back(fmt::format(
            "{} {}{}", is_hidden(id) ? "[ ]" : "[x]", shown.label, shown.hideable ? "" : " (Pflicht)"));
    }
    return lines;
}

int ColumnChoice::move(int line, int by)
{
    const int count = static_cast<int>(layout_.column_order.size());
    const int target = line + by;
    // At either end the line stays where it is: move(0, -1) has the target -1 and answers 0, while
    // move(0, 1) in a list of three swaps and answers 1.
    if (line < 0 || line >= count || target < 0 || target >= count)
        return line;
    std::swap(layout_.column_order[line], layout_.column_order[target]);
    return target;
}

void ColumnChoice::toggle(int line)
{
    if (line < 0 || line >= static_cast<int>(layout_.column_order.size()))
        return;
    const std::string& id = layout_.column_order[line];
    if (!column(id).hideable)
        return;
    // The id refers into column_order, which toggling leaves alone, so it stays valid while
    // hidden_columns changes. With three columns and two of them hidden, 2 + 1 < 3 fails and the
    // last one stays visible.
    if (is_hidden(id))
        std::erase(layout_.hidden_columns, id);
    else if (layout_.hidden_columns.size() + 1 < layout_.column_order.size())
        layout_.hidden_columns.push_back(id);
}

const ColumnDef& ColumnChoice::column(const std::string& id) const
{
    // The id has to belong to one of the columns, as the hit is dereferenced at once.
    const auto& columns = rows_.columns();
    return *std::find_if(
        columns.begin(), columns.end(), [&](const ColumnDef& column) { return column.id == id; });
}

bool ColumnChoice::is_hidden(const std::string& id) const
{
    const auto& hidden = layout_.hidden_columns;
    return std::find(hidden.begin(), hidden.end(), id) != hidden.end();
}

namespace {

class ColumnDialog final : public QDialog {
public:
    // The choice gets a copy of the current layout, so cancelling needs nothing undone.
    ColumnDialog(const ListRows& rows, const QString& title, QWidget* parent)
        : QDialog(parent), choice_(rows, rows.layout()), list_(named(new QListWidget, "columns"))
    {
        setObjectName(QStringLiteral("column_dialog"));
        setWindowTitle(title);
        setMinimumSize(460, 380);
        resize(520, 460);

        auto* middle = new QHBoxLayout;
        middle->setSpacing(10);
        middle->addWidget(list_, 1);
        middle->addLayout(make_buttons());
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
        column->setSpacing(GAP);
        column->addWidget(make_label(QStringLiteral("Reihenfolge und Sichtbarkeit"), TextRole::card_title));
        column->addLayout(middle, 1);
        column->addWidget(make_label(
            QStringLiteral("Hinweis: Pflichtspalten können nicht ausgeblendet werden."), TextRole::caption));
        show_lines(0);
    }

    const ColumnLayout& layout() const { return choice_.layout(); }

private:
    QVBoxLayout* make_buttons()
    {
        auto* column = new QVBoxLayout;
        column->setSpacing(GAP_ROW);
        // Adds one button to the column and connects it; connect() keeps its own copy of the
        // action, so it may outlast this function.
        const auto add = [&](const char* name, const char* text, Tone tone, auto act,
                             Emphasis emphasis = Emphasis::soft) {
            auto* button = make_button(name, QString::fromUtf8(text), tone, emphasis);
            button->setMinimumWidth(130);
            connect(button, &QPushButton::clicked, this, act);
            column->addWidget(button);
        };
        // move() answers where the line went, so the selection travels with the column and
        // repeated presses carry it on.
        add("up", "Hoch", Tone::normal, [this] { show_lines(choice_.move(list_->currentRow(), -1)); });
        add("down", "Runter", Tone::normal, [this] { show_lines(choice_.move(list_->currentRow(), 1)); });
        add("toggle", "Ein-/Ausblenden", Tone::normal, [this] {
            choice_.toggle(list_->currentRow());
            // The list still holds the old lines here, so the current row is the one just toggled.
            show_lines(list_->currentRow());
        });
        column->addSpacing(GAP_ROW);
        add("reset", "Reset", Tone::quiet, [this] {
            // Changes the copy in the dialog; the list behind it follows after "Übernehmen".
            choice_.reset();
            show_lines(0);
        });
        column->addStretch();
        add(
            "apply", "Übernehmen", Tone::info, [this] { accept(); }, Emphasis::filled);
        add("cancel", "Abbrechen", Tone::quiet, [this] { reject(); });
        return column;
    }

    void show_lines(int selected)
    {
        // Clearing loses the current row, hence the caller says which one to select afterwards.
        list_->clear();
        for (const std::string& line : choice_.lines())
            list_->addItem(to_qt(line));
        list_->setCurrentRow(selected);
    }

    ColumnChoice choice_;
    QListWidget* list_;
};

}

std::optional<ColumnLayout> ask_column_layout(const ListRows& rows, const QString& title, QWidget* parent)
{
    ColumnDialog dialog(rows, title, parent ? parent->window() : nullptr);
    if (dialog.exec() != QDialog::Accepted)
        return {};
    // Copied into the result before the dialog, which owns the layout, is destroyed.
    return dialog.layout();
}

}
