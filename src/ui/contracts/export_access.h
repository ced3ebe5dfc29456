#pragma once

#include "foundation/period.h"

class QWidget;

namespace orvedo::ui {

// The lists of contacts that the export writes.
enum class ContactExport {
    customers_reduced_csv,
    customers_full_csv,
    customers_full_xlsx,
    vendors_reduced_csv,
    vendors_full_csv,
    vendors_full_xlsx,
};

enum class ExportEnd { written, cancelled, failed };

// What others ask of the tab "Export"; its widget implements it. Every failure is told to the user.
class ExportAccess {
public:
    static constexpr const char* MISSING = "Export-Tab ist nicht verfügbar.";

    virtual ~ExportAccess() = default;

    // Asks where to and writes the list.
    virtual void export_contacts(ContactExport which) = 0;
    virtual void open_document_package() = 0;
    // The package for the tax adviser, for the wizard that closes a period.
    virtual ExportEnd make_adviser_package(const Period& period, QWidget* parent) = 0;
};

}
