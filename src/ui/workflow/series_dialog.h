#pragma once

#include "foundation/json.h"
#include "ui/workflow/series_form.h"

#include <QDialog>

class QLineEdit;

namespace orvedo::ui {

class AppContext;
class FormBinding;

// Makes a stored document the template of a recurring series, or changes how that comes again. What cannot be
// stored keeps the dialog open.
class SeriesDialog final : public QDialog {
public:
    // The document's row in the list.
    SeriesDialog(AppContext& app, Json document, QWidget* parent);

private:
    QWidget* build_fields();
    std::optional<Json> ask_for_end_of_former();
    void save();

    AppContext& app_;
    Json document_;
    std::optional<Json> stored_;
    SeriesForm form_;
    FormBinding* binding_;
};

}
