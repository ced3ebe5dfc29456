#pragma once

#include "ui/review/received_document.h"

#include <QListWidget>

namespace orvedo::ui {

// The invoices that came in last: each with its verdict, and below it what the validator says.
class LatestList final : public QListWidget {
public:
    LatestList();

    void show_entries(const std::vector<ReceivedEntry>& entries);
    static std::string id_of(const QListWidgetItem& item);
};

}
