/*
 * Copies the validator of a bundle, with its rules and resources, into the artefacts folder and
 * later finds that copy again. The set is first built in a work folder and then exchanged with the
 * former one by rename, so a failed copy leaves the former set in place. A manifest written with
 * the set carries the digest of the copied jar. Looking the set up compares the jar with that
 * digest and refuses one that has changed.
 */
#include "einvoice/bundles/validator_set.h"

#include "foundation/files/archive.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;
using Say = std::function<void(const std::string&)>;

constexpr const char* FOLDER = "validator";
constexpr const char* MANIFEST = "validator_manifest.json";
constexpr const char* SCENARIOS = "scenarios.xml";

// Tries the known places first. Failing that it takes the largest jar whose name contains
// "validat" or "kosit": of two such jars with 2 MB and 30 MB the second is chosen.
std::optional<fs::path> find_validator_jar(const BundleFiles& bundle)
{
    if (auto known = bundle.first_of({"validator/validationtool-1.5.0-standalone.jar",
            "validator/validator.jar", "validationtool-1.5.0-standalone.jar"}))
        return known;
    std::optional<fs::path> largest;
    std::uintmax_t size = 0;
    for (const auto& name : bundle.names()) {
        const auto file = to_lower(file_name_of(name));
        const bool is_named
            = file.find("validat") != std::string::npos || file.find("kosit") != std::string::npos;
        if (!file.ends_with(".jar") || !is_named)
            continue;
        // The first candidate is accepted whatever its size, and among equals the earlier one
        // stays.
        if (const auto bytes = fs::file_size(bundle.path(name)); !largest || bytes > size) {
            largest = bundle.path(name);
            size = bytes;
        }
    }
    return largest;
}

std::optional<fs::path> find_scenarios_dir(const BundleFiles& bundle, const std::optional<fs::path>& jar_dir)
{
    if (jar_dir)
        for (const auto& folder : {*jar_dir, *jar_dir / "scenarios", jar_dir->parent_path() / "scenarios"})
            if (is_file(folder / SCENARIOS))
                return folder;
    const auto file = bundle.find(SCENARIOS);
    return file ? std::optional(file->parent_path()) : std::nullopt;
}

// Looks near the jar first and in the bundle's root last. No result is acceptable here: the set is
// then built without resources.
std::optional<fs::path> find_resources(
    const fs::path& bundle, const fs::path& jar_dir, const fs::path& scenarios)
{
    for (const auto& folder : {jar_dir, scenarios, scenarios.parent_path(), bundle})
        if (fs::is_directory(folder / "resources"))
            return folder / "resources";
    return std::nullopt;
}

std::string local_time()
{
    // The first 19 characters of an ISO time end with the seconds, which drops fractions and zone;
    // index 10 is the "T" between date and time.
    auto text = local_now_iso().substr(0, 19);
    text[10] = ' ';
    return text;
}

struct Sources {
    fs::path jar;
    fs::path scenarios;
    std::optional<fs::path> resources;
};

// The jar comes first because the search for the scenarios starts from its folder. Without either
// of them there is no set, so the log gets an English line and the caller a German exception.
Sources find_sources(const BundleFiles& bundle, const Say& say)
{
    const auto jar = find_validator_jar(bundle);
    if (!jar) {
        say("Could not find Validator JAR in active bundle.");
        throw ValidatorError("In diesem Bundle fehlt der amtliche Validator.");
    }
    const auto scenarios = find_scenarios_dir(bundle, jar->parent_path());
    if (!scenarios) {
        say("Could not find scenarios.xml in active bundle.");
        throw ValidatorError("In diesem Bundle fehlen die Prüfregeln (scenarios.xml).");
    }
    say("Found JAR: " + from_path(*jar));
    say("Found Scenarios: " + from_path(*scenarios));
    auto resources = find_resources(bundle.root(), jar->parent_path(), *scenarios);
    say(resources
            ? "Found Resources: " + from_path(*resources)
            : "No explicit 'resources' folder found. Validator might still work if resources are embedded or "
              "not needed.");
    return {*jar, *scenarios, std::move(resources)};
}

// The materialized paths name the final folder although the files still lie in the work folder
// when this is written; the later rename makes them true.
Json describe(const Sources& sources, const std::string& bundle_id, const fs::path& target)
{
    return {{"generated_at", local_time()}, {"bundle_id", bundle_id},
        {"source_paths",
            {{"jar", from_path(sources.jar)}, {"scenarios", from_path(sources.scenarios)},
                {"resources", sources.resources ? Json(from_path(*sources.resources)) : Json()}}},
        {"materialized_paths",
            {{"jar", from_path(target / "bin" / sources.jar.filename())},
                {"scenarios", from_path(target / "scenarios")},
                {"resources", sources.resources ? Json(from_path(target / "resources")) : Json()}}}};
}

void copy_set(const Sources& sources, Json manifest, const fs::path& work)
{
    // An earlier run may have left its work folder behind, and its files must not mix with the new
    // set.
    remove_tree(work);
    const auto jar = work / "bin" / sources.jar.filename();
    fs::create_directories(jar.parent_path());
    platform::copy_file_with_time(sources.jar, jar);
    platform::copy_folder(sources.scenarios, work / "scenarios");
    if (sources.resources)
        platform::copy_folder(*sources.resources, work / "resources");
    // Taken from the copy, because that is the file find_validator_set will hash. If it cannot be
    // read the digest is empty, and the lookup will refuse the jar.
    manifest["jar_sha256"] = sha256_file(jar).value_or("");
    // Written last, so a folder that has a manifest also has its files.
    platform::write_file_atomic(work / MANIFEST, manifest.dump(2, ' ', true));
}

// A program that runs cannot be moved on Windows: then the former set stays whole.
void put_in_place(const fs::path& work, const fs::path& target, const fs::path& former)
{
    std::error_code error;
    // On the first activation there is no set to move aside, and the work folder goes straight to
    // its place.
    if (fs::exists(target)) {
        try {
            // The name must be free before the current set can move there. If an old program still
            // holds its files, it stops here with the current set untouched.
            remove_tree(former);
        } catch (const std::exception&) {
            throw ValidatorError(
                "Ein früherer Validator wird noch benutzt und konnte nicht entfernt werden.");
        }
        platform::rename_path(target, former, error);
        if (error)
            throw ValidatorError("Der bisherige Validator wird gerade benutzt und bleibt in Kraft: "
                + describe_system_error(error));
    }
    platform::rename_path(work, target, error);
    // Brings the former set back. The result is ignored because there may be no former set, and
    // the first error is the one to report.
    if (error) {
        std::error_code ignored;
        platform::rename_path(former, target, ignored);
        throw ValidatorError(
            "Der Validator konnte nicht eingerichtet werden: " + describe_system_error(error));
    }
}

}

// Describes the jar inside the bundle without copying it. A jar that cannot be hashed is treated
// like a missing one.
std::optional<ValidatorProgram> find_validator_program(const BundleFiles& bundle)
{
    const auto jar = find_validator_jar(bundle);
    const auto digest = jar ? sha256_file(*jar) : std::nullopt;
    return digest ? std::optional(ValidatorProgram{*jar, *digest}) : std::nullopt;
}

void materialize_validator(const BundleFiles& bundle, const fs::path& artefacts, const Say& say)
{
    const auto target = artefacts / FOLDER;
    const auto id = from_path(bundle.root().filename());
    say(fmt::format("Materializing validator for bundle '{}' to: {}", id, from_path(target)));
    const auto sources = find_sources(bundle, say);
    // Work, target and former folder share one parent, so the exchange needs renames and no second
    // copy.
    const auto work = artefacts / "_temp_validator";
    try {
        copy_set(sources, describe(sources, id, target), work);
    } catch (const std::exception& error) {
        // With an error code the clean-up cannot throw and hide the reason for the failed copy.
        std::error_code ignored;
        fs::remove_all(work, ignored); // the disk may be full
        throw ValidatorError("Der Validator konnte nicht kopiert werden: " + describe_error(error));
    }
    const auto former = artefacts / "_old_validator";
    put_in_place(work, target, former);
    // The new set is already in force, so a former one that cannot be removed is merely reported.
    // The next run tries again before it exchanges the sets.
    try {
        remove_tree(former);
    } catch (const std::exception& left) {
        say(std::string("Former validator not removed: ") + left.what());
    }
    say("Validator materialization complete.");
}

// Returns nothing when the set is absent or incomplete, but throws when the jar differs from its
// digest, so callers can tell a missing validator from a changed one. The jar is hashed on each
// call that gets that far.
std::optional<ValidatorSet> find_validator_set(const fs::path& artefacts)
{
    const auto folder = artefacts / FOLDER;
    const auto manifest = read_json_file(folder / MANIFEST);
    if (!manifest.ok())
        return std::nullopt;
    // Takes just the file name from the stored path and looks for it under the given folder, so
    // the set is still found after the artefacts have moved.
    const auto name = to_path(text_at(manifest.value, "materialized_paths.jar")).filename();
    ValidatorSet set{folder, folder / "bin" / name, folder / "scenarios" / SCENARIOS};
    // Without a name the jar's path would be the bin folder itself.
    if (name.empty() || !is_file(set.jar) || !is_file(set.scenarios))
        return std::nullopt;
    if (sha256_file(set.jar) != text_at(manifest.value, "jar_sha256"))
        throw ValidatorError(
            "Das Prüfprogramm wurde nach der Aktivierung des Bundles verändert und wird nicht "
            "gestartet: "
            + from_path(set.jar));
    return set;
}

}
