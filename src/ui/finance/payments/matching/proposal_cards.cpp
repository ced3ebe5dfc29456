/*
 * Turns matching proposals into a scrolling column of cards, or shows a single line of text in
 * their place. Each call of show_proposals or show_text empties the column first, so the two
 * replace each other. The cards store nothing themselves: a click on the button goes to on_take, a
 * click elsewhere on the card to on_look, each with the proposal of that card.
 */
#include "ui/finance/payments/matching/proposal_cards.h"

#include "finance/bank/bank_terms.h"
#include "finance/matching/match_score.h"
#include "foundation/text.h"
#include "ui/finance/payments/feed/feed_rows.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QMouseEvent>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// A frame that reacts to a click like a button. Clicks on its labels reach it too, while the
// button inside keeps its own.
class ProposalCard final : public QFrame {
public:
    std::function<void()> on_click;

protected:
    void mouseReleaseEvent(QMouseEvent* event) override
    {
        // Releasing the mouse outside the card calls the click off, as with an ordinary button.
        if (event->button() == Qt::LeftButton && rect().contains(event->pos()) && on_click)
            on_click();
    }
};

// The higher threshold is tested first: from SAFE_FROM on the mark is success, from PROPOSED_FROM
// up to there warning, below that error.
QLabel* make_score(int confidence)
{
    auto* label = make_label(QString("%1% Match").arg(confidence), TextRole::section_title);
    label->setProperty("mark",
        confidence >= finance::SAFE_FROM           ? "success"
            : confidence >= finance::PROPOSED_FROM ? "warning"
                                                   : "error");
    return label;
}

}

ProposalCards::ProposalCards(QWidget* parent) : QScrollArea(parent)
{
    setObjectName("proposals");
    // The content follows the width of the view, which lets the texts wrap instead of running out
    // to the side.
    setWidgetResizable(true);
    setFocusPolicy(Qt::NoFocus); // the buttons have it
    auto* content = new QWidget;
    column_ = new QVBoxLayout(content);
    column_->setContentsMargins(0, GAP, 0, GAP);
    column_->setSpacing(GAP);
    // The layout is already in place at this point; the scroll area now owns the content and
    // column_ with it.
    setWidget(content);
}

// takeAt hands each item over to the caller, so it is deleted here. The stretch at the end is an
// item without a widget.
void ProposalCards::clear()
{
    while (auto* item = column_->takeAt(0)) {
        if (auto* widget = item->widget())
            widget->deleteLater(); // its button may be what has brought us here
        delete item;
    }
}

void ProposalCards::show_text(const QString& text)
{
    clear();
    auto* label = make_label(text, TextRole::muted);
    label->setWordWrap(true);
    column_->addWidget(label);
    // Takes up the space below, so the text stays at the top.
    column_->addStretch();
}

// Cards appear in the order of the vector; nothing is sorted here, so the caller has to put the
// best first. The currency applies to the amounts on all cards.
void ProposalCards::show_proposals(
    const std::vector<finance::MatchingProposal>& proposals, const std::string& currency)
{
    if (proposals.empty()) {
        show_text("Keine Vorschläge gefunden – bitte manuell zuordnen.");
        return;
    }
    clear();
    for (const auto& proposal : proposals) {
        auto* card = new ProposalCard;
        card->setProperty("role", "section");
        // The proposal is captured by value, because the caller's vector may be gone or changed
        // when the click comes. on_look is looked up only at the click, so it may be set after the
        // cards were made.
        card->on_click = guarded("matching.look", [this, proposal] {
            if (on_look)
                on_look(proposal);
        });
        auto* column = new QVBoxLayout(card);
        column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
        column->setSpacing(GAP_SMALL);
        auto* head = new FlowLayout(nullptr, GAP_CARD);
        head->addWidget(make_score(proposal.confidence));
        head->addWidget(
            make_label(finance::is_incoming_bank_link_target_type(proposal.target_type) ? "Typ: Eingangsbeleg"
                                                                                        : "Typ: Rechnung",
                TextRole::muted));
        head->addWidget(make_label(to_qt("Ref: " + proposal.invoice_number), TextRole::section_title));
        column->addLayout(head);
        auto* row = new QHBoxLayout;
        column->addLayout(row);
        auto* texts = new QVBoxLayout;
        texts->setSpacing(GAP_SMALL);
        // The formatted texts are compared, not the doubles, so the second amount appears only
        // where the user would see a difference. An invoice of 119.00 with an allocation of 100.00
        // names both; with 119.00 allocated, it names the sum once.
        const auto asked = money_text(proposal.invoice_amount, currency);
        const auto taken = money_text(proposal.suggested_allocation_amount, currency);
        auto* sum
            = make_label(to_qt("Betrag: " + asked + (taken == asked ? "" : ", zugeordnet werden " + taken)));
        sum->setWordWrap(true); // else it pushes the button out of a narrow card
        texts->addWidget(sum);
        auto* reason = make_label(
            to_qt("Grund: " + finance::match_reasons_text(proposal.reason_codes)), TextRole::caption);
        reason->setWordWrap(true);
        texts->addWidget(reason);
        // The texts get all the width that the button leaves.
        row->addLayout(texts, 1);
        auto* take = make_button("take_proposal", "Übernehmen", Tone::accent);
        take->setMinimumWidth(120);
        take->setAccessibleName(to_qt("Übernehmen: " + text_or(proposal.invoice_number, "ohne Nummer") + ", "
            + taken)); // it links at once, and each card has one
        // As with the card, the button holds its own copy of the proposal.
        connect(take, &QPushButton::clicked, this, guarded("matching.take", [this, proposal] {
            if (on_take)
                on_take(proposal);
        }));
        row->addWidget(take, 0, Qt::AlignBottom);
        column_->addWidget(card);
    }
    column_->addStretch();
}

}
