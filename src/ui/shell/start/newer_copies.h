#pragma once

class QWidget;

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::ui {

// After a lost database or a restored backup: asks what becomes of invoices that only their copies know as
// they were last. True when the database has changed.
bool offer_newer_copies(QWidget* window, sales::SalesRepository& repository);

}
