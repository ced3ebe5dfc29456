#pragma once

#include "finance/matching/bank_matching.h"

#include <QScrollArea>

class QVBoxLayout;

namespace orvedo::ui {

// What the program thinks a transaction settles: a card for each proposal, the best on top.
class ProposalCards final : public QScrollArea {
public:
    explicit ProposalCards(QWidget* parent = nullptr);

    std::function<void(const finance::MatchingProposal&)> on_take;
    std::function<void(const finance::MatchingProposal&)> on_look; // a click beside the button

    void show_proposals(const std::vector<finance::MatchingProposal>& proposals, const std::string& currency);
    void show_text(const QString& text);

private:
    void clear();

    QVBoxLayout* column_;
};

}
