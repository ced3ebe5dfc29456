/*
 * Builds the line at the top of the window and repaints it from the state it is given. The
 * constructor makes the widgets and then the popovers, and only then calls the show methods, which
 * need both. From then on state flows in through those methods, and clicks flow out as signals;
 * the bar itself changes neither document nor database. Each popover button is kept in one map
 * under its action, so visibility and enabling are set there without knowing which popover holds
 * it.
 */
#include "ui/shell/header_bar.h"

#include "foundation/program/version.h"
#include "shared_db/roles.h"
#include "ui/shell/app_icon.h"
#include "ui/shell/popover.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QStyle>
#include <QTabBar>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int HEIGHT = 40;
constexpr int LOGO_SIZE = 18;
constexpr int LONGEST_USER_NAME = 14;

// One button of the database popover. The tables below are used twice, to create the buttons and
// to show them by mode, so a new entry needs no further code here.
struct Row {
    MultiUserAction action;
    const char* name;
    const char* text;
};
constexpr Row SHARED_DB_ROWS[] = {
    {MultiUserAction::request_write_access, "shared_db_request_button", "Schreibrecht anfordern"},
    {MultiUserAction::release_write_access, "shared_db_release_button", "Schreibrecht freigeben"},
    {MultiUserAction::force_write_access, "shared_db_force_button", "Forcieren (Admin)"},
};
constexpr Row TEAM_CHECKOUT_ROWS[] = {
    {MultiUserAction::request_checkout, "team_checkout_request_button", "Schreibrecht anfordern"},
    {MultiUserAction::release_checkout, "team_checkout_release_button", "Schreibrecht freigeben"},
    {MultiUserAction::sync_workspace, "team_checkout_sync_button", "Arbeitskopie synchronisieren"},
    {MultiUserAction::commit_changes, "team_checkout_commit_button", "Änderungen zurückschreiben"},
    {MultiUserAction::open_recovery, "team_checkout_recovery_button", "Recovery öffnen"},
    {MultiUserAction::force_takeover, "team_checkout_takeover_button", "Übernehmen (Admin)"},
};

// A soft chip gets a tone, which the style can colour; one without ground is marked bare instead.
enum class Ground { soft, none };

// Starts quiet; the database chip gets its real tone later from show_mode. The focus policy lets
// Tab reach the chip, while a click leaves the focus where it was.
QPushButton* make_chip(
    const char* name, const QString& text, const QString& description, Ground ground = Ground::soft)
{
    auto* chip = named(new QPushButton(text), name);
    chip->setProperty("chip", true);
    chip->setProperty(
        ground == Ground::none ? "bare" : "tone", ground == Ground::none ? "true" : tone_name(Tone::quiet));
    chip->setFocusPolicy(Qt::TabFocus);
    chip->setAccessibleName(description);
    chip->setCursor(Qt::PointingHandCursor);
    return chip;
}

// Qt does not restyle a widget when a property used by the style sheet changes. Without unpolish
// and polish the chip would keep its former colour.
void set_chip_tone(QPushButton* chip, Tone tone)
{
    chip->setProperty("tone", tone_name(tone));
    chip->style()->unpolish(chip);
    chip->style()->polish(chip);
}

// Gives HTML, so the label must show rich text. The text is escaped so that a "<" in it appears as
// a character and not as a tag.
QString colored(const QString& text, Tone tone)
{
    return QStringLiteral("<span style='color:%1; font-weight:500'>%2</span>")
        .arg(to_qt(mark_color(applied_theme(), tone)), text.toHtmlEscaped());
}

constexpr int SENTENCE_WIDTH = 230;

// The service mode is tested first and shows "[svc]" whoever is logged in.
QString user_text(const RuntimeModeContext& context, const database::AuthContext& auth)
{
    if (context.resolved_runtime_mode == TEAM_SERVICE_MODE)
        return "[svc]";
    if (!auth.logged_in())
        return "[--]";
    // Takes what stands before the first "@" and cuts it at 14 characters: a part of 20 characters
    // loses its last 6. A name without "@" is used whole up to that length.
    return "[" + to_qt(shared_db::shown_name(auth)).section('@', 0, 0).left(LONGEST_USER_NAME) + "]";
}

}

// The order of the tests is the order of importance. A local single mode in state "error" is
// therefore red, not quiet, and "pending" is blue even when access is read only. In the other
// modes only "ready" with write access is green; "ready" and read only gives a warning, as does an
// unknown state.
Tone mode_tone(const RuntimeModeContext& context)
{
    constexpr std::string_view RED_PHASES[] = {"context_error", "locked_by_other", "recovery_required",
        "stale_lock_detected", "commit_partial_pending"};
    if (context.mode_context_state == "error" || context.access_state == "context_invalid"
        || context.access_state == "blocked"
        || std::ranges::find(RED_PHASES, context.checkout_phase) != std::end(RED_PHASES))
        return Tone::danger;
    if (context.mode_context_state == "prepared" || context.mode_context_state == "pending")
        return Tone::info;
    if (context.resolved_runtime_mode == LOCAL_SINGLE)
        return Tone::quiet;
    return context.mode_context_state == "ready" && !context.read_only_state ? Tone::success : Tone::warning;
}

HeaderBar::HeaderBar(QWidget* parent) : QFrame(parent)
{
    setObjectName("header_bar");
    setProperty("role", "title_bar");
    setFixedHeight(HEIGHT);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, 0);
    layout->addWidget(make_brand());
    layout->addStretch();
    layout->addWidget(make_utilities());
    make_popovers();
    // Starting values until the window supplies real ones: no document, nobody logged in and no
    // action on offer.
    show_document({});
    show_mode({}, {});
    show_actions({}, nullptr);
}

QWidget* HeaderBar::make_brand()
{
    auto* brand = new QWidget;
    auto* row = new QHBoxLayout(brand);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    // Without a logo the line starts with the name, and no empty label takes up room.
    if (const auto logo = load_logo(LOGO_SIZE, devicePixelRatioF()); !logo.isNull()) {
        auto* picture = named(new QLabel, "toolbar_logo");
        picture->setPixmap(logo);
        row->addWidget(picture);
    }
    auto* name = named(new QLabel("Orvedo"), "toolbar_app_name");
    name->setProperty("role", "brand");
    auto* version = named(make_label(QStringLiteral("v") + VERSION, TextRole::muted), "toolbar_meta_label");
    row->addWidget(name);
    row->addWidget(version);
    return brand;
}

// The widgets are created without a parent; adding them to the row makes the returned widget their
// owner.
QWidget* HeaderBar::make_utilities()
{
    document_ = named(make_label({}, TextRole::muted), "toolbar_doc_status_label");
    document_state_ = named(make_label({}, TextRole::muted), "toolbar_doc_state_label");
    document_state_->setTextFormat(Qt::RichText);
    close_document_ = make_chip("toolbar_doc_close_x", "✕", "Dokument schließen", Ground::none);
    // The focus of a button that is just disabled goes to the next one: here Enter would close the document.
    close_document_->setFocusPolicy(Qt::NoFocus);
    database_chip_ = make_chip("shared_db_status_label", "DB", "Datenbank");
    user_chip_ = make_chip("db_user_chip", "[--]", "Angemeldeter Benutzer", Ground::none);
    language_ = named(new QTabBar, "lang_segmented");
    language_->setUsesScrollButtons(false);
    language_->setFocusPolicy(Qt::TabFocus);
    // The order counts: set_pdf_language selects index 0 for German and 1 for English, and
    // pdf_language returns these very texts.
    language_->addTab("DE");
    language_->addTab("EN");
    language_->setAccessibleName("Sprache der PDF-Dokumente");
    set_tab_look(language_, TabLook::segments);
    language_->setProperty("compact", true);
    auto* help = make_chip("help_button", "?", "Hilfe (F1)");
    help->setToolTip(help->accessibleName());

    auto* utilities = new QWidget;
    auto* row = new QHBoxLayout(utilities);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    // The order in this list is the order on the screen, from left to right.
    for (QWidget* widget : std::initializer_list<QWidget*>{document_, document_state_, close_document_,
             database_chip_, user_chip_, make_label("PDF:", TextRole::muted), language_, help})
        row->addWidget(widget, 0, Qt::AlignVCenter);

    connect(close_document_, &QPushButton::clicked, this, &HeaderBar::close_document_requested);
    connect(database_chip_, &QPushButton::clicked, this, [this] {
        // Read at the moment of the click, so one connection serves both cases: connect again
        // while blocked, otherwise open the menu.
        if (is_blocked_)
            emit reconnect_requested();
        else
            database_popover_->open_below(database_chip_);
    });
    connect(user_chip_, &QPushButton::clicked, this, [this] { user_popover_->open_below(user_chip_); });
    // Connected after the tabs were added, because the first tab already changes the current
    // index. Later the signal also comes when set_pdf_language changes the choice, not only after
    // a click.
    connect(language_, &QTabBar::currentChanged, this, &HeaderBar::pdf_language_changed);
    connect(help, &QPushButton::clicked, this, &HeaderBar::help_requested);
    return utilities;
}

void HeaderBar::make_popovers()
{
    // Needs no chip yet: the popover learns where to open at the click.
    database_popover_ = new Popover("db_popover", this);
    sentence_ = named(database_popover_->add_heading({}), "team_sentence");
    sentence_->setFixedWidth(SENTENCE_WIDTH);
    for (const auto& row : SHARED_DB_ROWS)
        add_row(database_popover_, row.action, row.name, row.text);
    for (const auto& row : TEAM_CHECKOUT_ROWS)
        add_row(database_popover_, row.action, row.name, row.text);
    // Must follow the loops above: the map's operator would otherwise insert a null pointer for
    // this action.
    rows_[MultiUserAction::force_write_access]->setToolTip("Nur Admin mit Begründung");
    user_popover_ = new Popover("user_popover", this);
    add_row(user_popover_, MultiUserAction::logout, "shared_db_logout_button", "Abmelden");
}

// An action can have only one button here; a second row for it would replace the pointer, and
// show_actions would no longer reach the first. The action is captured by value, since the loop's
// row is gone when the click comes.
void HeaderBar::add_row(Popover* popover, MultiUserAction action, const char* name, const QString& text)
{
    rows_[action] = popover->add_action(name, text, [this, action] { emit multi_user_action(action); });
}

void HeaderBar::show_document(const HeaderStatus& status)
{
    // Indexed by HeaderStatus::State, so the order must match the enum: unsaved is 2 and gives
    // warning. A new state needs its tone at the same place.
    constexpr Tone TONES[] = {Tone::quiet, Tone::success, Tone::warning};
    document_->setText("Dokument: " + to_qt(status.document) + "  |");
    document_state_->setText(colored(to_qt(status.text), TONES[static_cast<int>(status.state)]));
    close_document_->setEnabled(status.state != HeaderStatus::State::none);
}

void HeaderBar::show_mode(const RuntimeModeContext& context, const database::AuthContext& auth)
{
    // An unreachable path blocks only while nobody is logged in; the click on the chip then asks
    // for a new connection.
    is_blocked_ = context.access_state == "path_unreachable" && !auth.logged_in();
    database_chip_->setText(to_qt(context.status_label));
    const bool waits_for_login = context.resolved_runtime_mode == TEAM_CHECKOUT_MODE && !auth.logged_in();
    // In team checkout a missing login comes before everything else: the chip is blue even where
    // mode_tone would say red.
    set_chip_tone(database_chip_, waits_for_login ? Tone::info : mode_tone(context));
    user_chip_->setText(user_text(context, auth));
}

// The mode decides which rows are visible, the actions object which of them can be clicked. With a
// null pointer all rows are hidden and disabled.
void HeaderBar::show_actions(const RuntimeModeContext& context, const MultiUserActions* actions)
{
    const bool shared_live = actions && is_shared_live(context.resolved_runtime_mode);
    const bool checkout = actions && context.resolved_runtime_mode == TEAM_CHECKOUT_MODE;
    for (const auto& row : SHARED_DB_ROWS)
        rows_[row.action]->setVisible(shared_live);
    for (const auto& row : TEAM_CHECKOUT_ROWS)
        rows_[row.action]->setVisible(checkout);
    rows_[MultiUserAction::logout]->setVisible(shared_live || checkout);
    for (const auto& [action, button] : rows_)
        button->setEnabled(actions && actions->is_enabled(action));
}

void HeaderBar::show_sentence(const QString& sentence)
{
    sentence_->setText(sentence);
    // An empty sentence is hidden so that it leaves no gap above the rows.
    sentence_->setVisible(!sentence.isEmpty());
}

QString HeaderBar::pdf_language() const
{
    return language_->tabText(language_->currentIndex());
}

// Accepts longer forms: " en-US" selects EN. Everything else, an empty text included, selects DE.
void HeaderBar::set_pdf_language(const QString& language)
{
    language_->setCurrentIndex(language.trimmed().startsWith("en", Qt::CaseInsensitive) ? 1 : 0);
}

}
