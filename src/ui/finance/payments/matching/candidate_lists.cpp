/*
 * Shows one of two candidate lists at a time and reports the row chosen in it. One tab bar serves
 * both and is moved into the title line of the list on display. The sought transaction is shared:
 * both filters read it anew for each document, so replacing it has to be followed by a refresh of
 * both lists. A tab change by the user reports the selection of the list that appears, while a
 * change made by code only switches.
 */
#include "ui/finance/payments/matching/candidate_lists.h"

#include "finance/bank/bank_terms.h"
#include "foundation/json_access.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"

#include <QBoxLayout>
#include <QSignalBlocker>
#include <QTabBar>

namespace orvedo::ui {

namespace {

ListOptions list_options(const char* search)
{
    return {.header_text = "Kandidaten manuell suchen",
        .search_placeholder = search,
        .search_width = 280,
        .search_inline_with_header = true};
}

}

CandidateLists::CandidateLists(QWidget* parent)
    : QStackedWidget(parent), bar_(named(new QTabBar, "candidate_lists")),
      lists_{named(new DocumentListView(invoice_candidate_columns(), list_options("Suche Rechnung...")),
                 "invoice_candidates"),
          named(new DocumentListView(receipt_candidate_columns(), list_options("Suche Beleg/Dateiname...")),
              "receipt_candidates")}
{
    set_tab_look(bar_, TabLook::sub);
    bar_->setUsesScrollButtons(false); // a narrow title line shortens the words
    bar_->setElideMode(Qt::ElideRight);
    // Tabs, stacked pages and `lists_` share one index, 0 for invoices and 1 for receipts, so all
    // three must be filled in this order.
    bar_->addTab("Rechnungen");
    bar_->addTab("Eingangsbelege");
    // A document on the page behind would be linked unseen.
    connect(bar_, &QTabBar::currentChanged, this, [this](int list) {
        show_list(list);
        report(lists_[list]->get_selected());
    });
    for (auto* list : lists_) {
        addWidget(list);
        list->set_filter_fn([this](const Json& document) { return is_candidate(document, transaction_); });
        // Both lists are filled and filtered together, so the one behind may report a change as
        // well; it must not replace the choice that the user sees.
        list->on_select = [this, list](const std::vector<Json>& rows) {
            if (list == currentWidget())
                report(rows);
        };
    }
    show_list(INVOICES);
}

// Only the first selected row counts.
void CandidateLists::report(const std::vector<Json>& rows)
{
    if (on_select)
        on_select(rows.empty() ? Json() : rows.front());
}

// Both lists have the same title line; the bar moves along.
void CandidateLists::show_list(int list)
{
    // The bar is inserted only if this title line does not hold it yet. With five items in the
    // line it goes to index 2, ahead of the last three.
    if (auto* head = lists_[list]->head(); head->indexOf(bar_) < 0)
        head->insertWidget(head->count() - 3, bar_); // before the space and the search
    // Qt hides a widget when its parent changes, so the moved bar has to be shown again.
    bar_->show();
    // Unblocked, the new index would emit `currentChanged`, which would switch once more and
    // report a selection nobody made.
    const QSignalBlocker quiet(bar_);
    bar_->setCurrentIndex(list);
    setCurrentIndex(list);
}

void CandidateLists::show_list(const std::string& target_type)
{
    show_list(finance::is_incoming_bank_link_target_type(target_type) ? RECEIPTS : INVOICES);
}

void CandidateLists::show_candidates(std::vector<Json> invoices, std::vector<Json> receipts)
{
    lists_[INVOICES]->show_rows(std::move(invoices));
    lists_[RECEIPTS]->show_rows(std::move(receipts));
}

void CandidateLists::seek_for(SoughtFor transaction)
{
    transaction_ = std::move(transaction);
    for (auto* list : lists_)
        list->refresh();
}

// The id decides, and the number is tried only when the id finds nothing. Empty values are
// skipped, since they could match a row that lacks the field. The list of the target type stays on
// display even when neither is found.
bool CandidateLists::select(const std::string& target_type, const std::string& id, const std::string& number)
{
    show_list(target_type);
    auto* list = lists_[currentIndex()];
    const auto reveal = [&](const char* key, const std::string& value) {
        return !value.empty() && list->reveal([&](const Json& row) { return text_at(row, key) == value; });
    };
    return reveal("id", id) || reveal("number", number);
}

// Clears the list behind as well, so that a later tab change does not report an old choice.
void CandidateLists::clear_selection()
{
    for (auto* list : lists_)
        list->clear_selection();
}

void CandidateLists::set_choices_aside()
{
    for (auto* list : lists_)
        list->set_choices_aside();
}

void CandidateLists::take_choices_back()
{
    for (auto* list : lists_)
        list->take_choices_back();
}

}
