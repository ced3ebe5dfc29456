/*
 * Shows linked documents as rows of a button and a muted direction, or a single text when there
 * are none. Each call of show_links() throws the old rows away and builds new ones. A click passes
 * the document's type and id to the callback given at construction.
 */
#include "ui/workflow/links_view.h"

#include "sales/document/doc_vocabulary.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// Rows shown at most; with 10 links, 8 get a button and the last line reads "... +2 weitere".
constexpr size_t MOST_LINKS = 8;

QString name_of(const sales::LinkedDocument& link)
{
    return to_qt(sales::get_doc_type_label(link.linked_doc_type) + " " + link.linked_doc_number);
}

}

LinksView::LinksView(const QString& empty_text, Open open, QWidget* parent)
    : QWidget(parent), empty_text_(empty_text), open_(std::move(open)), rows_(new QVBoxLayout(this))
{
    setObjectName("links");
    rows_->setContentsMargins(0, 0, 0, 0);
    rows_->setSpacing(GAP_SMALL);
    show_links({});
}

void LinksView::show_links(const std::vector<sales::LinkedDocument>& links)
{
    // takeAt() hands over the layout item but not its widget, so both have to be disposed of. The
    // widget goes through deleteLater() because the rebuild may have been started by a click on
    // that very row.
    while (auto* row = rows_->takeAt(0)) {
        if (row->widget())
            row->widget()->deleteLater();
        delete row;
    }
    if (links.empty())
        add_text(empty_text_);
    for (size_t i = 0; i < std::min(links.size(), MOST_LINKS); ++i)
        add(links[i]);
    if (links.size() > MOST_LINKS)
        add_text(QString("... +%1 weitere").arg(links.size() - MOST_LINKS));
}

void LinksView::add(const sales::LinkedDocument& link)
{
    auto* line = new QWidget;
    auto* row = new FlowLayout(line, GAP);
    // A button takes a single "&" as the mark of a shortcut key; doubled, it appears as typed.
    auto* button = make_button("linked_document", name_of(link).replace("&", "&&"), Tone::quiet);
    button->setMinimumWidth(190);
    // Type, id and callback are captured by value, since the list passed to show_links() need not
    // outlive the call.
    connect(button, &QPushButton::clicked, this,
        guarded("workflow.link",
            [open = open_, type = link.linked_doc_type, id = link.linked_doc_id] { open(type, id); }));
    row->addWidget(button);
    row->addWidget(make_label(link.direction == "out" ? "Ausgehend" : "Eingehend", TextRole::muted));
    rows_->addWidget(line);
}

void LinksView::add_text(const QString& text)
{
    rows_->addWidget(make_label(text, TextRole::muted));
}

}
