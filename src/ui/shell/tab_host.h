#pragma once

#include "ui/contracts/app_context.h"

#include <QWidget>
#include <functional>
#include <map>

class QStackedWidget;
class QTabBar;

namespace orvedo::ui {

// Builds the content of a main tab; the tab host places it. A tab that cannot be built throws.
using TabFactory = std::function<QWidget*(AppContext& app, QWidget* parent)>;
// By the label of the tab. A tab without a factory stands as a quiet page that says what it is for.
using TabFactories = std::map<QString, TabFactory>;

struct MainTab;

// The bar of main tabs and the page below it.
class TabHost final : public QWidget {
    Q_OBJECT

public:
    explicit TabHost(QWidget* parent = nullptr);

    // Builds every tab, each in its turn. Throws when a required one fails; another stays empty and says so.
    void build(AppContext& app, const TabFactories& factories);

    QString current() const;
    // False when no tab carries that label, which may be one of the former names.
    bool select(const QString& label);
    bool select(const QWidget& tab);
    // The tab beside the current one; after the last comes the first.
    void select_neighbour(int step);
    QWidget* widget(const QString& label) const;
    std::vector<QWidget*> all() const;

    // Stands above every page; an empty text takes it away.
    void show_notice(const QString& text);

signals:
    void current_changed(const QString& label);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    int index_of(const QString& label) const;
    void place(const MainTab& tab, QWidget* content);
    QWidget* build_tab(const MainTab& tab, AppContext& app, const TabFactories& factories);

    void set_tight(bool tight);

    QTabBar* bar_;
    int comfortable_width_ = 0; // of the bar with all its labels
    QWidget* notice_;
    QStackedWidget* pages_;
    std::map<QString, QWidget*> widgets_;
};

}
