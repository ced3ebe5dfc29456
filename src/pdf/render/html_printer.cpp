/*
 * Pipes finished HTML through an external weasyprint process and stores the PDF it returns. The
 * HTML goes in on the child's input and the PDF comes back in memory, so the output path is
 * touched only by the last step. A missing program, a failed start, a timeout and an empty result
 * each end in HtmlPrintError before that.
 */
#include "pdf/render/html_printer.h"

#include "foundation/hash.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "pdf/render/copied_text.h"
#include "platform/file.h"
#include "platform/process.h"

namespace orvedo::pdf {

namespace {

// A letter brings everything with it: what a template names on the network is not fetched.
constexpr const char* NO_PROXY_THERE = "http://127.0.0.1:1";

constexpr std::chrono::seconds TIME_LIMIT{180};

}

std::filesystem::path find_html_printer()
{
    std::error_code error;
    // A copy shipped with the program goes before an installed one; the search for installed
    // programs is the last resort.
    for (const auto* shipped : {"runtime/weasyprint", "runtime/weasyprint.exe"})
        if (const auto path = get_resource_path(shipped); std::filesystem::is_regular_file(path, error))
            return path;
    return platform::find_program("weasyprint").value_or(std::filesystem::path());
}

void print_html(const HtmlPrintJob& job, const std::filesystem::path& output)
{
    const auto program = find_html_printer();
    if (program.empty())
        throw HtmlPrintError("weasyprint is not installed");

    platform::ChildProcess child;
    child.arguments = {from_path(program), "--quiet", "--encoding", "utf-8"};
    // The slash marks the base as a folder, so relative names are resolved inside it and not
    // beside it.
    child.arguments.insert(child.arguments.end(), {"--base-url", from_path(job.base_folder) + "/"});
    for (const auto& sheet : job.style_sheets)
        child.arguments.insert(child.arguments.end(), {"--stylesheet", sheet});
    // PDF/A files must carry an identifier.
    if (!job.pdf_variant.empty())
        child.arguments.insert(child.arguments.end(),
            {"--pdf-variant", job.pdf_variant, "--pdf-identifier", to_hex(random_bytes(16))});
    // The dashes stand for standard input and output, which is why the PDF is found in
    // `result.output`.
    child.arguments.insert(child.arguments.end(), {"-", "-"});
    for (const auto* variable : {"http_proxy", "https_proxy", "ftp_proxy"})
        child.environment[variable] = NO_PROXY_THERE;
    // An inherited exception list would let its hosts bypass the dead proxy.
    child.environment["no_proxy"] = "";
    child.input = as_copied(job.html);
    child.time_limit = TIME_LIMIT;

    const auto result = platform::run_child(child);
    if (!result.started)
        throw HtmlPrintError(result.start_error);
    if (result.timed_out)
        throw HtmlPrintError("the HTML printer took too long");
    // An exit without error but also without output counts as a failure too.
    if (!result.succeeded() || result.output.empty())
        throw HtmlPrintError(result.errors.empty() ? "the HTML printer wrote nothing" : result.errors);
    platform::write_file_atomic(output, result.output); // knows why a file cannot be written
}

}
