/*
 * Renders a single document described by a JSON job file. render_job_argument finds the file's
 * name among the arguments, and run_render_job reads the job, prepares its snapshot, renders the
 * PDF and reports on standard output. Exceptions from reading and rendering end up in that report
 * as its error text.
 */
#include "pdf/export/render_job.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/render/html_renderer.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"

#include <algorithm>
#include <cstdio>

namespace orvedo::pdf {

namespace {

constexpr int FAILED = 2;

Json read_job(const std::filesystem::path& path)
{
    const auto file = platform::read_file(path);
    if (!file.ok())
        throw std::runtime_error(file.error.empty() ? "render job file is missing" : file.error);
    // A blank file passes as an empty job and then fails in render for want of an output_path.
    if (trimmed(file.text).empty())
        return Json::object();
    const auto job = parse_json(file.text);
    if (!job)
        throw std::runtime_error("render job is no JSON");
    if (!job->is_object())
        throw std::runtime_error("render job payload must be a dict");
    return *job;
}

Json render(const std::string& job_file)
{
    const auto job = read_job(expand_path(job_file));
    const auto output = trimmed_at(job, "output_path");
    if (output.empty())
        throw std::runtime_error("output_path fehlt im render job payload");
    const RenderFolders folders{
        to_path(trimmed_at(job, "templates_dir")), to_path(trimmed_at(job, "css_dir"))};
    const auto& document = object_at(job, "snapshot");
    // The same road as from the editor; a dunning letter comes with everything it says.
    const auto prepared = text_at(document, "doc.type") == "DUNNING"
        ? document
        : prepare_for_rendering(document, sales::document_type(document));
    // A render that answers false leaves a result without an error text, yet still gives exit code
    // 2.
    const bool ok
        = render_pdf_from_snapshot(prepared, to_path(output), folders, trimmed_at(job, "pdf_variant"));
    return {{"ok", ok}, {"output_path", output}};
}

}

std::optional<std::string> render_job_argument(const std::vector<std::string>& arguments)
{
    const auto option = std::find(arguments.begin(), arguments.end(), RENDER_JOB_OPTION);
    if (option == arguments.end())
        return std::nullopt;
    // An option without a value gives an empty string, unlike a missing option; run_render_job
    // answers 2 for it.
    return option + 1 == arguments.end() ? std::string() : *(option + 1);
}

int run_render_job(const std::string& job_file)
{
    // Nothing is printed for a blank name.
    if (trimmed(job_file).empty())
        return FAILED;
    Json result;
    try {
        result = render(job_file);
    } catch (const std::exception& error) {
        result = {{"ok", false}, {"error", error.what()}};
    }
    std::puts(to_compact_json(result).c_str());
    return flag_at(result, "ok") ? 0 : FAILED;
}

}
