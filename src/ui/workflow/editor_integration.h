#pragma once

#include <QString>

namespace orvedo::ui {

class AppContext;

// What the tab "Workflow" starts in the document editor. Unsaved work there is asked about first, and the
// user is told of every refusal.
class DocumentEditorIntegration {
public:
    explicit DocumentEditorIntegration(AppContext& app) : app_(app) { }

    // False when the document was not opened.
    bool open_new_document(const QString& doc_type);
    // The next document of the same job: the stored source stays as it is, the new one waits in the editor to
    // be saved. Types are "OFFER", "OC" and "INVOICE".
    bool create_from_template_with_status_validation(
        const QString& source_type, const QString& source_id, const QString& target_type);

private:
    AppContext& app_;
};

}
