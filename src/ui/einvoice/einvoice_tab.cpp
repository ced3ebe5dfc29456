/*
 * Runs a bar of areas, views, profile and syntax above a stack of pages, of which one is shown.
 * Clicks on the bar and calls from outside change state_ and end in show_state(), which brings
 * tabs, choices_, the visible page and the stored settings in line with it. Pages are built by
 * page() when first needed and kept in built_. The form is built in the constructor, because
 * several methods use form_ without a null check. The form holds a reference to choices_, so
 * whoever writes them must call choices_changed() afterwards.
 */
#include "ui/einvoice/einvoice_tab.h"

#include "einvoice/bundles/contract.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "ui/contracts/back_button.h"
#include "ui/einvoice/einvoice_form.h"
#include "ui/einvoice/tools/bundle_window.h"
#include "ui/einvoice/tools/pack_window.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QPushButton>
#include <QSignalBlocker>
#include <QStackedWidget>
#include <QTabBar>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int BAR_HEIGHT = 40;
// In pixels. Set as an explicit minimum, it lets the layout make a box narrower than its letters
// ask for when the window is small.
constexpr int LEAST_CHOICE_WIDTH = 70;

QHBoxLayout* make_row(QWidget* parent)
{
    auto* row = new QHBoxLayout(parent);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    return row;
}

QFrame* make_divider()
{
    auto* line = make_line();
    line->setFixedSize(1, 20);
    return line;
}

QWidget* make_missing_page(const char* name)
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_PAGE);
    column->addWidget(make_label(name, TextRole::page_title));
    column->addWidget(
        make_label("Diese Ansicht gehört nicht zu dieser Version des Programms.", TextRole::muted));
    column->addStretch();
    return page;
}

}

EInvoiceTab::EInvoiceTab(AppContext& app, EInvoicePages pages, QWidget* parent)
    : QWidget(parent), app_(app), factories_(std::move(pages)), pages_(new QStackedWidget)
{
    setObjectName("einvoice_tab");
    // An area gets a tab if at least one of its views has a factory. Creation needs none, since
    // build_page() makes the form itself; so areas_ is not empty and show_state() has an area to
    // fall back on. This must come before build_bar(), which adds one tab per entry.
    for (const auto area : {EInvoiceArea::creation, EInvoiceArea::incoming, EInvoiceArea::validators})
        if (area == EInvoiceArea::creation
            || std::ranges::any_of(factories_, [&](const auto& page) { return area_of(page.first) == area; }))
            areas_.push_back(area);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(build_bar());
    column->addWidget(pages_, 1);
    page(EInvoiceView::xrechnung); // the largest: built at its first visit, it would stop the window
    SettingsStore settings(get_config_path());
    // Both start equal, so the first show_state() writes no settings unless it has to replace a
    // stored area that has no tab here.
    state_ = saved_ = load_frame_state(settings);
    show_state();
}

QWidget* EInvoiceTab::build_bar()
{
    auto* bar = new QFrame;
    bar->setProperty("role", "tab_strip");
    bar->setFixedHeight(BAR_HEIGHT);
    auto* row = make_row(bar);
    row->setContentsMargins(GAP_ROW, 0, GAP_PAGE, 0);
    area_tabs_ = named(new QTabBar, "outer_tabs");
    set_tab_look(area_tabs_, TabLook::sub);
    // Tabs follow the order of areas_, because choose_area() uses the tab index as an index into
    // it.
    for (const auto area : areas_)
        area_tabs_->addTab(QString::fromUtf8(EINVOICE_AREAS[size_t(area)]));
    area_tabs_->setUsesScrollButtons(false); // the profile beside them gives way
    view_tabs_ = named(new QTabBar, "views");
    set_tab_look(view_tabs_, TabLook::segments);
    row->addWidget(area_tabs_, 0, Qt::AlignBottom);
    row->addWidget(make_divider());
    row->addWidget(build_creation_choices());
    row->addWidget(view_tabs_);
    row->addStretch();
    row->addWidget(new BackButton(app_.navigation()));
    // Connected only after the tabs are in: adding the first tab makes it current and emits
    // currentChanged, which would call show_state() before the stored state is loaded and the form
    // exists.
    connect(area_tabs_, &QTabBar::currentChanged, this,
        guarded("einvoice.area", [this](int index) { choose_area(index); }));
    connect(view_tabs_, &QTabBar::currentChanged, this,
        guarded("einvoice.view", [this](int index) { choose_view(index); }));
    return bar;
}

QWidget* EInvoiceTab::build_creation_choices()
{
    creation_choices_ = new QWidget;
    auto* row = make_row(creation_choices_);
    const auto add = [](QHBoxLayout* place, const char* caption, QComboBox* box, int letters) {
        auto* label = make_label(caption, TextRole::muted);
        label->setBuddy(box);
        box->setAccessibleName(QString(caption).remove(':'));
        // The width comes from the given number of letters and not from the longest item, so a
        // long profile name does not push the other parts of the bar aside.
        box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        box->setMinimumContentsLength(letters);
        box->setMinimumWidth(LEAST_CHOICE_WIDTH);
        place->addWidget(label);
        place->addWidget(box);
    };
    profile_ = named(new QComboBox, "profile");
    // Same list and order as in choose_view(), which takes the index of the chosen item as a
    // position in views_of().
    for (const auto& info : views_of(EInvoiceArea::creation))
        profile_->addItem(info.name);
    add(row, "Profil:", profile_, 26);
    // Caption and box sit in a widget of their own, so that show_state() can hide both at once.
    syntax_box_ = new QWidget;
    auto* syntax_row = make_row(syntax_box_);
    syntax_ = named(new QComboBox, "syntax");
    syntax_->addItems({"UBL", "CII"});
    add(syntax_row, "Syntax:", syntax_, 4);
    row->addSpacing(GAP);
    row->addWidget(syntax_box_);
    // activated comes only from a choice by the user, so show_state() can set the index without
    // getting back here.
    connect(profile_, &QComboBox::activated, this,
        guarded("einvoice.profile", [this](int index) { choose_view(index); }));
    connect(syntax_, &QComboBox::activated, this, guarded("einvoice.syntax", [this] { choose_syntax(); }));
    return creation_choices_;
}

void EInvoiceTab::choose_area(int index)
{
    // The index counts the tabs present, not the enum values: with only creation and validators in
    // areas_, index 1 means validators.
    state_.area = areas_[size_t(index)];
    show_state();
}

// Serves the view tabs and the profile box alike; both are filled from views_of() for the area in
// which they are visible. An index outside that list, such as the -1 of an empty tab bar, changes
// nothing.
void EInvoiceTab::choose_view(int index)
{
    const auto views = views_of(state_.area);
    if (index < 0 || size_t(index) >= views.size())
        return;
    state_.select(views[size_t(index)].view);
    show_state();
}

// Without a sound schema tree no CII can be written, until the bundle is prepared anew or another one is
// active.
void EInvoiceTab::check_cii()
{
    if (!get_active_bundle_dir_optional())
        return; // the output says what is missing
    try {
        einvoice::verify_cii_xsd_tree_contract(get_active_autogen_dir(Ensure::no));
    } catch (const std::exception& error) {
        // CII is the current item here, so removing it makes the box fall back to UBL.
        // choose_syntax() relies on this. The entry stays away until refresh_after() puts it back.
        syntax_->removeItem(syntax_->findText("CII"));
        app_.notify("CII-Export deaktiviert: Autogen CII ungültig.", Notice::error);
        notify_error("CII derzeit nicht verfügbar",
            "Autogen CII ungültig → Autogen neu laufen lassen.\n\nCII wurde für diese Sitzung deaktiviert "
            "und auf UBL zurückgesetzt.\n\nDetails:\n"
                + reason_of(error),
            this);
    }
}

void EInvoiceTab::choose_syntax()
{
    if (syntax_->currentText() == "CII")
        check_cii();
    // Read again after the check, which may have removed CII; the choice, the notice and the form
    // then all go by UBL.
    const auto name = syntax_->currentText();
    choices_.syntax = name == "CII" ? einvoice::Syntax::CII : einvoice::Syntax::UBL;
    app_.notify("XRechnung-Syntax: " + name, Notice::info);
    form_->choices_changed();
}

void EInvoiceTab::show_state()
{
    // A stored state or a navigation may name an area that has no tab in this program.
    if (std::ranges::count(areas_, state_.area) == 0)
        state_.area = EInvoiceArea::creation;
    const auto views = views_of(state_.area);
    const int shown = int(std::ranges::find(views, state_.view(), &EInvoiceViewInfo::view) - views.begin());
    const bool creating = state_.area == EInvoiceArea::creation;
    {
        // Emptying and refilling the tabs changes the current index several times. Unblocked, the
        // first tab added would become current and choose_view(0) would replace the view that is
        // to be shown.
        const QSignalBlocker quiet_areas(area_tabs_);
        const QSignalBlocker quiet_views(view_tabs_);
        area_tabs_->setCurrentIndex(int(std::ranges::find(areas_, state_.area) - areas_.begin()));
        while (view_tabs_->count() > 0)
            view_tabs_->removeTab(0);
        for (const auto& info : views)
            view_tabs_->addTab(info.name);
        view_tabs_->setCurrentIndex(shown);
    }
    view_tabs_->setVisible(!creating);
    creation_choices_->setVisible(creating);
    if (creating) {
        // Set before choices_changed() below, so that the form already finds the new profile when
        // it is told.
        choices_.zugferd = state_.view() == EInvoiceView::zugferd;
        profile_->setCurrentIndex(shown);
        syntax_box_->setVisible(!choices_.zugferd);
    }
    // page() builds the page if this is its first visit, so a page that fails to build stops here
    // and the state is not stored.
    pages_->setCurrentWidget(page(state_.view()));
    if (creating)
        form_->choices_changed();
    // Calls that leave the state as it was, such as opening the view already shown, do not touch
    // the settings file.
    if (state_ == saved_)
        return;
    saved_ = state_;
    SettingsStore settings(get_config_path());
    save_frame_state(settings, state_);
}

// Both profiles are one form.
QWidget* EInvoiceTab::page(EInvoiceView view)
{
    // ZUGFeRD is looked up under the XRechnung key, so a change of profile keeps the same form
    // with what it holds. If building throws, the entry stays null and the next visit tries again.
    auto& built = built_[view == EInvoiceView::zugferd ? EInvoiceView::xrechnung : view];
    if (!built) {
        built = build_page(view);
        pages_->addWidget(built);
    }
    return built;
}

QWidget* EInvoiceTab::build_page(EInvoiceView view)
{
    if (area_of(view) == EInvoiceArea::creation) {
        form_ = new EInvoiceForm(app_, choices_);
        form_->refresh_names();
        return form_;
    }
    const auto factory = factories_.find(view);
    // An area has a tab as soon as one of its views has a factory, so another view in it can still
    // lack one and gets the placeholder page.
    if (factory != factories_.end())
        return factory->second(app_);
    return make_missing_page(std::ranges::find(EINVOICE_VIEWS, view, &EInvoiceViewInfo::view)->name);
}

// Finds the pages built so far that implement the interface. Null entries and pages without it
// fail the cast and are left out.
template <class Interface>
std::vector<Interface*> EInvoiceTab::built_pages() const
{
    std::vector<Interface*> found;
    for (const auto& [view, page] : built_)
        if (auto* target = dynamic_cast<Interface*>(page))
            found.push_back(target);
    return found;
}

void EInvoiceTab::open_view(EInvoiceView view)
{
    state_.select(view);
    show_state();
}

// The incoming and validator areas each report one name whichever of their views is shown; only
// creation tells its views apart.
std::string EInvoiceTab::subtab() const
{
    if (state_.area == EInvoiceArea::incoming)
        return "Eingehende XRechnung";
    return state_.area == EInvoiceArea::validators ? "Validatoren"
                                                   : std::string(einvoice_view_name(state_.view()));
}

void EInvoiceTab::validate_file(const std::filesystem::path& file, bool start)
{
    // The case of the extension does not matter: "Rechnung.PDF" gives ".pdf" and goes to the
    // ZUGFeRD validator, while "rechnung.xml" or a file without extension goes to the KoSIT one.
    const bool is_pdf = to_lower(from_path(file.extension())) == ".pdf";
    open_view(is_pdf ? EInvoiceView::zugferd_validator : EInvoiceView::kosit_validator);
    // open_view() has made the page current. If the view has no factory, a placeholder or the form
    // stands there, the cast gives null and the file is not opened.
    if (auto* validator = dynamic_cast<ValidatorPage*>(pages_->currentWidget()))
        validator->open_file(file, start);
}

void EInvoiceTab::show_findings(const einvoice::ZugferdFindings& findings)
{
    open_view(EInvoiceView::zugferd_validator);
    if (auto* validator = dynamic_cast<ValidatorPage*>(pages_->currentWidget()))
        validator->show_findings(findings);
}

void EInvoiceTab::show_check(
    EInvoiceView validator, const std::filesystem::path& file, const einvoice::FileCheck& check)
{
    open_view(validator);
    if (auto* page = dynamic_cast<ValidatorPage*>(pages_->currentWidget()))
        page->show_check(file, check);
}

// Each of the two pages knows only the documents of its kind.
bool EInvoiceTab::open_received(const std::string& id)
{
    for (const auto view : {EInvoiceView::incoming_xrechnung, EInvoiceView::incoming_zugferd}) {
        // The factory is checked first, since page() would otherwise build a placeholder. The page
        // may be built here without being shown; the view changes only once a page has accepted
        // the id, so an unknown id leaves the tab as it was.
        auto* received = factories_.contains(view) ? dynamic_cast<ReceivedPage*>(page(view)) : nullptr;
        if (received && received->open_document(id)) {
            open_view(view);
            return true;
        }
    }
    return false;
}

// The form offers what the active bundle and the active pack have.
void EInvoiceTab::refresh_after(QDialog* window)
{
    connect(window, &QDialog::finished, this, guarded("einvoice.refresh_choices", [this] {
        // CII is offered again without a check, as the bundle may have changed; choose_syntax()
        // checks it when it is next chosen. The current syntax stays as it is.
        if (syntax_->findText("CII") < 0)
            syntax_->addItem("CII");
        form_->choices_changed();
    }));
}

void EInvoiceTab::open_bundle_window()
{
    refresh_after(open_bundles_updates_window(this));
}

void EInvoiceTab::open_pack_window()
{
    refresh_after(open_zugferd_pack_manager_window(this, app_));
}

void EInvoiceTab::apply_navigation_payload(const NavigationPayload& payload)
{
    // Reading starts from the current state. The view must be shown before the payload is passed
    // on, because the receiver is the page that is then current.
    const auto target = read_navigation(state_, payload);
    state_ = target.state;
    show_state();
    auto* shown = pages_->currentWidget();
    if (auto* page = dynamic_cast<NavigationTarget*>(shown))
        page->apply_navigation_payload(payload);
    else if (auto* received = dynamic_cast<ReceivedPage*>(shown); received && !target.incoming_id.empty())
        received->open_document(target.incoming_id);
}

void EInvoiceTab::on_open_document_changed()
{
    form_->document_changed();
}

bool EInvoiceTab::confirm_leaving(const QString& action_name)
{
    return form_->confirm_leaving(action_name);
}

void EInvoiceTab::on_party_lists_changed()
{
    form_->refresh_names();
}

void EInvoiceTab::on_runtime_repo_rebind()
{
    // The form does not implement RuntimeRepoConsumer, so the loop below passes it by and its
    // names are refreshed here.
    on_party_lists_changed();
    for (auto* page : built_pages<RuntimeRepoConsumer>())
        page->on_runtime_repo_rebind();
}

void EInvoiceTab::on_received_document_changed(const std::string& id)
{
    // Pages that have not been built yet are not told, and are not built for this.
    for (auto* page : built_pages<ReceivedDocumentsConsumer>())
        page->on_received_document_changed(id);
}

}
