/*
 * Builds a bar of ten main tabs over a stack of pages and fills the pages with content from
 * factories looked up by tab label. The constructor adds a tab and a bare page per table row in
 * one pass, so bar index and page index always agree. build() must follow before there is any
 * content to find; it works in its own order and puts a quiet page where a factory is absent or an
 * optional tab fails. Selection by label or by widget ends in the bar, whose change signal then
 * turns the page and tells listeners. The width of the window decides whether the tab bars take
 * their tight look.
 */
#include "ui/shell/tab_host.h"

#include "foundation/log.h"
#include "ui/shell/empty_page.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QCoreApplication>
#include <QEvent>
#include <QHBoxLayout>
#include <QStackedWidget>
#include <QStyle>
#include <QTabBar>
#include <QVBoxLayout>
#include <algorithm>

namespace orvedo::ui {

// The label is the key throughout: factories and widgets_ are looked up by it and index_of()
// compares it with the tab text. It must therefore be unique and equal to the factory's key.
struct MainTab {
    const char* label;
    const char* purpose;
    bool required; // the window does not start without it
    // Lower numbers are built first, whatever the place on the bar: Kontakte stands third there
    // but is built second, before Stammdaten.
    int build_order;
};

namespace {

const Logger LOG("tab_host");

constexpr int EDGE = 2; // the labels then begin at the page's margin

// In their order on the tab bar.
constexpr MainTab MAIN_TABS[] = {
    {"Dashboard", "Kennzahlen, offene Aufgaben und die letzten Dokumente auf einen Blick.", true, 1},
    {"Dokumenteditor", "Angebote, Auftragsbestätigungen und Rechnungen schreiben.", true, 7},
    {"Kontakte", "Kunden und Lieferanten mit ihren Umsätzen und offenen Posten.", false, 2},
    {"Stammdaten", "Die eigene Firma, Kunden und Bankverbindungen.", true, 3},
    {"Workflow", "Alle Dokumente vom Entwurf bis zum Versand, mit Filtern und Vorschau.", true, 8},
    {"E-Rechnung", "XRechnung und ZUGFeRD erstellen, empfangen und prüfen.", true, 5},
    {"Finanzen", "Bankumsätze zuordnen, offene Posten und Mahnungen.", false, 10},
    {"Archiv", "Abgeschlossene Rechnungen mit ihren PDF- und XML-Dateien.", false, 4},
    {"Export", "Übergabe an Steuerberater und Betriebsprüfung.", false, 9},
    {"Einstellungen", "Programm, Gestaltung der PDF-Dokumente und Datensicherung.", true, 6},
};

}

TabHost::TabHost(QWidget* parent)
    : QWidget(parent), bar_(new QTabBar), notice_(new QWidget), pages_(new QStackedWidget)
{
    setObjectName("tab_host");
    bar_->setObjectName("main_tabs");
    bar_->setExpanding(false);
    bar_->setUsesScrollButtons(true);
    set_tab_look(bar_, TabLook::main);
    // Focus given to the host goes to the bar.
    setFocusProxy(bar_);
    pages_->setObjectName("main_pages");

    auto* strip = new QFrame;
    strip->setProperty("role", "tab_strip");
    auto* strip_layout = new QHBoxLayout(strip);
    strip_layout->setContentsMargins(EDGE, 0, EDGE, 0);
    strip_layout->addWidget(bar_);

    auto* notice_frame = new QFrame;
    notice_frame->setProperty("role", "notice");
    auto* notice_text = new QHBoxLayout(notice_frame);
    // show_notice() finds the label again by this object name, so both places must use the same
    // one.
    notice_text->addWidget(named(make_label({}), "notice"));
    auto* notice_row = new QHBoxLayout(notice_);
    notice_row->setContentsMargins(GAP_PAGE, GAP, GAP_PAGE, 0);
    notice_row->addWidget(notice_frame);
    notice_->hide(); // with its margins

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(strip);
    layout->addWidget(notice_);
    layout->addWidget(pages_, 1);

    for (const auto& tab : MAIN_TABS) {
        bar_->addTab(tab.label);
        auto* page = new QWidget;
        auto* page_layout = new QVBoxLayout(page);
        page_layout->setContentsMargins(0, 0, 0, 0);
        pages_->addWidget(page);
    }
    // Connected after the loop because the bar makes its first added tab current and signals that.
    // Bar and stack both start at index 0 by themselves, so no listener hears a change during
    // construction.
    connect(bar_, &QTabBar::currentChanged, this, [this](int index) {
        pages_->setCurrentIndex(index);
        emit current_changed(bar_->tabText(index));
    });
}

void TabHost::build(AppContext& app, const TabFactories& factories)
{
    std::vector<const MainTab*> order;
    for (const auto& tab : MAIN_TABS)
        order.push_back(&tab);
    // Sorts pointers, so the table and with it the bar keep their order. An exception from a
    // required tab leaves this loop, and the tabs after it are not built.
    std::ranges::sort(order, {}, &MainTab::build_order);
    for (const auto* tab : order)
        place(*tab, build_tab(*tab, app, factories));
}

// Returns null when the tab has no factory, which place() turns into a page with the tab's
// purpose.
QWidget* TabHost::build_tab(const MainTab& tab, AppContext& app, const TabFactories& factories)
{
    const auto factory = factories.find(tab.label);
    if (factory == factories.end())
        return nullptr;
    auto* page = pages_->widget(index_of(tab.label));
    try {
        auto* content = factory->second(app, page);
        // Recorded after the factory has succeeded, so a failed tab is found neither by widget()
        // nor by all().
        widgets_[tab.label] = content;
        return content;
    } catch (const std::exception& e) {
        LOG.error("{} Tab Fehler: {}", tab.label, e.what());
        if (tab.required)
            throw;
        return new EmptyPage(tab.label, "Dieser Bereich konnte nicht geladen werden.", page);
    }
}

void TabHost::place(const MainTab& tab, QWidget* content)
{
    auto* page = pages_->widget(index_of(tab.label));
    page->layout()->addWidget(content ? content : new EmptyPage(tab.label, tab.purpose, page));
}

QString TabHost::current() const
{
    return bar_->tabText(bar_->currentIndex());
}

bool TabHost::select(const QString& label)
{
    const int index = index_of(to_qt(normalize_main_tab_name(from_qt(label))));
    if (index < 0)
        return false;
    bar_->setCurrentIndex(index);
    return true;
}

void TabHost::select_neighbour(int step)
{
    // Adding the count keeps the sum from going negative on a step back: from 0 by -1 gives (0 - 1
    // + 10) % 10 = 9, and from 9 by 1 gives 20 % 10 = 0.
    bar_->setCurrentIndex((bar_->currentIndex() + step + bar_->count()) % bar_->count());
}

bool TabHost::select(const QWidget& tab)
{
    // Compares addresses of built contents; a tab showing a substitute page is not among them and
    // yields false.
    const auto found = std::ranges::find(widgets_, &tab, [](const auto& entry) { return entry.second; });
    return found != widgets_.end() && select(found->first);
}

QWidget* TabHost::widget(const QString& label) const
{
    // Null for an unknown label, and also for a tab without a factory or one that failed to build.
    const auto found = widgets_.find(to_qt(normalize_main_tab_name(from_qt(label))));
    return found == widgets_.end() ? nullptr : found->second;
}

std::vector<QWidget*> TabHost::all() const
{
    // The order is that of the map, sorted by label, not that of the bar.
    std::vector<QWidget*> tabs;
    for (const auto& [label, widget] : widgets_)
        tabs.push_back(widget);
    return tabs;
}

void TabHost::show_notice(const QString& text)
{
    notice_->findChild<QLabel*>("notice")->setText(text);
    notice_->setVisible(!text.isEmpty());
}

// In a small window the labels move together before any of them would have to hide.
void TabHost::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    // The property is unset at first and then reads as false.
    const bool tight = property("tight").toBool();
    // Measured while the look is wide, since tight labels would give a smaller width. Compared
    // with that one, the look could flip back and forth at the same window size.
    if (!tight)
        comfortable_width_ = bar_->sizeHint().width();
    // The strip's two side margins count too: with a comfortable width of 900 the tight look
    // begins below 904. Nothing is restyled unless the answer has changed.
    if (tight != (width() < comfortable_width_ + 2 * EDGE))
        set_tight(!tight);
}

void TabHost::set_tight(bool tight)
{
    setProperty("tight", tight);
    // The search reaches tab bars inside the pages as well. Style rules that depend on a property
    // are not evaluated again when it changes, hence the unpolish and polish.
    for (auto* tabs : findChildren<QTabBar*>()) {
        tabs->style()->unpolish(tabs);
        tabs->style()->polish(tabs);
        QEvent restyled(QEvent::StyleChange); // it measures its labels anew for nothing less
        QCoreApplication::sendEvent(tabs, &restyled);
    }
}

int TabHost::index_of(const QString& label) const
{
    for (int index = 0; index < bar_->count(); ++index)
        if (bar_->tabText(index) == label)
            return index;
    return -1;
}

}
