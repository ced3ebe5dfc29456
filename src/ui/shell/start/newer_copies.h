#pragma once

class QWidget;

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::ui {

// After a lost database or a restored backup: asks what becomes of documents that only their copies know as
// they were last, and tells what else is missing. True when the database may have changed.
bool offer_newer_copies(QWidget* window, sales::SalesRepository& repository);

}
