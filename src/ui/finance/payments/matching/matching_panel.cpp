/*
 * Lays out the card with the matching commands above and tabs for proposals, details and preview
 * below. Clicks run the functions stored in `commands`, while texts, document lines and
 * permissions come in through the show methods and `allow`. The panel also remembers whether the
 * user last clicked the proposals tab, so that a caller can keep him there while he goes from one
 * transaction to the next.
 */
#include "ui/finance/payments/matching/matching_panel.h"

#include "ui/finance/payments/matching/proposal_cards.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>
#include <QMenu>
#include <QPushButton>
#include <QTabWidget>

namespace orvedo::ui {

namespace {

// The text can be selected with the mouse, so that numbers can be copied from it.
QLabel* make_text(const char* name)
{
    auto* label = named(make_label({}), name);
    label->setWordWrap(true);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

}

MatchingPanel::MatchingPanel(QWidget* parent) : Card({}, parent)
{
    auto* head = new QHBoxLayout;
    head->addWidget(make_label("Details & Aktionen", TextRole::card_title));
    head->addStretch();
    head->addWidget(context_ = named(make_label({}, TextRole::caption), "context"));
    context_->setProperty("mark", "info");

    preview_ = named(new ArtifactPreviewPanel({.enable_report = false}), "preview");
    preview_->setMinimumHeight(60); // its pages scroll; the commands above stay whole in a low window
    proposals_ = new ProposalCards;
    auto* pages = preview_->tabview();
    pages->insertTab(0, proposals_, "Vorschläge");
    // This signal comes from clicks on the tab bar, not from `setCurrentWidget`, so switching by
    // code leaves the user's preference alone. A click beside the tabs arrives as -1, for which
    // there is no widget, and clears the flag.
    connect(pages, &QTabWidget::tabBarClicked, this,
        [this, pages](int page) { goes_through_proposals_ = pages->widget(page) == proposals_; });
    // Needs `preview_`, whose details frame it fills.
    build_details();

    body()->addLayout(head);
    body()->addWidget(build_commands());
    body()->addWidget(preview_, 1);
    // Touches buttons from both build methods and therefore has to come after them.
    allow({});
}

// Takes a pointer to a member of `Commands` rather than the function itself, so the function is
// looked up at each click. Commands may thus be set or replaced after construction, and one that
// is not set does nothing. `&Commands::link_all`, for example, runs whatever `commands.link_all`
// holds at that moment.
QPushButton* MatchingPanel::add(QLayout* row, QPushButton* button, std::function<void()> Commands::*command)
{
    row->addWidget(button);
    connect(button, &QPushButton::clicked, this, guarded("matching.command", [this, command] {
        if (commands.*command)
            (commands.*command)();
    }));
    return button;
}

QWidget* MatchingPanel::build_commands()
{
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    auto* first = new FlowLayout(nullptr, GAP);
    link_all_ = add(first, make_button("link_all", "Vollständig zuordnen", Tone::normal, Emphasis::filled),
        &Commands::link_all);
    link_part_ = add(first, make_button("link_part", "Teilzuordnen", Tone::quiet), &Commands::link_part);
    first->addWidget(open_amount_ = named(make_label({}, TextRole::total), "open_amount"));
    open_amount_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    open_amount_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    column->addLayout(first);

    auto* second = new FlowLayout(nullptr, GAP);
    edit_document_ = add(
        second, make_button("edit_document", "Metadaten bearbeiten", Tone::quiet), &Commands::edit_document);
    // This button does not go through `add`, because it opens a menu instead of running a command.
    vendor_ = make_button("vendor_actions", "Lieferant zuordnen ▾", Tone::quiet);
    second->addWidget(vendor_);
    column->addLayout(second);

    auto* menu = new QMenu(vendor_);
    // Works like `add` for menu entries, with the same lookup at the time of the click.
    const auto add_entry = [&](const char* label, std::function<void()> Commands::*command) {
        auto* entry = menu->addAction(label);
        connect(entry, &QAction::triggered, this, guarded("matching.vendor", [this, command] {
            if (commands.*command)
                (commands.*command)();
        }));
        return entry;
    };
    add_entry("Lieferant zuordnen", &Commands::assign_vendor);
    menu->addSeparator();
    // These two entries are kept as members because `allow` enables them one by one; the entry
    // above has no switch of its own and follows the button.
    create_vendor_ = add_entry("Lieferant neu", &Commands::create_vendor);
    complete_vendor_ = add_entry("Lieferant ergänzen", &Commands::complete_vendor);
    // `popup` returns at once, unlike `exec`, so no nested event loop runs inside the click.
    connect(vendor_, &QPushButton::clicked, this, [this, menu] { menu->popup(below(*vendor_)); });
    return box;
}

// The widgets go into a frame that belongs to the preview panel, so they appear in its details tab
// and not in this card's own column.
void MatchingPanel::build_details()
{
    auto* details = preview_->get_details_frame();
    details->setSpacing(GAP);
    details->addWidget(make_label("Zugeordnete Teilausgleiche:", TextRole::section_title));
    details->addWidget(links_ = make_text("links"));
    unlink_ = add(
        details, make_button("unlink", "Zuordnung vollständig lösen (Undo)", Tone::quiet), &Commands::unlink);
    // Without an alignment the button would stretch across the full width of the column.
    details->setAlignment(unlink_, Qt::AlignLeft);
    details->addWidget(make_line());
    details->addWidget(make_label("Rechnung/Beleg-Info:", TextRole::section_title));
    details->addWidget(document_ = new InfoGrid);
    details->addWidget(note_ = make_text("note"));
    details->addStretch();
}

// Link and part link share one permission, as do editing and the vendor button. The vendor menu
// opens only from that button, so permission to create or complete a vendor has no effect unless
// `receipt` is set too.
void MatchingPanel::allow(const Allowed& allowed)
{
    link_all_->setEnabled(allowed.link);
    link_part_->setEnabled(allowed.link);
    unlink_->setEnabled(allowed.unlink);
    edit_document_->setEnabled(allowed.receipt);
    vendor_->setEnabled(allowed.receipt);
    create_vendor_->setEnabled(allowed.create_vendor);
    complete_vendor_->setEnabled(allowed.complete_vendor);
}

void MatchingPanel::show_context(const QString& text)
{
    context_->setText(text);
}

void MatchingPanel::show_open_amount(const QString& text)
{
    open_amount_->setText(text);
}

void MatchingPanel::show_links(const QString& text)
{
    links_->setText(text);
}

// Without lines the grid is hidden so that it takes no room; the note is set in either case and
// can stand alone.
void MatchingPanel::show_document(const std::vector<InfoLine>& lines, const QString& note)
{
    document_->show_lines(lines);
    document_->setVisible(!lines.empty());
    note_->setText(note);
}

void MatchingPanel::show_document_preview(const PreviewSource& source)
{
    show_preview(*preview_, source);
}

// Besides answering, this brings the proposals back to the front. If the user clicked that tab and
// `show_details` switched away since, the flag is still set, and the next call returns to the
// proposals and gives true.
bool MatchingPanel::stays_with_proposals()
{
    if (goes_through_proposals_)
        preview_->tabview()->setCurrentWidget(proposals_);
    return goes_through_proposals_;
}

// Leaves the remembered preference as it is, since no tab was clicked.
void MatchingPanel::show_details()
{
    preview_->tabview()->setCurrentWidget(preview_->get_tab("Details"));
}

}
