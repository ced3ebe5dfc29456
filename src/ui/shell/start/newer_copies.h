#pragma once

#include "foundation/json.h"

#include <functional>
#include <memory>
#include <vector>

class QWidget;

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::ui {

// After a lost database or a restored backup: asks what becomes of documents that only their copies know as
// they were last, and tells what else is missing. True when the database may have changed.
bool offer_newer_copies(QWidget* window, sales::SalesRepository& repository);

// The same for the invoices that a team's database has lost. `store_for_writing` answers nothing while the
// user may not write there.
using StoreForWriting = std::function<std::shared_ptr<sales::SalesRepository>()>;
bool offer_lost_invoices(QWidget* window, const sales::SalesRepository& repository,
    const std::vector<Json>& lost, const StoreForWriting& store_for_writing);

}
