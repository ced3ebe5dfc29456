#include "ui/widgets/look/widget_habits.h"

#include "platform/title_bar.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/look/tool_tip.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QElapsedTimer>
#include <QEvent>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSplitter>
#include <QTabBar>

namespace orvedo::ui {

namespace {

bool changes_by_wheel(const QObject* object)
{
    return qobject_cast<const QComboBox*>(object) || qobject_cast<const QAbstractSpinBox*>(object)
        || qobject_cast<const QTabBar*>(object);
}

bool has_placeholder(const QObject* object)
{
    return qobject_cast<const QLineEdit*>(object) || qobject_cast<const QPlainTextEdit*>(object);
}

// A style sheet makes placeholders half transparent when it polishes a field; this comes after it. A locked
// field shows none, since an example would pass for its value.
void set_placeholder_color(QWidget* field)
{
    QPalette palette = field->palette();
    palette.setColor(QPalette::PlaceholderText, QColor(to_qt(applied_theme().color("text_muted"))));
    palette.setColor(QPalette::Disabled, QPalette::PlaceholderText, Qt::transparent);
    field->setPalette(palette);
}

bool is_enter(const QKeyEvent& event)
{
    return (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) && !event.isAutoRepeat();
}

constexpr const char* OPENS_FIRST = "opens_first";

bool would_choose(const QKeyEvent& event)
{
    const bool moves = event.key() >= Qt::Key_Home && event.key() <= Qt::Key_PageDown;
    const bool types = !event.text().isEmpty() && event.text().front().isPrint();
    return moves || (types && !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier)));
}

// Its own, or that of the row in a list.
QString tool_tip_at(const QWidget& widget, const QPoint& place)
{
    const auto* list = qobject_cast<const QAbstractItemView*>(widget.parentWidget());
    return widget.toolTip().isEmpty() && list && list->viewport() == &widget
        ? list->indexAt(place).data(Qt::ToolTipRole).toString()
        : widget.toolTip();
}

class WidgetHabits final : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() == QEvent::Wheel && changes_by_wheel(watched)) {
            event->ignore();
            return true;
        }
        if (event->type() == QEvent::KeyPress && is_enter(*static_cast<QKeyEvent*>(event)))
            if (auto* button = qobject_cast<QPushButton*>(watched); button && button->hasFocus()) {
                button->click();
                return true;
            }
        if (event->type() == QEvent::KeyPress && watched->property(OPENS_FIRST).toBool()
            && would_choose(*static_cast<QKeyEvent*>(event))) {
            static_cast<QComboBox*>(watched)->showPopup();
            return true;
        }
        if (event->type() == QEvent::ToolTip && watched->isWidgetType()) {
            auto* widget = static_cast<QWidget*>(watched);
            const auto& help = *static_cast<QHelpEvent*>(event);
            if (const auto tip = tool_tip_at(*widget, help.pos()); !tip.isEmpty()) {
                show_tool_tip(help.globalPos(), tip, widget);
                return true;
            }
        }
        if (event->type() == QEvent::Show && has_placeholder(watched))
            set_placeholder_color(static_cast<QWidget*>(watched));
        if (event->type() == QEvent::Show && applied_theme().is_dark())
            if (const auto* widget = qobject_cast<QWidget*>(watched); widget && widget->isWindow())
                platform::use_dark_title_bar(widget->winId());
        return false;
    }
};

class SashThrottle final : public QObject {
public:
    SashThrottle(QObject* parent, int delay_ms) : QObject(parent), delay_ms_(delay_ms) { }

protected:
    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() != QEvent::MouseMove)
            return false;
        if (last_move_.isValid() && last_move_.elapsed() < delay_ms_)
            return true;
        last_move_.start();
        return false;
    }

private:
    int delay_ms_;
    QElapsedTimer last_move_;
};

}

void install_widget_habits()
{
    // A theme read again polishes the fields on the screen once more.
    for (auto* widget : QApplication::allWidgets())
        if (widget->isVisible() && has_placeholder(widget))
            set_placeholder_color(widget);
    static QObject* installed = nullptr;
    if (installed)
        return;
    installed = new WidgetHabits(qApp);
    QObject::connect(installed, &QObject::destroyed, [] { installed = nullptr; });
    qApp->installEventFilter(installed);
}

void open_before_choosing(QComboBox* list)
{
    list->setProperty(OPENS_FIRST, true);
}

void install_sash_throttle(QSplitter* splitter, int delay_ms)
{
    for (QObject* former :
        splitter->findChildren<QObject*>(QStringLiteral("sash_throttle"), Qt::FindDirectChildrenOnly))
        delete former;
    auto* throttle = new SashThrottle(splitter, delay_ms);
    throttle->setObjectName(QStringLiteral("sash_throttle"));
    for (int i = 1; i < splitter->count(); ++i)
        splitter->handle(i)->installEventFilter(throttle);
}

}
