#pragma once

#include "ui/contracts/app_context.h"
#include "ui/shell/write_rules.h"

namespace orvedo::ui {

// What the window does with the document editor on behalf of other tabs. Every failure is told to the user.
class DocumentActions {
public:
    DocumentActions(AppContext& app, QWidget* window) : app_(app), window_(window) { }

    bool has_unsaved_changes() const;
    bool confirm_discard(const QString& action_name) const;
    // Before the program ends. Where nothing can be stored, what is typed may wait on this PC.
    bool confirm_end(const std::optional<WriteRefusal>& refusal) const;
    // The same when nobody is there to answer: what is typed waits.
    void end_unasked() const;

    void start_new(const QString& doc_type, bool confirm_discard);
    bool load_snapshot(const Json& snapshot);
    // A stored document, or an empty one when neither id nor snapshot is given.
    bool open(
        const QString& doc_type, const QString& doc_id, Json snapshot = {}, bool confirm_discard = true);
    void add_position();
    void make_pdf();

private:
    AppContext& app_;
    QWidget* window_;
};

}
