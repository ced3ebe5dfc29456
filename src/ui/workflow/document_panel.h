#pragma once

#include "ui/workflow/document_info.h"
#include "ui/workflow/links_view.h"

#include <QFrame>

class QGridLayout;

namespace orvedo::ui {

class AppContext;
class ArtifactPreviewPanel;
class AttachmentsView;
class InfoGrid;

// Beside the list: what can be done with the selected document, what is known of it and its papers.
class DocumentPanel final : public QFrame {
public:
    struct Actions {
        LinksView::Open open_linked;
        std::function<void()> attachments_changed;
    };

    DocumentPanel(AppContext& app, const Actions& actions, QWidget* parent = nullptr);

    // For the owner's buttons.
    QGridLayout* commands() { return commands_; }

    void clear() { show_info({.lines = {{"Dokument:", "Kein Dokument ausgewählt"}}}); }
    void show_info(DocumentInfo info);
    // Another document was chosen and is still being read: nothing may be attached to the former.
    void wait_for_info();
    void show_attachments();

private:
    // Drawing a PDF takes its time: only the one in sight.
    void load_visible();

    DocumentInfo info_;
    QGridLayout* commands_;
    ArtifactPreviewPanel* preview_;
    InfoGrid* details_;
    LinksView* linked_; // among the details
    LinksView* links_; // in their own tab
    AttachmentsView* attachments_;
};

}
