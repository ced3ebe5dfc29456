/*
 * Shows the column captions, placed by the same position_cells that the lines use, so captions and
 * cells share their edges when both have the same width.
 */
#include "ui/widgets/positions/position_header.h"

#include "ui/widgets/look/controls.h"

namespace orvedo::ui {

namespace {

struct Heading {
    const char* compact;
    const char* normal;
    Qt::Alignment alignment;
};

// The order must match the columns of position_cells, as both are read with the same index.
const Heading HEADINGS[POSITION_COLUMNS] = {
    {"Pos", "Pos", Qt::AlignLeft},
    {"Beschr.", "Beschreibung", Qt::AlignLeft},
    {"Menge", "Menge", Qt::AlignRight},
    {"Einh", "Einheit", Qt::AlignLeft},
    {"EP", "Einzelpreis", Qt::AlignRight},
    {"MwSt", "MwSt %", Qt::AlignLeft},
    {"Gesamt", "Gesamt", Qt::AlignRight},
    {"Aktion", "Aktion", Qt::AlignRight},
};

}

PositionHeader::PositionHeader(QWidget* parent) : QWidget(parent)
{
    for (QLabel*& label : labels_) {
        label = make_label({}, TextRole::heading);
        label->setParent(this);
    }
}

// The constructor leaves the labels empty, so the captions appear only after this call.
void PositionHeader::set_compact(bool compact)
{
    for (int i = 0; i < POSITION_COLUMNS; ++i) {
        labels_[i]->setText(QString::fromUtf8(compact ? HEADINGS[i].compact : HEADINGS[i].normal));
        labels_[i]->setAlignment(HEADINGS[i].alignment | Qt::AlignVCenter);
    }
}

void PositionHeader::resizeEvent(QResizeEvent*)
{
    const auto cells = position_cells(width(), height());
    for (int i = 0; i < POSITION_COLUMNS; ++i) {
        // Captions aligned left start GAP further in; "Pos" at index 0 and the ones aligned right
        // keep their cell.
        const bool above_text = HEADINGS[i].alignment == Qt::AlignLeft && i > 0;
        labels_[i]->setGeometry(above_text ? cells[i].adjusted(GAP, 0, 0, 0) : cells[i]);
    }
}

}
