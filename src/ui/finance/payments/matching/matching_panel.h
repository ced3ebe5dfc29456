#pragma once

#include "ui/finance/payments/feed/document_preview.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/info_line.h"

class QAction;

namespace orvedo::ui {

class InfoGrid;
class ProposalCards;

// The right side of "Abgleich": what the selected payment and document are, and what can be done with them.
class MatchingPanel final : public Card {
public:
    explicit MatchingPanel(QWidget* parent = nullptr);

    // What the user asks for.
    struct Commands {
        std::function<void()> link_all;
        std::function<void()> link_part;
        std::function<void()> unlink;
        std::function<void()> edit_document;
        std::function<void()> assign_vendor;
        std::function<void()> create_vendor;
        std::function<void()> complete_vendor;
    };
    Commands commands;

    struct Allowed {
        bool link = false;
        bool unlink = false;
        bool receipt = false; // a received document is selected
        bool create_vendor = false;
        bool complete_vendor = false;
    };
    void allow(const Allowed& allowed);

    void show_context(const QString& text); // why the view shows what it shows
    void show_open_amount(const QString& text);
    void show_links(const QString& text);
    // Under "Rechnung/Beleg-Info:"; the note stands below the lines.
    void show_document(const std::vector<InfoLine>& lines, const QString& note);
    void show_document_preview(const PreviewSource& source);
    void show_details();
    // Shows the proposals when the user has opened those of another payment; false when he has not.
    bool stays_with_proposals();

    ProposalCards& proposals() { return *proposals_; }

private:
    QWidget* build_commands();
    void build_details();
    QPushButton* add(QLayout* row, QPushButton* button, std::function<void()> Commands::*command);

    QLabel* context_;
    QPushButton* link_all_;
    QPushButton* link_part_;
    QLabel* open_amount_;
    QPushButton* edit_document_;
    QPushButton* vendor_;
    QAction* create_vendor_;
    QAction* complete_vendor_;
    ArtifactPreviewPanel* preview_;
    ProposalCards* proposals_;
    bool goes_through_proposals_ = false;
    QLabel* links_;
    QPushButton* unlink_;
    InfoGrid* document_;
    QLabel* note_;
};

}
