/*
 * Shows the settings on three pages of cards and carries them between the cards, the file and the
 * database. read_stored collects both sources, record_ tells edits from loaded values, and fields_
 * puts the record into the widgets. A save runs check, then store, which writes the table before
 * the file and marks as stored only what was written; the cards in cards_ store themselves and
 * come last. The second and third page stay empty until first selected, so code that needs one of
 * their widgets has to switch there first or cope with finding none.
 */
#include "ui/settings/settings_tab.h"

#include "database/settings_table.h"
#include "finance/dunning/dunning_settings.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "ui/contracts/back_button.h"
#include "ui/contracts/letter_look.h"
#include "ui/settings/datev_card.h"
#include "ui/settings/general_cards.h"
#include "ui/settings/gobd_card.h"
#include "ui/settings/maintenance_card.h"
#include "ui/settings/pdf_cards.h"
#include "ui/settings/procedure_wizard.h"
#include "ui/settings/system_cards.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QPushButton>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTabBar>
#include <QTimer>

namespace orvedo::ui {

namespace {

const Logger LOG("settings_tab");

constexpr const char* NAMES[] = {"Allgemein", "PDF & Design", "System"};
// The numbers are used as index into NAMES, columns_, the tabs of switch_ and the pages of pages_,
// so all of them have to keep this order.
enum Page { GENERAL, PDF, SYSTEM };

// The card in which a value is edited, for messages.
QString card_name(std::string_view path)
{
    constexpr std::pair<std::string_view, const char*> CARDS[] = {{"dunning.", "Mahnwesen-Standards"},
        {"datev", "DATEV Export"}, {"pdf.", "PDF & Darstellung"}, {"gobd.", "GoBD & Compliance"}};
    for (const auto& [start, name] : CARDS)
        if (path.starts_with(start))
            return name;
    return "Allgemeine Einstellungen";
}

template <class Changes>
QStringList card_names(const Changes& changes)
{
    QStringList names;
    for (const auto& [path, value] : changes)
        names << card_name(path);
    names.removeDuplicates();
    return names;
}

Card* card_around(QWidget* field)
{
    for (auto* widget = field; widget; widget = widget->parentWidget())
        if (auto* card = dynamic_cast<Card*>(widget))
            return card;
    return nullptr;
}

// Nothing when the customer reads no braces in a reminder.
QString about_placeholders(const SettingsForm& form)
{
    QStringList unknown;
    for (const auto& stage : form.dunning)
        for (const auto* text : {&stage.intro, &stage.closing})
            if (const auto found = finance::unknown_dunning_placeholder(*text); !found.empty())
                unknown << "„" + to_qt(found) + "“";
    unknown.removeDuplicates();
    QStringList known;
    for (const auto* name : finance::DUNNING_PLACEHOLDERS)
        known << QString("{%1}").arg(name);
    // Both texts go into one arg call, which replaces %1 and %2 in a single pass; chained calls
    // would also replace a %2 that the user typed into a placeholder.
    return unknown.isEmpty()
        ? QString()
        : QString("In der Mahnung liest der Kunde %1 so, wie es dasteht. Ersetzt werden nur %2.")
              .arg(unknown.join(", "), known.join(", "));
}

// Empty for the own database. A team's is the same one as a working copy, and after an empty one has stood in
// for it.
std::string bound_team(const AppContext& app)
{
    const auto state = app.multi_user_state();
    return state->shared_db_enabled || state->shared_db_startup_blocked ? state->shared_db_path : "";
}

}

SettingsTab::SettingsTab(AppContext& app, const std::vector<CardFactory>& cards, QWidget* parent)
    : QWidget(parent), app_(app), team_(bound_team(app)),
      fields_(record_, [this] { publish_pdf_choices(fields_, app_); }),
      switch_(named(new QTabBar, "settings_pages")), pages_(new QStackedWidget)
{
    setObjectName("settings");
    auto* outer = new QVBoxLayout(this);
    outer->setContentsMargins(0, 0, 0, 0);
    outer->setSpacing(0);
    outer->addWidget(build_title_row());
    outer->addWidget(pages_, 1);
    // Each page gets its column now, filled or not; select_page takes an empty column as the sign
    // that the page still has to be built.
    for (int page = GENERAL; page <= SYSTEM; ++page)
        columns_.push_back(add_page());
    build_general(cards);
    load();
    // Connected last: a change of tab while the tabs are being added would reach select_page with
    // columns_ still empty.
    connect(switch_, &QTabBar::currentChanged, this,
        guarded("settings.page", [this](int index) { select_page(index); }));
}

QWidget* SettingsTab::build_title_row()
{
    set_tab_look(switch_, TabLook::segments);
    // Qt takes a single & as the mark of a shortcut key, so it is doubled to be shown.
    for (const auto* name : NAMES)
        switch_->addTab(QString(name).replace('&', "&&"));
    auto* store = make_button("save_settings", "Speichern", Tone::normal, Emphasis::filled, Place::bar);
    connect(store, &QPushButton::clicked, this, guarded("settings.save", [this] { save_settings(); }));

    auto* row = make_title_row();
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    buttons->addStretch();
    buttons->addWidget(new BackButton(app_.navigation(), row->parentWidget()));
    buttons->addWidget(store);
    row->addWidget(make_label("Einstellungen", TextRole::page_title), 1);
    row->addWidget(switch_);
    row->addLayout(buttons, 1);
    return row->parentWidget();
}

QVBoxLayout* SettingsTab::add_page()
{
    auto* page = new ScrollPage;
    pages_->addWidget(page);
    return page->column();
}

void SettingsTab::build_general(const std::vector<CardFactory>& cards)
{
    auto* column = columns_[GENERAL];
    column->addWidget(make_general_card(fields_));
    column->addWidget(make_dunning_card(fields_));
    for (const auto& make_card : cards) {
        // Kept in cards_ because load, check and store address these cards one by one. They stand
        // on the first page, which is why check reveals them there.
        cards_.push_back(make_card(app_));
        column->addWidget(cards_.back());
    }
    column->addWidget(make_datev_card(fields_));

    auto* reset_all = make_button("reset_settings", "Zurücksetzen", Tone::danger, Emphasis::soft, Place::bar);
    auto* store = make_button("save_settings_below", "Speichern", Tone::success, Emphasis::soft, Place::bar);
    connect(reset_all, &QPushButton::clicked, this, guarded("settings.reset", [this] { reset(); }));
    connect(store, &QPushButton::clicked, this, guarded("settings.save", [this] { save_settings(); }));
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addStretch();
    row->addWidget(reset_all);
    row->addWidget(store);
    column->addLayout(row);
    column->addStretch(1); // cards like to grow, but not into empty space
}

void SettingsTab::build_pdf()
{
    auto* column = columns_[PDF];
    column->addWidget(make_pdf_card(fields_, app_));
    column->addWidget(make_theme_card());
    column->addStretch(1); // cards like to grow, but not into empty space
}

void SettingsTab::build_system()
{
    auto* column = columns_[SYSTEM];
    column->addWidget(make_bundles_card(fields_, app_));
    column->addWidget(make_licence_card());
    column->addWidget(make_shortcut_card());
    column->addWidget(make_gobd_card(fields_, app_));
    maintenance_ = new MaintenanceCard(fields_, app_);
    column->addWidget(maintenance_);
    column->addStretch(1); // cards like to grow, but not into empty space
}

// The second and third page are built when they are first wanted. They show the record that is there, with
// what was typed meanwhile.
void SettingsTab::select_page(int index)
{
    if (columns_[index]->count() == 0) {
        index == PDF ? build_pdf() : build_system();
        // Widgets made just now are still empty and need the record. The stretch that ends each
        // page keeps its column from counting as empty again.
        fields_.show_record();
    }
    pages_->setCurrentIndex(index);
}

StoredSettings SettingsTab::read_stored() const
{
    StoredSettings stored;
    stored.file = SettingsStore(get_config_path()).get_all_settings();
    const auto state = app_.multi_user_state();
    stored.is_shared = state->shared_db_enabled || state->shared_db_startup_blocked;
    stored.language = from_qt(app_.pdf_language());
    if (const auto repository = app_.repositories().repo()) {
        // Set before the read, so that a failure leaves an empty object and not null. Null would
        // mean that there is no database, and the fields of the table would then be read from the
        // file.
        stored.table = Json::object();
        try {
            stored.table = database::read_settings(*repository);
        } catch (const std::exception& error) {
            LOG.warning("Einstellungen der Datenbank nicht lesbar: {}", error.what());
        }
    }
    return stored;
}

void SettingsTab::load(bool other_database)
{
    record_.load(read_stored(), other_database);
    fields_.show_record();
    for (auto* card : cards_)
        card->load();
}

void SettingsTab::save_settings()
{
    if (check())
        store();
}

bool SettingsTab::confirm_leaving(const QString& action_name)
{
    if (!record_.has_changes())
        return true;
    const auto answer
        = ask_to_save(action_name, "Unter „Einstellungen“ gibt es ungespeicherte Änderungen.", this);
    if (answer == Answer::yes)
        save_settings();
    if (answer == Answer::no)
        load(true);
    // After a yes the record is asked again: a fault in a field or a failed write leaves changes
    // behind, and the user stays on the tab. An answer that is neither yes nor no keeps him here
    // too.
    return answer == Answer::no || !record_.has_changes();
}

// Nothing is stored until all is good.
bool SettingsTab::check()
{
    const auto reveal = [this](int page, QWidget* field, Card* card) {
        switch_->setCurrentIndex(page);
        if (card)
            card->set_open(true);
        // Waits for the event loop, since switching the page and opening the card change the
        // layout and the field's position isn't final yet. With the field as context the call is
        // dropped if the field is deleted first.
        QTimer::singleShot(0, field, [this, page, field] {
            static_cast<QScrollArea*>(pages_->widget(page))->ensureWidgetVisible(field);
            field->setFocus();
        });
    };
    if (const auto fault = record_.fault()) {
        // Numbers, accounts and colours are the kinds that can be at fault, and a fault outside
        // `pdf.` is sought on the first page. The switch has to come before mark, which needs the
        // widget to be there.
        const bool is_pdf = fault->path.starts_with("pdf.");
        switch_->setCurrentIndex(is_pdf ? PDF : GENERAL); // builds the page
        if (auto* field = fields_.mark(fault->path))
            reveal(is_pdf ? PDF : GENERAL, field, card_around(field));
        notify_error("Fehler",
            (fault->path == settings::DUE_DAYS.path ? "Ungültiges Zahlungsziel: " : "Ungültige Einstellung: ")
                + to_qt(fault->message),
            this);
        return false;
    }
    for (auto* card : cards_)
        if (const auto problem = card->problem(); !problem.isEmpty()) {
            reveal(GENERAL, card, card);
            notify_error("Fehler", "Ungültige Einstellung: " + problem, this);
            return false;
        }
    return true;
}

void SettingsTab::store()
{
    // Read again right before the changes are made: an object that is written whole, such as the
    // accounts by VAT rate, then keeps what another window has put into the file since the last
    // load.
    const auto stored = read_stored();
    auto changes = record_.take_changes(stored);
    QStringList failures;
    store_changes(changes, failures);
    // store_changes has removed what failed, so those fields remain edited and the next save tries
    // them again. The widgets are filled afterwards because take_changes may have respelled
    // numbers.
    record_.mark_stored(changes);
    fields_.show_record();
    publish_pdf_choices(fields_, app_);

    QStringList lines;
    if (const auto line = about_placeholders(record_.form()); !line.isEmpty())
        lines << line;
    for (auto* card : cards_) {
        if (!failures.isEmpty())
            break; // it may bind another database, and what belongs to this one is not stored yet
        try {
            if (const auto line = card->store(); !line.isEmpty())
                lines << line;
        } catch (const std::exception& error) {
            failures << reason_of(error);
        }
    }
    if (failures.isEmpty())
        notify_info(
            "Gespeichert", ("Einstellungen erfolgreich übernommen.\n\n" + lines.join("\n")).trimmed(), this);
    else
        notify_warning("Nicht alles gespeichert",
            "Nicht gespeichert:\n\n" + failures.join("\n") + "\n\nIhre Eingaben stehen noch in den Feldern.",
            this);
}

// What could not be stored leaves the changes.
void SettingsTab::store_changes(SettingsChanges& changes, QStringList& failures)
{
    // The table first: its values stand in the file as copies only.
    if (!changes.table.empty()) {
        try {
            // Thrown so that a read-only database is handled like a failed write, with a message
            // and removal from the changes.
            if (!app_.may_write())
                throw std::runtime_error(
                    "Die Datenbank kann an diesem Arbeitsplatz zurzeit nur gelesen werden.");
            app_.repositories().repo()->set_settings(changes.table);
        } catch (const std::exception& error) {
            LOG.warning("{}", error.what());
            failures << card_names(changes.table).join(", ") + ": " + reason_of(error);
            // The file must not get a copy of a value that the database refused. If the payment
            // term fails, its file change goes too, while changes to other settings, such as the
            // DATEV fields, are still written below.
            std::erase_if(
                changes.file, [&](const auto& change) { return changes.table.contains(change.first); });
            changes.table.clear();
        }
    }
    if (!changes.file.empty()) {
        try {
            SettingsStore(get_config_path()).set_settings(changes.file);
        } catch (const std::exception& error) {
            failures << card_names(changes.file).join(", ") + ": " + reason_of(error);
            // Table values written above stay in changes.table, so mark_stored still counts them
            // as stored.
            changes.file.clear();
        }
    }
}

void SettingsTab::reset()
{
    if (!notify_confirm("Zurücksetzen",
            "Möchten Sie wirklich alle Einstellungen auf Standardwerte zurücksetzen?", this,
            {.loses_data = true}))
        return;
    // Asked once, so that the writes, the reload and the closing message all go by the same
    // answer.
    const bool may_write = app_.may_write();
    auto changes = record_.reset(read_stored());
    try {
        if (may_write && !changes.table.empty()) {
            changes.table["ui_scene"] = "default";
            app_.repositories().repo()->set_settings(changes.table);
        }
        if (!may_write)
            std::erase_if(
                changes.file, [&](const auto& change) { return changes.table.contains(change.first); });
        changes.file.emplace_back(settings::THEME_ID.path, "default");
        changes.file.emplace_back(LEGACY_SCENE_KEY, "default");
        changes.file.emplace_back(CUSTOM_THEME_SETTING, nullptr);
        SettingsStore(get_config_path()).set_settings(changes.file);
    } catch (const std::exception& error) {
        notify_error("Fehler", QString("Zurücksetzen fehlgeschlagen:\n") + reason_of(error), this);
        return;
    }
    app_.set_pdf_language("DE");
    // Without write access `true` is passed although the database is the same: reset has put
    // defaults into the fields of the table, and this brings back what is stored there. With write
    // access the reset form stays, and loaded_ catches up with what was written.
    record_.load(read_stored(), !may_write);
    fields_.show_record();
    publish_pdf_choices(fields_, app_);
    // A widget whose page isn't built yet is not found, and then there is nothing to set.
    if (auto* theme = findChild<QComboBox*>("ui_theme"))
        theme->setCurrentIndex(theme->findData("default"));
    if (auto* status = findChild<QLabel*>("datev_preflight_status"))
        status->setText("Preflight: nicht geprüft");
    if (may_write)
        notify_info("Zurückgesetzt", "Einstellungen wurden zurückgesetzt.", this);
    else
        notify_warning("Zurückgesetzt",
            "Einstellungen wurden zurückgesetzt. Zahlungsziel, Standardtexte und Speicherort stehen in der "
            "Datenbank, die hier zurzeit nur gelesen werden kann, und blieben unverändert.",
            this);
}

void SettingsTab::show_settings(SettingsPlace place)
{
    app_.show_tab(*this);
    const bool is_general = place == SettingsPlace::general || place == SettingsPlace::datev;
    // Switching builds the page if need be, so it has to come before a card is looked for.
    switch_->setCurrentIndex(is_general ? GENERAL : place == SettingsPlace::pdf ? PDF : SYSTEM);
    if (place == SettingsPlace::gobd)
        scroll_to(SYSTEM, "gobd_card");
    if (place == SettingsPlace::datev)
        open_datev_card();
}

void SettingsTab::open_procedure_wizard(ProcedureFormat format)
{
    ui::open_procedure_wizard(app_, format, this);
}

void SettingsTab::open_datev_card()
{
    if (auto* card = findChild<Card*>("datev_card"))
        card->set_open(true);
    scroll_to(GENERAL, "datev_card");
}

// Once the page has its layout.
void SettingsTab::scroll_to(int page, const QString& card_name)
{
    // Does not switch pages; the caller has to. A card that can't be found after the 50
    // milliseconds is passed over. Taking off GAP_CARD keeps the gap above the card in view, and
    // the scroll bar limits the value to its range.
    QTimer::singleShot(50, this, [this, page, card_name] {
        if (auto* card = findChild<QWidget*>(card_name))
            static_cast<QScrollArea*>(pages_->widget(page))
                ->verticalScrollBar()
                ->setValue(card->y() - GAP_CARD);
    });
}

void SettingsTab::apply_navigation_payload(const NavigationPayload& payload)
{
    const auto wanted = trimmed_at(payload, "target_subtab");
    // The text has to match a tab's name exactly, `PDF & Design` for example; any other leaves the
    // page as it is. The section comes second, because its card may be built by this switch.
    for (int page = GENERAL; page <= SYSTEM; ++page)
        if (wanted == NAMES[page])
            switch_->setCurrentIndex(page);
    const auto section = trimmed_at(payload, "target_section");
    if (section == "gobd_docs")
        scroll_to(SYSTEM, "gobd_card");
    if (section == "datev_settings")
        open_datev_card();
}

// What another window or a colleague has stored shows where nothing was typed here.
void SettingsTab::on_tab_activated()
{
    load();
    if (maintenance_)
        maintenance_->refresh();
}

void SettingsTab::on_runtime_repo_rebind()
{
    const auto bound = bound_team(app_);
    // exchange stores the new path and returns the old one, so the comparison is true just when
    // the path has changed. Going from no path to `team.db` drops the edits to fields of the
    // table; a second call with `team.db` keeps them.
    load(std::exchange(team_, bound) != bound);
}

void SettingsTab::on_team_changed()
{
    // Cards that don't implement TeamConsumer give null in the cast and are skipped.
    for (auto* card : cards_)
        if (auto* consumer = dynamic_cast<TeamConsumer*>(card))
            consumer->on_team_changed();
}

}
