/*
 * Shows modal messages and brief toasts, and logs their opening and closing. The notify functions
 * describe a dialog as a Message and pass it to show_message, which finds the window it belongs
 * to, brings that forward, runs the dialog and returns the index of the pressed button. The order
 * of the buttons thus carries the meaning: the callers read the index as a bool, an Answer or a
 * plain choice. Toasts use the same search for a window and the same colours, but return at once
 * and are removed by a timer. The window for messages without a parent is kept in one weak
 * pointer.
 */
#include "ui/widgets/dialogs/notifications.h"

#include "ui/widgets/dialogs/notify_choice.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_color.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/look/window_log.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QPainter>
#include <QPixmap>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QTimer>
#include <QWindow>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int TEXT_WIDTH = 520;
constexpr int MOST_TEXT_HEIGHT = 400;
constexpr int SHORTEST_TOAST_MS = 900;
constexpr int TOAST_INSET = 20;

struct KindLook {
    const char* name;
    const char* badge;
    Tone tone;
};

// The enum value is the index, so the rows must stand in the order of NoticeKind, and a new kind
// needs its row at the same place.
const KindLook& look_of(NoticeKind kind)
{
    static const KindLook looks[] = {
        {"info", "i", Tone::accent},
        {"warning", "!", Tone::warning},
        {"error", "x", Tone::danger},
        {"success", "ok", Tone::success},
    };
    return looks[static_cast<size_t>(kind)];
}

// The first button is the one that confirms; the last one is what closing the window means.
struct Message {
    NoticeKind kind;
    QString title;
    QString text;
    QStringList buttons;
    int enter = 0; // the button that Enter presses
    bool is_foreseen = false;
};

// Setter and readers share this one pointer. It turns null when the window is destroyed, and
// resolve_root then falls back to the active window.
QPointer<QWidget>& notification_root()
{
    static QPointer<QWidget> root;
    return root;
}

// Tries the parent's window, then an open modal dialog, then the main window, then whichever is
// active. The result can be null, so callers have to check it.
QWidget* resolve_root(QWidget* parent)
{
    if (parent)
        return parent->window();
    // A message of the main window would lie behind the dialog that is open.
    if (auto* dialog = QApplication::activeModalWidget())
        return dialog;
    return notification_root() ? notification_root().data() : QApplication::activeWindow();
}

void log_event(const char* event, const Json& members, const QWidget* root)
{
    window_log::log_window_event(event, "ui_notifications", members, root);
}

QLabel* make_badge(NoticeKind kind)
{
    auto* badge = new QLabel;
    badge->setPixmap(notice_badge(kind));
    return badge;
}

// Wraps only what would be wider than the limit: a text 300 pixels wide keeps its size and the
// dialog stays small. Toasts use it too.
QLabel* make_message_label(const QString& text, TextRole role)
{
    auto* label = named(make_label(text, role), "message_text");
    if (label->sizeHint().width() > TEXT_WIDTH) {
        label->setWordWrap(true);
        label->setFixedWidth(TEXT_WIDTH);
    }
    return label;
}

// A list of a hundred faults must not push the buttons off the screen.
QWidget* scrolled_when_long(QLabel* text)
{
    // Only a wrapped label has a height that depends on its width; for one that was not wrapped,
    // the size hint already counts its line breaks.
    const int height
        = text->hasHeightForWidth() ? text->heightForWidth(TEXT_WIDTH) : text->sizeHint().height();
    const auto* screen = QApplication::primaryScreen();
    // On a screen with 1080 usable pixels the limit is 400; with 500 it is 300, which leaves 200
    // for the title, the buttons and the frame.
    const int most
        = std::min(MOST_TEXT_HEIGHT, screen ? screen->availableSize().height() - 200 : MOST_TEXT_HEIGHT);
    if (height <= most)
        return text;
    auto* area = named(new QScrollArea, "message_scroll");
    area->setFrameShape(QFrame::NoFrame);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    text->setFixedWidth(TEXT_WIDTH);
    // The full height is fixed, so that the area scrolls over the text and does not squeeze it.
    text->setFixedHeight(height);
    area->setWidget(text);
    area->setFixedSize(TEXT_WIDTH + GAP_PAGE, most);
    return area;
}

// The place of a button decides its object name and its look: the first is filled in the colour of
// the kind, the others are quiet. With four choices the two in the middle share the name
// "message_no".
QHBoxLayout* make_button_row(QDialog* dialog, const Message& message)
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP_ROW);
    row->addStretch();
    for (int i = 0; i < message.buttons.size(); ++i) {
        auto* button = make_button(i == 0         ? "message_ok"
                : i + 1 == message.buttons.size() ? "message_cancel"
                                                  : "message_no",
            message.buttons[i], i == 0 ? look_of(message.kind).tone : Tone::quiet,
            i == 0 ? Emphasis::filled : Emphasis::soft, Place::dialog);
        // Lets Enter press whichever button has the focus after the user has moved it with Tab.
        button->setAutoDefault(true);
        button->setDefault(i == message.enter);
        if (i == message.enter)
            button->setFocus();
        // Shifted by one, because 0 is what Escape and closing give. show_themed shifts it back.
        QObject::connect(button, &QPushButton::clicked, dialog, [dialog, i] { dialog->done(i + 1); });
        row->addWidget(button);
    }
    return row;
}

void build_dialog(QDialog* dialog, const Message& message)
{
    dialog->setObjectName(QStringLiteral("message"));
    dialog->setWindowTitle(message.title);
    dialog->setWindowFlag(Qt::WindowContextHelpButtonHint, false);

    auto* panel = new QFrame;
    panel->setProperty("role", "inset");
    auto* outer = new QVBoxLayout(dialog);
    outer->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    // The window follows the size of its content and cannot be resized by the user.
    outer->setSizeConstraint(QLayout::SetFixedSize);
    outer->addWidget(panel);

    auto* title = make_label(message.title, TextRole::card_title);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(GAP);
    texts->addWidget(title);
    auto* text = make_message_label(message.text, TextRole::muted);
    text->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // After the flags, which would let the label take the focus.
    text->setFocusPolicy(Qt::NoFocus);
    texts->addWidget(scrolled_when_long(text));

    auto* content = new QHBoxLayout;
    content->setSpacing(10);
    content->addWidget(make_badge(message.kind), 0, Qt::AlignTop);
    content->addLayout(texts, 1);

    auto* column = new QVBoxLayout(panel);
    column->setContentsMargins(GAP_PAGE, 14, 14, 14);
    column->setSpacing(GAP_PAGE);
    column->addLayout(content);
    column->addLayout(make_button_row(dialog, message));
    panel->setMinimumWidth(340);
    // As high as the 26 pixel badge beside it.
    title->setMinimumHeight(26);
}

// Which button was pressed, counted from 0; the last one when the window was closed.
int show_themed(const Message& message, QWidget* root)
{
    // On the heap behind a weak pointer: the dialog is a child of the root and dies with it, which
    // a dialog on the stack would not survive without a second deletion.
    const QPointer<QDialog> dialog = new QDialog(root);
    build_dialog(dialog, message);
    if (message.is_foreseen)
        mark_foreseen(*dialog);
    const int result = dialog->exec();
    delete dialog.data(); // already gone when its window was destroyed meanwhile
    // With two buttons, 1 becomes 0 and 2 becomes 1; closing gives 0 and becomes 1 as well, so it
    // cannot be told from pressing the last button.
    return result == QDialog::Rejected ? static_cast<int>(message.buttons.size()) - 1 : result - 1;
}

// For the log: which of several buttons, whether a question was confirmed, nothing for a notice.
Json answer_of(const Message& message, int pressed)
{
    if (message.buttons.size() < 2)
        return nullptr;
    return message.buttons.size() == 2 ? Json(pressed == 0) : Json(pressed);
}

// Blocks until the user answers. The message is taken by value, because an empty title is replaced
// before the dialog is built.
int show_message(Message message, QWidget* parent)
{
    if (message.title.isEmpty())
        message.title = QStringLiteral("Hinweis");
    QWidget* root = resolve_root(parent);
    if (root)
        recover_visibility(root, "ui_notifications.show_dialog");
    // Numbers the dialogs within one run of the program; only the opening event carries the
    // number.
    static int count = 0;
    const char* kind = look_of(message.kind).name;
    // The window may be destroyed while the dialog runs. The closing event then gets null and no
    // dangling pointer.
    const QPointer<QWidget> window = root;
    log_event("DIALOG_OPEN",
        {{"kind", kind}, {"mode", "themed"}, {"title_len", message.title.size()}, {"dialog_id", ++count}},
        window);
    const int pressed = show_themed(message, root);
    log_event("DIALOG_CLOSE", {{"kind", kind}, {"mode", "themed"}, {"result", answer_of(message, pressed)}},
        window);
    return pressed;
}

// The answer is dropped, since with one button pressing it and closing mean the same.
void show_notice(NoticeKind kind, const QString& title, const QString& text, QWidget* parent)
{
    show_message({kind, title, text, {QStringLiteral("OK")}}, parent);
}

}

void recover_visibility(QWidget* window, const char* source)
{
    // Read before anything changes, so that the log tells what state the window was found in. The
    // window must not be null.
    const auto before = window_log::window_state(window)["state"];
    if (window->isMinimized())
        window->showNormal();
    window->raise();
    // Activated only when no window of the program is active, so the focus is not taken from
    // another of its windows.
    if (!QApplication::activeWindow())
        window->activateWindow();
    window_log::log_window_event("WINDOW_RECOVER", source, {{"before", before}}, window);
}

QPixmap notice_badge(NoticeKind kind)
{
    const KindLook& look = look_of(kind);
    constexpr QRect AREA(0, 0, 26, 26);
    const FilledColors colors = filled(tone_color(applied_theme(), look.tone));
    const qreal scale = qApp->devicePixelRatio();
    // Holds physical pixels while the drawing below counts logical ones: at a scale of 2 the
    // picture is 52 pixels wide and still drawn as 26. The ratio has to be set before the painter
    // starts.
    QPixmap picture(AREA.size() * scale);
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);

    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(to_qt(colors.face)));
    painter.drawEllipse(AREA);
    QFont font = QApplication::font();
    font.setPixelSize(12);
    font.setBold(true);
    painter.setFont(font);
    // The pen was switched off for the circle; without a new one the text would not be drawn.
    painter.setPen(QColor(to_qt(colors.label)));
    painter.drawText(AREA, Qt::AlignCenter, QLatin1String(look.badge));
    return picture;
}

void notify_info(const QString& title, const QString& msg, QWidget* parent)
{
    show_notice(NoticeKind::info, title, msg, parent);
}

void notify_warning(const QString& title, const QString& msg, QWidget* parent)
{
    show_notice(NoticeKind::warning, title, msg, parent);
}

void notify_error(const QString& title, const QString& msg, QWidget* parent)
{
    show_notice(NoticeKind::error, title, msg, parent);
}

bool notify_confirm(const QString& title, const QString& msg, QWidget* parent, const ConfirmOptions& options)
{
    // When data would be lost, Enter presses button 1, the one that cancels.
    const Message message{
        options.kind, title, msg, {options.ok_text, options.cancel_text}, options.loses_data ? 1 : 0};
    return show_message(message, parent) == 0;
}

Answer notify_question(const QString& title, const QString& msg, QWidget* parent, const QuestionTexts& texts)
{
    // Must keep the order of Answer, because the index is cast to it and texts.enter is cast the
    // other way. Closing gives the last index, 2, which is cancel.
    const QStringList buttons{texts.yes, texts.no, texts.cancel};
    return static_cast<Answer>(show_message(
        {NoticeKind::warning, title, msg, buttons, int(texts.enter), texts.is_foreseen}, parent));
}

// Needs at least one choice: with an empty list there is no button, and closing returns -1.
int notify_choice(const QString& title, const QString& msg, const QStringList& choices, QWidget* parent)
{
    return show_message({NoticeKind::warning, title, msg, choices}, parent);
}

Answer ask_to_save(const QString& title, const QString& msg, QWidget* parent)
{
    // The third text and the button for Enter keep their defaults, so Enter saves.
    return notify_question(title, msg, parent, {.yes = "Speichern", .no = "Verwerfen"});
}

// Returns at once. Without any window to belong to, the toast is dropped and not logged.
void toast(const QString& message, NoticeKind kind, QWidget* parent, int duration_ms)
{
    QWidget* root = resolve_root(parent);
    if (!root)
        return;
    recover_visibility(root, "ui_notifications.toast");

    auto* window = named(new QWidget(root, Qt::ToolTip | Qt::FramelessWindowHint), "toast");
    window->setAttribute(Qt::WA_TranslucentBackground);
    // The focus stays where it is, so typing goes on while the toast appears.
    window->setAttribute(Qt::WA_ShowWithoutActivating);
    auto* frame = new QFrame;
    frame->setProperty("role", "toast");
    frame->setStyleSheet(QStringLiteral("QFrame[role=\"toast\"] { border-color: %1; }")
                             .arg(to_qt(tone_color(applied_theme(), look_of(kind).tone))));
    auto* outer = new QVBoxLayout(window);
    outer->setContentsMargins(0, 0, 0, 0);
    outer->addWidget(frame);
    auto* inner = new QVBoxLayout(frame);
    inner->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    inner->addWidget(make_message_label(message, TextRole::body));

    // The size must be settled here, as the width is needed for the place at the right edge.
    window->adjustSize();
    const QPoint corner = root->mapToGlobal(QPoint(0, 0));
    int top = TOAST_INSET;
    // Earlier toasts that still show push the new one below them. With the root at y 100 and a
    // toast from 120 to 159, the next starts at 59 plus the gap. The new one is among the children
    // too, but is not visible yet and so does not count.
    for (const auto* earlier : root->findChildren<QWidget*>("toast", Qt::FindDirectChildrenOnly))
        if (earlier->isVisible())
            top = std::max(top, earlier->geometry().bottom() - corner.y() + GAP);
    window->move(corner + QPoint(std::max(0, root->width() - window->width() - TOAST_INSET), top));
    window->show();
    // It lies over the header, whose buttons stay in reach. X11 forgets what was asked before the window
    // showed.
    window->windowHandle()->setFlag(Qt::WindowTransparentForInput);
    const int shown_ms = std::max(SHORTEST_TOAST_MS, duration_ms);
    const char* name = look_of(kind).name;
    log_event("TOAST_OPEN", {{"kind", name}, {"plain", false}, {"duration_ms", shown_ms}}, root);
    // The toast is the context of the timer: if it is destroyed with its root first, the callback
    // does not run. The name may be captured as a pointer because it is a literal in the static
    // table.
    QTimer::singleShot(shown_ms, window, [window, name] {
        log_event("TOAST_CLOSE", {{"kind", name}, {"plain", false}}, window->parentWidget());
        window->deleteLater();
    });
}

void set_notification_root(QWidget* root)
{
    notification_root() = root;
}

}
