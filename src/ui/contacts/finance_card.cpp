/*
 * Shows what is owed by the selected customer, or the documents and bank entries of the selected
 * vendor, with buttons for the matching commands. The constructor builds all buttons and a fixed
 * row of slots once; show_contact then merely shows, hides and fills them. Figures are turned into
 * pairs of caption and value by figures_of and put into the slots by show_figures. While there are
 * no figures, a message takes the place of the slots.
 */
#include "ui/contacts/finance_card.h"

#include "foundation/settings/ui_texts.h"
#include "foundation/text.h"
#include "ui/contacts/contact_commands.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QStyle>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr int BODY_HEIGHT = 93; // always the same, so that the list above never jumps
// As many as a customer has figures; a vendor uses four. Further figures would be left out
// silently, so raise this when adding one to a customer.
constexpr int SLOTS = 7;
// The leading slots have the larger type whoever is shown, so the amounts have to stay first in
// the customer's figures.
constexpr int SUMS = 2;

// Keys are given without their common prefix: "card.title" is looked up as
// "contacts.finance.card.title".
std::string text(const char* key, const char* fallback)
{
    return ui_texts::t(fmt::format("contacts.finance.{}", key), fallback);
}

// Currencies are listed side by side, never added up: 3 items with 120.5 EUR and 40 USD give "3 ·
// 120.50 EUR + 40.00 USD".
std::string amount(int count, const Decimal& euros, const SumsByCurrency& others)
{
    auto text = fmt::format("{} · {} EUR", count, euros.to_fixed(2));
    for (const auto& [currency, sum] : others)
        text += fmt::format(" + {} {}", sum.to_fixed(2), currency);
    return text;
}

}

FinanceCard::FinanceCard(ContactCommands& commands, QWidget* parent)
    : Card(to_qt(text("card.title", "Finanzen")), parent), commands_(commands),
      name_(named(make_label({}, TextRole::muted), "finance_contact")),
      message_(named(make_label({}, TextRole::muted), "finance_message"))
{
    setObjectName("finance_card");
    body()->parentWidget()->setFixedHeight(BODY_HEIGHT);
    // takeAt only removes the item from the layout, so it has to be deleted here. The name goes in
    // before add_action appends the buttons, which therefore stand to its right.
    delete head()->takeAt(1); // the name takes the spare width
    name_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    head()->addWidget(name_, 1);
    using parties::ContactType;
    add_action(
        "open_items", "Offene Posten anzeigen", ContactType::customer, &ContactCommands::show_open_items);
    add_action("dunning", "Mahnwesen öffnen", ContactType::customer, &ContactCommands::show_dunning);
    add_action("documents", "Rechnungen anzeigen", ContactType::customer, &ContactCommands::show_invoices);
    add_action("new_invoice_with_customer", "Neue Rechnung mit Kunde", ContactType::customer,
        &ContactCommands::start_invoice);
    add_action(
        "vendor_documents", "Belege anzeigen", ContactType::vendor, &ContactCommands::show_vendor_documents);
    add_action("reconcile", "Abgleich öffnen", ContactType::vendor, &ContactCommands::reconcile);

    auto* figures = new QHBoxLayout;
    figures->setSpacing(GAP);
    figures->addWidget(message_);
    for (int i = 0; i < SLOTS; ++i) {
        // The sums come first.
        Slot slot{new QWidget, make_label({}, TextRole::caption),
            make_label({}, i < SUMS ? TextRole::total : TextRole::body)};
        auto* column = new QVBoxLayout(slot.box);
        column->setContentsMargins(0, 0, GAP, 0);
        column->setSpacing(0);
        column->addWidget(slot.caption);
        column->addWidget(slot.value);
        figures->addWidget(slot.box, 1);
        slots_.push_back(slot);
    }
    body()->setSpacing(GAP);
    body()->addLayout(figures);
    body()->addStretch();
    body()->addWidget(make_label(to_qt(text("card.hint_persisted",
                                     "Hinweis: Finanzwerte basieren auf gespeicherten Daten. Ungespeicherte "
                                     "Entwürfe sind nicht enthalten.")),
        TextRole::caption));
}

// `name` serves three times: for the button, for its text under "actions." and for guarded. The
// type is kept with the button, as show_contact shows just the buttons that fit the contact.
void FinanceCard::add_action(
    const char* name, const char* label, parties::ContactType type, void (ContactCommands::*run)())
{
    auto* button = make_button(name, to_qt(text(fmt::format("actions.{}", name).c_str(), label)));
    connect(button, &QPushButton::clicked, this, guarded(name, [this, run] { (commands_.*run)(); }));
    head()->addWidget(button);
    actions_.emplace_back(type, button);
}

void FinanceCard::set_room(Room room)
{
    // Resizing within the same room changes nothing, so a card the user has folded or opened by
    // hand stays that way until the room changes.
    if (room_ == room)
        return;
    room_ = room;
    // Made once, at the first change of room; until then the card has no fold button.
    if (!findChild<QPushButton*>("fold"))
        make_foldable("contact_finance");
    set_open(room == Room::plenty);
    head()->setSpacing(room == Room::plenty ? GAP : GAP_SMALL);
    for (const auto& [type, button] : actions_) {
        button->setProperty("compact", room == Room::scarce);
        // Qt does not apply style rules for a changed property by itself; the button has to be
        // polished anew.
        button->style()->unpolish(button);
        button->style()->polish(button);
    }
}

// `figures` may be null, while loading or after a failure; `state` only decides which of the two
// messages is shown. The slots are emptied in that case, so a contact never appears with the
// figures of the one before.
void FinanceCard::show_contact(const Contact* contact, FiguresState state, const ContactFigures* figures)
{
    for (const auto& [type, button] : actions_)
        button->setVisible(contact && contact->type() == type);
    message_->setVisible(!contact || !figures);
    if (!contact) {
        name_->clear();
        message_->setText(to_qt(text("card.empty", "Bitte einen Kontakt auswählen.")));
        show_figures({});
        return;
    }
    const bool is_customer = contact->customer() != nullptr;
    const auto number = trimmed(contact->number());
    // A blank number leaves out the brackets: "Customer Example (1001)", else "Customer Example".
    name_->setText(to_qt(fmt::format("{} {}{}",
        is_customer ? text("card.customer", "Customer") : text("card.vendor", "Vendor"), contact->name(),
        number.empty() ? "" : " (" + number + ")")));
    // The label may be narrower than its text, as its width is ignored in the layout.
    name_->setToolTip(name_->text());
    message_->setText(
        state == FiguresState::failed ? "Finanzwerte sind nicht verfügbar." : "Finanzwerte werden geladen …");
    if (!figures)
        show_figures({});
    else if (is_customer)
        show_figures(figures_of(figures->customer(*contact->customer())));
    else
        show_figures(figures_of(figures->vendor(contact->number())));
}

// The order is that of the slots, sums first. Only the overdue figure can be urgent, from one
// overdue item on; missing dates become "-".
std::vector<FinanceCard::Figure> FinanceCard::figures_of(const CustomerFinanceSummary& summary)
{
    const auto date = [](const std::string& day) { return text_or(day, "-"); };
    return {
        {text("labels.open_items", "Offene Posten"),
            amount(summary.open_items_count, summary.open_amount_total, summary.open_in_other_currencies)},
        {text("labels.overdue", "Überfällig"),
            amount(summary.overdue_count, summary.overdue_amount_total, summary.overdue_in_other_currencies),
            summary.overdue_count > 0},
        {text("labels.oldest_due_date", "Älteste Fälligkeit"), date(summary.oldest_due_date)},
        {text("labels.next_due_date", "Nächste Fälligkeit"), date(summary.next_due_date)},
        {text("labels.dunning_level", "Mahnstufe"), std::to_string(summary.max_dunning_level)},
        {text("labels.last_dunning_date", "Letzte Mahnung"), date(summary.last_dunning_date)},
        {text("labels.dunning_blocked", "Gesperrt"), summary.dunning_blocked ? "Ja" : "Nein"},
    };
}

std::vector<FinanceCard::Figure> FinanceCard::figures_of(const VendorFinanceSummary& summary)
{
    return {
        {text("labels.incoming_docs", "Belege"), std::to_string(summary.incoming_docs_count_total)},
        {text("labels.unlinked", "Unverknüpft"), std::to_string(summary.incoming_docs_unlinked_count)},
        {text("labels.bank_reconciliation", "Abgleich"),
            fmt::format("{} ({})", summary.unmatched_bank_tx_count,
                text("labels.unmatched_bank_tx", "unmatched Bank-TX"))},
        {text("labels.last_bank_tx_date", "Letzte Bankbuchung"), text_or(summary.last_bank_tx_date, "-")},
    };
}

void FinanceCard::show_figures(const std::vector<Figure>& figures)
{
    // Runs over all slots, not over the figures, so that those left from a longer list are hidden:
    // four figures fill slots 0 to 3 and hide 4 to 6, an empty list hides them all.
    for (size_t i = 0; i < slots_.size(); ++i) {
        const auto& slot = slots_[i];
        slot.box->setVisible(i < figures.size());
        if (i >= figures.size())
            continue;
        const auto& figure = figures[i];
        slot.caption->setText(to_qt(figure.caption) + ':');
        slot.value->setText(to_qt(figure.value));
        // Set for false as well, else the mark of an overdue customer would stay on the slot for
        // the next contact.
        set_invalid(slot.value, figure.is_urgent);
    }
}

}
