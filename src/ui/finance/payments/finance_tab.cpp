/*
 * Holds the finance areas in one page switch, brings visitors to the place they were sent to and
 * passes events on to the pages. A request made while the tab is not on display is stored with the
 * number of its visit and used up at the next activation. Requests to a tab already on display go
 * straight to the switch. The package button depends on the current area and on a neighbour that
 * can export, so it is refreshed at each change of area and each activation.
 */
#include "ui/finance/payments/finance_tab.h"

#include "foundation/log.h"
#include "ui/contracts/back_button.h"
#include "ui/contracts/export_access.h"
#include "ui/finance/payments/page_switch.h"
#include "ui/finance/payments/payments_page.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QStackedWidget>
#include <QTabBar>
#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("finance_tab");

// Serves both as the title of the area and as the key by which `refresh_buttons` recognises it, so
// both uses must share this constant.
constexpr const char* INCOMING = "Belege";

}

FinanceTab::FinanceTab(AppContext& app, const Areas& areas, QWidget* parent)
    : QWidget(parent), app_(app), areas_(new PageSwitch("finance_areas", TabLook::segments, this)),
      package_(
          make_button("document_package", "Belegpaket erzeugen", Tone::success, Emphasis::soft, Place::bar))
{
    setObjectName("finance");
    areas_->add("Zahlungen", new PaymentsPage(app),
        {FinanceView::feed, FinanceView::matching, FinanceView::open_items});
    if (areas.dunning)
        areas_->add("Mahnwesen", areas.dunning(app), {FinanceView::dunning});
    if (areas.incoming)
        areas_->add(INCOMING, areas.incoming(app), {FinanceView::incoming});
    areas_->on_change = [this] { refresh_buttons(); };

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
    column->setSpacing(0);
    column->addWidget(build_title_row());
    column->addWidget(areas_->pages(), 1);

    // The neighbour is asked for at the click, not kept from construction, and without one nothing
    // happens. The cause of a failure goes to the log while the user reads a general message.
    connect(package_, &QPushButton::clicked, this, guarded("finance.package", [this] {
        auto* exports = app_.ask_neighbour<ExportAccess>();
        if (!exports)
            return;
        try {
            exports->open_document_package();
        } catch (const std::exception& error) {
            LOG.error("Document package: {}", error.what());
            notify_error("Fehler", "Der zentrale Belegpaket-Export konnte nicht gestartet werden.", this);
        }
    }));
    refresh_buttons();
}

// The row is a layout; what the caller needs is the widget that carries it, hence the parent at
// the end.
QWidget* FinanceTab::build_title_row()
{
    // Equal shares at both ends keep the areas in the middle.
    auto* row = make_title_row(0);
    row->addWidget(make_label("Finanzen", TextRole::page_title), 1);
    row->addWidget(areas_->bar());
    auto* right = new QWidget;
    auto* buttons = new QHBoxLayout(right);
    buttons->setContentsMargins(0, 0, 0, 0);
    buttons->setSpacing(GAP);
    buttons->addStretch();
    buttons->addWidget(new BackButton(app_.navigation(), right));
    areas_->tools()->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Preferred); // no gap beside "Zurück"
    buttons->addWidget(areas_->tools());
    buttons->addWidget(package_);
    row->addWidget(right, 1);
    return row->parentWidget();
}

void FinanceTab::refresh_buttons()
{
    package_->setVisible(areas_->current() == INCOMING && app_.neighbour<ExportAccess>());
}

// `isVisibleTo` the window also holds while the window itself is hidden or minimised. Otherwise
// the visit number is read after `show_tab`, so that it is the one this call began. The activation
// has to come after these assignments: run inside `show_tab`, it would find no target yet.
void FinanceTab::open(const FinanceTarget& target)
{
    if (isVisibleTo(window())) {
        areas_->enter_at(target);
        return;
    }
    app_.show_tab(*this);
    target_ = target;
    sent_in_ = app_.visit();
}

// The target is taken out whether or not it still fits, so it cannot surface at a later
// activation. Sent in during visit 7 and activated in visit 7, the tab opens at the target;
// activated in visit 8, it is entered as usual.
void FinanceTab::on_tab_activated()
{
    refresh_buttons();
    // He may have left before he was there, and come back by himself.
    if (const auto target = std::exchange(target_, std::nullopt); target && app_.visit() == sent_in_)
        areas_->enter_at(*target);
    else
        areas_->enter();
}

// The search goes through all levels of children, so pages that are not on display hear of the
// change too.
void FinanceTab::on_received_document_changed(const std::string& id)
{
    for (auto* page : findChildren<FinancePage*>())
        if (auto* consumer = dynamic_cast<ReceivedDocumentsConsumer*>(page))
            consumer->on_received_document_changed(id);
}

// Asking stops at the first page that refuses, so later pages are not asked. A page without
// unsaved work to guard counts as agreeing.
bool FinanceTab::confirm_leaving(const QString& action_name)
{
    return std::ranges::all_of(findChildren<FinancePage*>(), [&](FinancePage* page) {
        auto* work = dynamic_cast<UnsavedWork*>(page);
        return !work || work->confirm_leaving(action_name);
    });
}

// A hidden tab can wait, since its next activation enters the page anyway.
void FinanceTab::on_runtime_repo_rebind()
{
    if (isVisible())
        areas_->enter();
}

}
