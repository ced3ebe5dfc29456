#pragma once

#include "ui/workflow/document_info.h"

#include <QFrame>

class QHBoxLayout;

namespace orvedo::ui {

class ArtifactPreviewPanel;
class InfoGrid;

// Beside the list: what can be done with the selected document, what is known of it and its papers.
class DocumentPanel final : public QFrame {
public:
    explicit DocumentPanel(QWidget* parent = nullptr);

    // For the owner's buttons.
    QHBoxLayout* commands() { return commands_; }

    void clear();
    void show_info(const DocumentInfo& info);

private:
    QHBoxLayout* commands_;
    ArtifactPreviewPanel* preview_;
    InfoGrid* details_;
};

}
