/*
 * Turns the latest received invoices into the rows of a list widget. show_entries() empties the
 * list and builds a numbered line per entry, with its name, a verdict chip and the validator's
 * sentences where there are some. The id of the entry travels in the item's Qt::UserRole and
 * id_of() gets it back from there, so whoever handles an activated row needs no table of ids.
 */
#include "ui/review/latest_list.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/qt_text.h"

#include <QGridLayout>

namespace orvedo::ui {

namespace {

constexpr int LEAST_HEIGHT = 118;

struct Verdict {
    std::string_view status;
    Tone tone;
    const char* text;
};

// The status must match exactly, letter case included. A status that is not listed here, or an
// empty one, gets no chip.
constexpr Verdict VERDICTS[] = {
    {"GREEN", Tone::success, "OK"},
    {"YELLOW", Tone::warning, "Hinweise"},
    {"RED", Tone::danger, "Fehler"},
    {"NO_XML_ATTACHMENT", Tone::danger, "Kein XML-Anhang"},
};

QString reasons_of(const ReceivedEntry& entry)
{
    QStringList reasons;
    if (!entry.conformance.empty())
        reasons << "Konformität: " + to_qt(entry.conformance);
    if (!entry.assessment.empty())
        reasons << "Bewertung: " + to_qt(entry.assessment);
    return reasons.join("  ·  ");
}

QWidget* make_entry_line(int number, const ReceivedEntry& entry)
{
    auto* line = new QWidget;
    auto* grid = new QGridLayout(line);
    grid->setContentsMargins(GAP_CARD, GAP_ROW, GAP_CARD, 0);
    grid->setHorizontalSpacing(GAP);
    grid->setVerticalSpacing(GAP_SMALL);
    grid->setColumnStretch(1, 1);
    grid->addWidget(make_label(QString::number(number) + ".", TextRole::muted), 0, 0);
    grid->addWidget(make_label(to_qt(entry.name)), 0, 1);
    for (const auto& verdict : VERDICTS)
        if (entry.validation == verdict.status)
            grid->addWidget(new StatusChip(QString::fromUtf8(verdict.text), verdict.tone), 0, 2);
    if (const auto reasons = reasons_of(entry); !reasons.isEmpty())
        grid->addWidget(new CutLabel("caption", reasons), 1, 1, 1, 2);
    grid->addWidget(make_line(), 2, 0, 1, 3);
    return line;
}

}

LatestList::LatestList()
{
    setObjectName("latest");
    setMinimumHeight(LEAST_HEIGHT);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
}

void LatestList::show_entries(const std::vector<ReceivedEntry>& entries)
{
    clear();
    int number = 0;
    for (const auto& entry : entries) {
        auto* line = make_entry_line(++number, entry);
        auto* item = new QListWidgetItem(this);
        item->setData(Qt::UserRole, to_qt(entry.id));
        item->setData(Qt::AccessibleTextRole, to_qt(entry.name));
        // The list takes the row height from the item, not from the widget laid over it, so it has
        // to be set here. Width 0 asks for no horizontal room.
        item->setSizeHint({0, line->sizeHint().height()});
        setItemWidget(item, line);
    }
    // The placeholder has no Qt::UserRole, so id_of() gives an empty string for it.
    if (entries.empty())
        addItem("Noch keine Einträge.");
}

std::string LatestList::id_of(const QListWidgetItem& item)
{
    return from_qt(item.data(Qt::UserRole).toString());
}

}
