/*
 * Shows the buyer's name, address, VAT ID and phone, with buttons to pick, edit, store or clear
 * the customer. The card keeps no buyer data: refresh() reads the parties from the document each
 * time, and the actions work on the document and leave the labels alone. Storing works on a copy
 * of the parties, which goes back into the document only after the database has taken it.
 */
#include "ui/editor/customer_card.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/customer_saving.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QGridLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

std::string or_dash(const std::string& text)
{
    return text.empty() ? "–" : text;
}

}

CustomerCard::CustomerCard(const FormContext& context) : context_(context)
{
    setObjectName("customer_card");
    setProperty("role", "inset");
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    grid->setHorizontalSpacing(GAP);
    grid->setVerticalSpacing(GAP_SMALL);
    grid->setColumnStretch(1, 1);
    // The four rows come before the buttons, because add_value() works out its row from the number
    // of items in the grid.
    name_ = add_value("Name:", "customer_card_name");
    address_ = add_value("Adresse:", "customer_card_address");
    vat_id_ = add_value("USt-ID:", "customer_card_vat_id");
    phone_ = add_value("Tel:", "customer_card_phone");

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    const std::tuple<const char*, const char*, std::function<void()>> actions[] = {
        {"customer_card_pick", "Picker", [this] { pick_customer(context_.document); }},
        {"customer_card_masterdata", "Zu Stammdaten", [this] { edit_customer(context_.document); }},
        {"customer_card_save", "Persist DB", [this] { save_to_database(); }},
        {"customer_card_reset", "Reset", [this] { reset(); }},
    };
    for (const auto& [name, text, action] : actions) {
        auto* button = make_button(name, text);
        connect(button, &QPushButton::clicked, this, guarded(name, action));
        buttons->addWidget(button);
    }
    // The buttons stand in the third column and span the rows that exist by now, so a row added
    // later would not be covered.
    grid->addLayout(buttons, 0, 2, grid->rowCount(), 1, Qt::AlignTop);
}

QLabel* CustomerCard::add_value(const char* caption, const char* name)
{
    // The cast holds because the constructor installs a QGridLayout before the first call.
    auto* grid = static_cast<QGridLayout*>(layout());
    auto* value = named(make_label("–"), name);
    value->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // Each row holds two items, so half the count is the next free row: with four items the new
    // one is row 2.
    const int row = grid->count() / 2;
    grid->addWidget(make_label(caption, TextRole::caption), row, 0);
    grid->addWidget(value, row, 1);
    return value;
}

void CustomerCard::refresh()
{
    const auto buyer = context_.document.parties().buyer;
    const auto name = trimmed(buyer.name);
    std::vector<std::string> address;
    // Empty parts are left out before joining, so a missing house number leaves no double space.
    for (const auto* part : {&buyer.street, &buyer.house_no, &buyer.postcode, &buyer.city})
        if (!part->empty())
            address.push_back(*part);
    name_->setText(name.empty() ? "Kein Kunde" : to_qt(name));
    address_->setText(to_qt(or_dash(join(address, " "))));
    vat_id_->setText(to_qt(or_dash(buyer.vat_id)));
    // The contact's phone stands in only when the buyer has none; the dash appears when both are
    // empty.
    phone_->setText(to_qt(or_dash(buyer.phone.empty() ? buyer.contact_phone : buyer.phone)));
}

void CustomerCard::reset()
{
    select_customer(context_.document, {});
}

void CustomerCard::save_to_database()
{
    auto parties = context_.document.parties();
    const auto name = trimmed(parties.buyer.name);
    if (name.empty()) {
        notify_info("Kunde", "Keine Kundendaten zum Speichern.", this);
        return;
    }
    auto& app = context_.document.app();
    const auto repo = store_for_writing(app, "Stammdaten speichern", this);
    // Without a store nothing is changed, neither the document nor the lists.
    if (!repo)
        return;
    try {
        const auto result = save_customer(*repo, parties, this);
        if (result == CustomerSave::cancelled)
            return;
        // Reached only when the customer was stored: a cancelled save returns above, and an
        // exception skips this, so the document keeps its parties in both cases.
        context_.document.set_parties(parties, ChangedBy::program);
        // There may be no such tab, then nobody has to be told.
        if (auto* tab = app.neighbour<PartyAccess>())
            tab->on_customers_stored();
        notify_info("Kunde", text_of(result, to_qt(name)), this);
    } catch (const std::exception& error) {
        LOG.error("Persist DB: {}", error.what());
        notify_error("Kunde", QString("Speichern fehlgeschlagen:\n") + reason_of(error), this);
    }
    // Runs after a failure too, but not after a cancelled save.
    context_.document.refresh_lists();
}

}
