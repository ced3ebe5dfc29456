#pragma once

#include "foundation/json.h"

#include <QDialog>

class QComboBox;

namespace orvedo::ui {

class AppContext;
class DocumentListView;

// Links the selected document to another one of the list. What cannot be stored keeps the dialog open.
class LinkDialog final : public QDialog {
public:
    // Rows of the list; the targets must not hold the source.
    LinkDialog(AppContext& app, Json source, std::vector<Json> targets, QWidget* parent);

private:
    void link();

    AppContext& app_;
    Json source_;
    DocumentListView* targets_;
    QComboBox* type_;
};

}
