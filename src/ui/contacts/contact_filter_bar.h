#pragma once

#include "ui/contacts/saved_views.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"

class QCheckBox;
class QLineEdit;

namespace orvedo::ui {

// The controls above the list. They show a view and change it; which one it is and what follows is the tab's
// business.
class ContactFilterBar final : public QFrame {
    Q_OBJECT

public:
    explicit ContactFilterBar(ContactsSavedView& view, QWidget* parent = nullptr);

    void show_view() { binding_.show_record(); }
    void show_view_names(const std::vector<std::string>& names, const std::string& current);
    // Filters and sorting by figures work only once there are any.
    void set_figures_known(bool known);

signals:
    void changed();
    void reload_wanted();
    void view_chosen(const QString& name);
    void save_wanted();
    void rename_wanted();
    void delete_wanted();

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* make_search_group();
    QWidget* make_finance_group();
    QWidget* make_view_group();
    QWidget* make_sort_group();
    QCheckBox* make_check(const char* name, const char* fallback, bool& field);

    ContactsSavedView& view_;
    FormBinding binding_;
    QComboBox* views_;
    std::vector<QWidget*> finance_controls_;
    QGridLayout* grid_;
    QWidget* finance_;
    QWidget* view_group_;
};

}
