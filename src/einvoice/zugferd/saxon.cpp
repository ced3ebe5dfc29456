/*
 * Starts Saxon in a Java process to apply an XSLT 2.0 style sheet to an XML file. run_xslt2
 * collects the class path, then the Java command, and hands both to JobRunner; if either is
 * missing it returns an error code without starting anything. saxon_problem lets a caller ask
 * beforehand. Nothing is remembered between calls, so the folders are searched each time.
 */
#include "einvoice/zugferd/saxon.h"

#include "foundation/paths.h"
#include "foundation/program/java.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/process.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr size_t KEPT_OUTPUT = 6000;
constexpr const char* FOLDERS[] = {"app/resources/saxon", "resources/saxon", "_internal/app/resources/saxon"};
constexpr const char* COMPLETE_JAR = "validator-1.6.0-standalone.jar"; // holds Saxon and all it needs

bool is_saxon(const fs::path& jar)
{
    return to_lower(from_path(jar.filename())).find("saxon") != std::string::npos;
}

// Saxon itself first; empty when it is missing.
std::vector<std::string> find_jars()
{
    // The first folder that exists decides, even if it holds no Saxon; the ones after it are then
    // not looked at.
    for (const auto* name : FOLDERS) {
        const auto folder = get_resource_path(name);
        if (!fs::is_directory(folder))
            continue;
        // Stands alone on the class path, without the other jars of the folder.
        if (is_file(folder / COMPLETE_JAR))
            return {from_path(folder / COMPLETE_JAR)};
        std::vector<fs::path> jars;
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            if (to_lower(from_path(entry.path().extension())) == ".jar")
                jars.push_back(entry.path());
        std::ranges::sort(jars, {}, [](const fs::path& jar) {
            // false sorts before true, hence the negation: "saxon-he.jar" comes before
            // "resolver.jar".
            return std::pair(!is_saxon(jar), to_lower(from_path(jar.filename())));
        });
        std::vector<std::string> paths;
        // After the sort a look at the front is enough: if that is not Saxon, none is, and the
        // other jars are of no use alone.
        if (!jars.empty() && is_saxon(jars.front()))
            std::ranges::transform(jars, std::back_inserter(paths), from_path);
        return paths;
    }
    return {};
}

}

JobResult run_xslt2(const SaxonRun& run)
{
    const auto jars = find_jars();
    if (jars.empty())
        return {.stderr_text = "Saxon resource jars not found under app/resources/saxon.",
            .error = SAXON_MISSING};
    auto command = java_command();
    if (command.empty())
        return {.error = JAVA_MISSING};
    // Comes after both checks, so a missing Java or Saxon leaves no empty folder behind.
    fs::create_directories(run.output.parent_path());

    // Style sheets may not start programs or write files of their own.
    command.insert(command.end(),
        {"-cp", join(jars, platform::PATH_LIST_SEPARATOR), "net.sf.saxon.Transform", "-ext:off",
            "-s:" + from_path(run.xml), "-xsl:" + from_path(run.style_sheet), "-o:" + from_path(run.output)});
    // Saxon takes name=value pairs as parameters of the style sheet, and they must follow its
    // options.
    for (const auto& [name, value] : run.parameters)
        command.push_back(name + "=" + value);
    // The process starts in the style sheet's folder, so the paths in `run` should be absolute: a
    // relative one would mean another place to Java than to create_directories above.
    return JobRunner(KEPT_OUTPUT)
        .run({.command = std::move(command),
            .timeout = run.time_limit,
            .cancelled = run.cancelled,
            .working_folder = run.style_sheet.parent_path(),
            .environment = run.environment,
            .versions = {{"component", "saxon_runner"}},
            .hashes
            = {{"xml_in", from_path(run.xml.filename())}, {"xsl", from_path(run.style_sheet.filename())}}});
}

std::string saxon_problem()
{
    if (!platform::find_program("java"))
        return "Java wurde nicht gefunden. Bitte eine Java-Laufzeit installieren und Orvedo neu starten.";
    return find_jars().empty() ? "Saxon fehlt in den Programmdateien. Bitte Orvedo neu installieren." : "";
}

}
