#pragma once

#include "foundation/json.h"
#include "ui/workflow/editor_integration.h"

class QWidget;

namespace orvedo::ui {

// What the user does with the document that is selected in the list. Every refusal and failure is told to
// him.
class DocumentCommands {
public:
    DocumentCommands(AppContext& app, QWidget* window) : app_(app), window_(window), integration_(app) { }

    // The row of the list, or null.
    void select(Json row) { selected_ = std::move(row); }

    bool can_edit() const;
    bool can_delete() const;
    bool has_pdf() const;

    void start_offer();
    void convert_offer();
    void convert_confirmation();
    // Only drafts can be changed; of all others the editor makes PDFs and templates.
    void edit();
    void use_as_template();
    // Opens the stored PDF; the editor makes one when there is none yet.
    void show_pdf();
    void create_pdf();
    void remove();

private:
    std::string at(std::string_view key) const;
    bool ask_for_selection(const QString& title, const QString& text) const;
    void convert(const char* source_type, const char* target_type, const QString& advice);
    std::optional<Json> load() const;

    AppContext& app_;
    QWidget* window_;
    DocumentEditorIntegration integration_;
    Json selected_;
};

}
