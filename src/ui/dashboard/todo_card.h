#pragma once

#include "ui/dashboard/dashboard_figures.h"
#include "ui/widgets/look/controls.h"

#include <functional>

class QBoxLayout;

namespace orvedo::ui {

// The card "To-dos & nächste Schritte": a line for each check, then the series that are due.
class TodoCard final : public QFrame {
public:
    struct Actions {
        std::function<void(TodoTarget)> open;
        std::function<void()> show_series;
        std::function<void(long long series_id)> draft; // empty: nobody drafts documents of a series
        std::function<void(long long series_id)> skip;
    };
    explicit TodoCard(Actions actions, QWidget* parent = nullptr);

    void show_figures(const DashboardFigures& figures);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void fit_lines();
    void add_line(const QString& name, const QString& sign, const QString& title, const QString& details,
        const QString& count, std::function<void()> open);
    void add_series(const Json& series);

    Actions actions_;
    QVBoxLayout* column_;
    QWidget* lines_ = nullptr;
    QVBoxLayout* line_column_ = nullptr;
    std::vector<QBoxLayout*> todos_;
};

}
