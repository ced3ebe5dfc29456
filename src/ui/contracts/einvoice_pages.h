#pragma once

#include "ui/contracts/einvoice_access.h"

#include <functional>
#include <map>
#include <string>

class QWidget;

namespace orvedo::ui {

class AppContext;

// The pages that other folders build for the tab "E-Rechnung". A view without a page says that it is missing.
using EInvoicePages = std::map<EInvoiceView, std::function<QWidget*(AppContext&)>>;

// A page of received invoices; its widget implements it.
class ReceivedPage {
public:
    virtual ~ReceivedPage() = default;
    // False when there is no such document.
    virtual bool open_document(const std::string& incoming_id) = 0;
};

// A page that checks files; its widget implements it.
class ValidatorPage {
public:
    virtual ~ValidatorPage() = default;
    virtual void open_file(const std::filesystem::path& file, bool start) = 0;
    // Results of checks that have run elsewhere.
    virtual void show_check(const std::filesystem::path& file, const einvoice::FileCheck& check) = 0;
    virtual void show_findings(const einvoice::ZugferdFindings& /*findings*/) { }
};

}
