#pragma once

#include "foundation/json.h"
#include "sales/related/document_papers.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/workflow/editor_integration.h"

#include <functional>

class QWidget;

namespace orvedo::ui {

// What the user does with the document that is selected in the list. Every refusal and failure is told to
// him.
class DocumentCommands {
public:
    // What the commands need of the view around them.
    struct View {
        std::function<Json()> state; // for the way back
        std::function<std::vector<Json>()> listed; // the rows in sight
        std::function<void()> reload; // the same document stays selected
        std::function<void()> show_attachments;
    };

    DocumentCommands(AppContext& app, QWidget* window, View view)
        : app_(app), window_(window), view_(std::move(view)), integration_(app)
    {
    }

    // The row of the list, or null.
    void select(Json row) { selected_ = std::move(row); }

    bool has_selection() const { return !selected_.is_null(); }
    bool is_invoice() const;
    bool is_series() const;
    bool can_edit() const;
    bool can_delete() const;
    // As they lie there now.
    sales::DocumentPapers papers() const;

    void start_offer();
    void convert_offer();
    void convert_confirmation();
    // Only drafts can be changed; of all others the editor makes PDFs and templates.
    void edit();
    void use_as_template();
    void link();
    void open_paper(sales::Paper paper);
    void show_folder();
    void create_pdf();
    void hand_over(EInvoiceView form);
    void show_in_finance();
    void manage_attachments() { view_.show_attachments(); }
    void mark_as_series();
    void draft_next();
    void remove();

private:
    std::string at(std::string_view key) const;
    bool ask_for_selection(const QString& title, const QString& text) const;
    void convert(const char* source_type, const char* target_type, const QString& advice);
    std::optional<Json> load() const;

    AppContext& app_;
    QWidget* window_;
    View view_;
    DocumentEditorIntegration integration_;
    Json selected_;
};

}
