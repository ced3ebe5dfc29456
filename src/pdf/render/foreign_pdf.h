#pragma once

#include <filesystem>
#include <functional>
#include <qpdf/QPDF.hh>

namespace orvedo::pdf {

// A PDF from outside with all its objects. Repairing a small damaged one can take hours: reading is given up
// after a time, and at once when cancelled. Throws then, and when the file is no PDF.
class ForeignPdf {
public:
    explicit ForeignPdf(const std::filesystem::path& path, std::function<bool()> cancelled = {});

    QPDF& document() { return document_; }

private:
    QPDF document_;
};

}
