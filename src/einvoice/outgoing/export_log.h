#pragma once

#include <fmt/format.h>
#include <string>

namespace orvedo::einvoice {

// The log of e-invoices that were written, for support: what was done with which file, never what an invoice
// says. The lines of one run carry its number. A log that cannot be written stops nothing.
class ExportLog {
public:
    ExportLog();

    template <class... Args>
    void info(fmt::format_string<Args...> format, Args&&... args)
    {
        write("INFO", fmt::format(format, std::forward<Args>(args)...));
    }
    template <class... Args>
    void warning(fmt::format_string<Args...> format, Args&&... args)
    {
        write("WARNING", fmt::format(format, std::forward<Args>(args)...));
    }
    template <class... Args>
    void error(fmt::format_string<Args...> format, Args&&... args)
    {
        write("ERROR", fmt::format(format, std::forward<Args>(args)...));
    }

private:
    void write(const char* level, const std::string& message) const;

    std::string run_id_;
};

}
