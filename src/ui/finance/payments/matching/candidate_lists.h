#pragma once

#include "ui/finance/payments/matching/matching_rows.h"

#include <QStackedWidget>

class QTabBar;

namespace orvedo::ui {

class DocumentListView;

// "Kandidaten manuell suchen": the documents that a transaction may settle, one list for invoices that went
// out and one for receipts.
class CandidateLists final : public QStackedWidget {
public:
    explicit CandidateLists(QWidget* parent = nullptr);

    std::function<void(const Json& document)> on_select; // null when the selection is gone

    void show_candidates(std::vector<Json> invoices, std::vector<Json> receipts);
    // Offers what fits that transaction.
    void seek_for(SoughtFor transaction);

    void show_list(const std::string& target_type);
    // Also when search hides it; false when it is no candidate.
    bool select(const std::string& target_type, const std::string& id, const std::string& number = {});
    void clear_selection();
    // As each list does it.
    void set_choices_aside();
    void take_choices_back();

    std::vector<DocumentListView*> lists() const { return {lists_, lists_ + 2}; }

private:
    enum List { INVOICES, RECEIPTS };
    void show_list(int list);
    void report(const std::vector<Json>& rows);

    QTabBar* bar_;
    DocumentListView* lists_[2];
    SoughtFor transaction_;
};

}
