/*
 * Turns a ZUGFeRD information package into a profile pack. build checks the input, unpacks it into
 * a work folder and finds the package's root; PackageReader selects and describes the files;
 * PackWriter collects the entries with their digests and writes them at the end. Files are read
 * again at that point, so the work folder must last until write_pack has returned.
 * build_from_infopaket_zip wraps all this in events and gives other standard exceptions the form
 * of a PackError.
 */
#include "einvoice/zugferd/pack_builder.h"

#include "einvoice/zugferd/publication.h"
#include "foundation/files/archive.h"
#include "foundation/files/work_folder.h"
#include "foundation/files/xml.h"
#include "foundation/files/zip_writer.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr const char* PAYLOAD = "payload/";
// This folder is carried whole. Its name lacks "factur-x", so it is not read as a profile.
constexpr const char* COMPLETE_CII = "Schema/5. CII D22B XSD/";

// The token is looked for in folder names, the name goes into the descriptor, and the guideline is
// the id that invoices of the profile state.
struct ProfileKind {
    std::string_view token;
    const char* name;
    const char* guideline;
};

// In the order in which folders are read and profiles are written.
constexpr ProfileKind PROFILES[] = {
    {"MINIMUM", "MINIMUM", "urn:factur-x.eu:1p0:minimum"},
    {"BASICWL", "BASIC WL", "urn:factur-x.eu:1p0:basicwl"},
    {"BASIC", "BASIC", "urn:cen.eu:en16931:2017#compliant#urn:factur-x.eu:1p0:basic"},
    {"EN16931", "EN16931", "urn:cen.eu:en16931:2017"},
    {"EXTENDED", "EXTENDED", "urn:cen.eu:en16931:2017#conformant#urn:factur-x.eu:1p0:extended"},
};

// The profile that a folder's name such as "3_Factur-X_1.08_EN16931" stands for.
const ProfileKind* kind_of(const std::string& folder)
{
    // The example gives the words 3, FACTUR, X, 1.08 and EN16931. Whole words are compared, so
    // BASIC does not match inside BASICWL.
    const auto words = split(replace_all(replace_all(to_upper(folder), "-", "_"), " ", "_"), "_");
    for (const auto& kind : PROFILES)
        if (std::ranges::find(words, kind.token) != words.end())
            return &kind;
    // Catches a BASICWL that is joined to other letters; a null result means that the folder's
    // name tells no profile.
    return to_upper(folder).find("BASICWL") != std::string::npos ? &PROFILES[1] : nullptr;
}

std::string file_name(const std::string& path)
{
    // Without a slash rfind gives npos, and adding one wraps to 0, so the whole name is returned.
    return path.substr(path.rfind('/') + 1);
}

// Parts of a schema have longer names, which say what they define.
std::string main_file(const std::vector<std::string>& names)
{
    // Smaller is better: first names without "_urn_", then shorter ones, then by alphabet, so that
    // the choice does not depend on the order of the list.
    const auto rank = [](const std::string& name) {
        const auto file = to_lower(file_name(name));
        return std::tuple(file.find("_urn_") != std::string::npos, file.size(), file);
    };
    const auto found = std::ranges::min_element(names, {}, rank);
    return found == names.end() ? std::string() : *found;
}

std::string entry_name(const std::string& name)
{
    // An absent file stays an empty string in the descriptor instead of a bare "payload/".
    return name.empty() ? name : PAYLOAD + name;
}

Json entry_names(std::vector<std::string> names, const std::string& without = {})
{
    // Takes the entry point out of its own dependencies. Sorting keeps the descriptor independent
    // of the order in which the files were found.
    std::erase(names, without);
    std::ranges::sort(names);
    auto entries = Json::array();
    for (const auto& name : names)
        entries.push_back(entry_name(name));
    return entries;
}

// Selects the files of a package that a pack carries, and describes them.
class PackageReader {
public:
    // The whole selection happens here, so an object that exists has at least one profile. Each
    // check has its own error code, from the missing folder to folders that yield nothing.
    explicit PackageReader(const fs::path& root) : root_(root), names_(files_below(root))
    {
        if (!fs::is_directory(root / "Schema"))
            throw PackError("infopaket_schema_dir_missing");
        std::set<std::string> folders;
        // More than two parts means that a file lies inside the folder. The set names each folder
        // once and in sorted order, which is also the order of the profiles.
        for (const auto& name : names_)
            if (const auto parts = split(name, "/"); parts.size() > 2 && parts[0] == "Schema"
                && to_lower(parts[1]).find("factur-x") != std::string::npos)
                folders.insert(parts[1]);
        if (folders.empty())
            throw PackError("infopaket_profile_dirs_missing");
        for (const auto& folder : folders)
            read_profile(folder);
        if (profiles_.empty())
            throw PackError("infopaket_profiles_unresolved");
        for (const auto& name : names_)
            if (name.starts_with(COMPLETE_CII))
                payload_.insert(name);
    }

    // Names relative to the package's root, without the "payload/" that entry_name puts before
    // them.
    const std::set<std::string>& payload() const { return payload_; }
    const Json& profiles() const { return profiles_; }
    const std::set<std::string>& namespaces() const { return namespaces_; }

    // Licences and notices of the package's makers.
    std::vector<std::string> legal_texts() const
    {
        static const std::regex LEGAL("(notice|copying|license)(\\.txt)?", std::regex::icase);
        std::vector<std::string> found;
        // Looks at the file's name alone, so legal texts are found in any folder of the package.
        for (const auto& name : names_)
            if (matches(file_name(name), LEGAL))
                found.push_back(name);
        return found;
    }

private:
    // Sorts the files of one folder into kinds, describes them as a profile and adds them to the
    // payload. A folder without schema, rules or compiled rules is passed over, even if it has
    // code lists.
    void read_profile(const std::string& folder)
    {
        // The slash at the end keeps a folder from taking in files of another whose name begins
        // the same way.
        const auto place = "Schema/" + folder + "/";
        std::vector<std::string> schemas, rules, compiled, beside_compiled, codes;
        std::string xslt_folder;
        for (const auto& name : names_) {
            if (!name.starts_with(place))
                continue;
            const auto parts = split(name.substr(place.size()), "/");
            const auto file = to_lower(parts.back());
            // The first XSLT folder met is the one used; files in a second one are left out.
            const bool in_xslt = parts.size() > 1 && to_lower(parts[0]).starts_with("_xslt")
                && (xslt_folder.empty() || xslt_folder == parts[0]);
            if (in_xslt) {
                xslt_folder = parts[0];
                (parts.size() == 2 && file.ends_with(".xslt") ? compiled : beside_compiled).push_back(name);
            }
            const bool is_own = parts.size() == 1;
            if (is_own && file.ends_with(".xsd"))
                schemas.push_back(name);
            if (is_own && file.ends_with(".sch"))
                rules.push_back(name);
            // XML code lists count beside the schema and in the XSLT folder, spreadsheets only
            // beside the schema. A list in the XSLT folder is thus also among the files beside the
            // style sheets; the payload, being a set, holds it once.
            const bool is_code_list = file.find("codedb") != std::string::npos && file.ends_with(".xml");
            if ((is_own || in_xslt) && (is_code_list || (is_own && file.ends_with(".xlsx"))))
                codes.push_back(name);
        }
        if (schemas.empty() && rules.empty() && compiled.empty())
            return;

        const auto* kind = kind_of(folder);
        const auto schema = main_file(schemas);
        const auto sheet = main_file(compiled);
        const auto source = main_file(rules);
        auto beside = beside_compiled;
        // The style sheets that were not chosen are still carried, as dependencies of the one that
        // was.
        std::ranges::copy_if(
            compiled, std::back_inserter(beside), [&](const auto& name) { return name != sheet; });
        // An unknown folder is kept under its own name and without a guideline. c_str() gives both
        // branches of the choice the same type.
        profiles_.push_back({{"name", kind ? kind->name : folder.c_str()},
            {"guideline_ids", kind ? Json::array({kind->guideline}) : Json::array()},
            {"xsd", {{"entrypoint", entry_name(schema)}, {"deps", entry_names(schemas, schema)}}},
            {"schematron",
                {{"entrypoint", entry_name(source)}, {"compiled_xslt", entry_name(sheet)},
                    {"deps", entry_names(beside)}}},
            {"codelists", entry_names(codes)}});
        for (const auto* files : {&schemas, &compiled, &beside_compiled, &codes})
            payload_.insert(files->begin(), files->end());
        // Of the rule sources only the main one goes into the pack, unlike the schemas and style
        // sheets, which are carried in full.
        if (!source.empty())
            payload_.insert(source);
        read_namespaces(schema);
    }

    // Collects the target namespace of the main schema and those of its direct imports; the
    // imported schemas are not opened.
    void read_namespaces(const std::string& schema)
    {
        if (schema.empty())
            return;
        try {
            const auto document = parse_foreign_xml_file(root_ / to_path(schema));
            auto* root = xmlDocGetRootElement(document.get());
            namespaces_.insert(xml_attribute(root, "targetNamespace"));
            for (auto* node = xmlFirstElementChild(root); node; node = xmlNextElementSibling(node))
                if (xml_name(node) == "import")
                    namespaces_.insert(xml_attribute(node, "namespace"));
            // A schema or import without the attribute leaves an empty name, which is no
            // namespace.
            namespaces_.erase("");
        } catch (const XmlError&) {
            // A schema that cannot be read names none.
        }
    }

    fs::path root_;
    std::vector<std::string> names_;
    std::set<std::string> payload_;
    Json profiles_ = Json::array();
    std::set<std::string> namespaces_;
};

// The entries of a pack, with their digests for the manifest.
class PackWriter {
public:
    explicit PackWriter(const fs::path& target) : zip_(target, ZipWriter::Times::fixed) { }

    // The digest is taken now and the content is copied in write, so the source must stay
    // unchanged until then.
    void add_file(const std::string& name, const fs::path& source)
    {
        const auto digest = sha256_file(source);
        if (!digest)
            throw PackError("copy_plan_missing_files", name);
        // A name that is added again replaces the earlier entry. The function holds a pointer to
        // this writer, which therefore must not be copied or moved once it has entries.
        entries_[name]
            = {*digest, fs::file_size(source), [this, name, source] { zip_.add_file(name, source); }};
    }
    void add_text(const std::string& name, const std::string& text)
    {
        entries_[name] = {sha256_hex(text), text.size(), [this, name, text] { zip_.add_text(name, text); }};
    }
    bool has(const std::string& name) const { return entries_.contains(name); }
    // Throws for a name that was not added before.
    const std::string& digest(const std::string& name) const { return entries_.at(name).sha256; }

    // To be called once, after all entries are known. The list is complete before the manifest
    // joins the entries, so the manifest does not contain itself.
    void write()
    {
        auto files = Json::array();
        for (const auto& [name, entry] : entries_)
            files.push_back({{"rel_path", name}, {"sha256", entry.sha256}, {"size_bytes", entry.size}});
        add_text(PACK_MANIFEST,
            to_sorted_json({{"schema_version", "1.0"},
                {"note", "Manifest covers all files in zip except manifest.sha256.json itself."},
                {"files", files}}));
        // The archive receives its contents only here, in the sorted order of the map and with the
        // manifest among them.
        for (const auto& [name, entry] : entries_)
            entry.add();
        zip_.write();
    }

private:
    // Digest and size serve the manifest; the function puts the content into the archive when its
    // turn comes.
    struct Entry {
        std::string sha256;
        std::uintmax_t size;
        std::function<void()> add;
    };

    ZipWriter zip_;
    std::map<std::string, Entry> entries_; // in the order of their names
};

void add_legal_texts(
    PackWriter& pack, const PackageReader& package, const fs::path& root, const std::string& version)
{
    std::string found;
    for (const auto& name : package.legal_texts()) {
        auto entry = "LICENSES/upstream/" + file_name(name);
        // Equal names from different folders are numbered from 2: a second "LICENSE.txt" becomes
        // "2_LICENSE.txt" and a third "3_LICENSE.txt".
        for (int copy = 2; pack.has(entry); ++copy)
            entry = fmt::format("LICENSES/upstream/{}_{}", copy, file_name(name));
        pack.add_file(entry, root / to_path(name));
        // Lists the name without its number, so a name found twice appears twice.
        found += "- " + file_name(name) + "\n";
    }
    pack.add_text("LICENSES/LICENSE",
        "The files below payload/ are official ZUGFeRD/Factur-X artifacts, unchanged and under their own "
        "licences.\n");
    pack.add_text("LICENSES/NOTICE",
        "The files below payload/ were copied unchanged from the official ZUGFeRD information package; their "
        "own licences apply.\n");
    pack.add_text("LICENSES/THIRD_PARTY_NOTICES.md",
        "# THIRD_PARTY_NOTICES\n\nComponent: ZUGFeRD/Factur-X official infopaket artifacts\nSource version: "
            + version
            + "\n\nThis ProfilePack copies official artifacts unchanged (official-first policy).\n"
              "No executable files are included.\n\nDiscovered upstream legal text filenames:\n"
            + text_or(found, "- (none discovered by filename scan)\n"));
}

PackSummary write_pack(const fs::path& root, const fs::path& target, const std::string& pack_version,
    const std::string& source_version, const Json& publication)
{
    const PackageReader package(root);
    PackWriter pack(target);
    // Pairs of bare file name and digest. A multiset, because the same file may lie in several
    // folders and each copy is listed.
    std::multiset<std::pair<std::string, std::string>> payload;
    for (const auto& name : package.payload()) {
        pack.add_file(entry_name(name), root / to_path(name));
        // Needs the entry from the line before, whose digest is reused instead of hashing the file
        // again.
        payload.emplace(file_name(name), pack.digest(entry_name(name)));
    }
    auto files = Json::array();
    for (const auto& [name, sha256] : payload)
        files.push_back({{"name", name}, {"sha256", sha256}});
    add_legal_texts(pack, package, root, source_version);
    // The keys read from the publication here must be ones that detect_publication fills in.
    pack.add_text(PACK_DESCRIPTOR,
        to_sorted_json({{"schema_version", "1.0"}, {"pack_kind", "official_infopaket_import"},
            {"pack_version", pack_version}, {"source", "ZUGFeRD Infopaket"},
            {"source_version", source_version}, {"source_display_label", publication["display_label"]},
            {"source_publication", publication},
            {"source_publication_family", publication["publication_family"]},
            {"source_publication_version", publication["official_version"]},
            {"source_publication_date", publication["publication_date"]},
            {"source_publication_language", publication["language"]}, {"created_utc", utc_now_iso()},
            {"profiles", package.profiles()},
            {"syntax_meta",
                {{"invoice_syntax", "CII"}, {"root_element", "CrossIndustryInvoice"},
                    {"namespaces", package.namespaces()}}},
            {"provenance",
                {{"source_zip_filename", publication["source_zip_filename"]},
                    {"source_zip_sha256", publication["source_zip_sha256"]},
                    {"source_directory_name", from_path(root.filename())}, {"files", files}}}}));
    // Comes last, so that the manifest covers payload, legal texts and descriptor.
    pack.write();
    return {.pack_file = target,
        .profile_count = package.profiles().size(),
        .payload_file_count = package.payload().size(),
        .source_version = source_version,
        .source_display_label = text_at(publication, "display_label")};
}

PackSummary build(const fs::path& zip, const fs::path& target, const std::string& pack_version,
    const std::string& source_version)
{
    // Three numbers with an optional suffix: "1.2.3" and "1.2.3-rc.1" fit, "1.2" does not. Tested
    // before any file is touched.
    static const std::regex VERSION(R"(\d+\.\d+\.\d+([-+][A-Za-z0-9._-]+)?)");
    if (!matches(pack_version, VERSION))
        throw PackError("invalid_pack_version", pack_version);
    // A missing file and one that cannot be hashed give the same error.
    const auto digest = is_file(zip) ? sha256_file(zip) : std::nullopt;
    if (!digest)
        throw PackError("infopaket_zip_missing");
    const WorkFolder work(new_unpack_path());
    unpack_package(zip, work.path(), PackageKind::information_package);
    // Looks at the whole unpacked folder, before the root is moved down.
    const auto publication = detect_publication(work.path(), from_path(zip.filename()), *digest);

    // The package may lie in one more folder.
    auto root = work.path();
    // With "Paket/Schema/x/a.xsd" the root becomes the folder "Paket". From then on Schema exists
    // below the root, so the condition fails and the loop goes down one level at most.
    for (const auto& name : files_below(root))
        if (const auto parts = split(name, "/");
            !fs::is_directory(root / "Schema") && parts.size() > 2 && parts[1] == "Schema")
            root /= to_path(parts[0]);
    auto summary = write_pack(
        root, target, pack_version, source_version_label(source_version, publication), publication);
    // Counts everything that was unpacked, including files that the pack leaves out.
    summary.zip_file_count = files_below(work.path()).size();
    return summary;
}

}

// Once started, an import that returns or fails with a standard exception records a second event,
// completed or failed, under the same file name.
PackSummary build_from_infopaket_zip(const fs::path& infopaket_zip, const fs::path& out_profilepack_zip,
    const std::string& pack_version, const std::string& source_version)
{
    const auto name = from_path(infopaket_zip.filename());
    record_pack_event("zugferd_infopaket_import.started",
        {{"zip_file", name}, {"pack_version", pack_version}, {"source_version", source_version}});
    try {
        auto summary = build(platform::absolute_path(infopaket_zip),
            platform::absolute_path(out_profilepack_zip), pack_version, source_version);
        record_pack_event("zugferd_infopaket_import.completed",
            {{"zip_file", name}, {"pack_file", from_path(summary.pack_file.filename())},
                {"profile_count", summary.profile_count}, {"source_version", summary.source_version},
                {"zip_file_count", summary.zip_file_count}});
        return summary;
    } catch (const PackError& error) {
        record_pack_event(
            "zugferd_infopaket_import.failed", {{"zip_file", name}, {"error_code", error.code}});
        throw;
    } catch (const std::exception& error) {
        record_pack_event(
            "zugferd_infopaket_import.failed", {{"zip_file", name}, {"error_code", "import_failed"}});
        // Other errors are wrapped, which leaves callers one type and one code to handle.
        throw PackError("import_failed", error);
    }
}

}
