#pragma once

#include <array>
#include <filesystem>
#include <string>

namespace orvedo::sales {

class SalesRepository;

enum class Paper { pdf, xrechnung, zugferd_xml, hybrid_pdf, dunning };
inline constexpr Paper ALL_PAPERS[]
    = {Paper::pdf, Paper::xrechnung, Paper::zugferd_xml, Paper::hybrid_pdf, Paper::dunning};

// The files that exist of a stored document; empty paths where there is none.
class DocumentPapers {
public:
    const std::filesystem::path& operator[](Paper paper) const { return files_[size_t(paper)]; }
    std::filesystem::path& operator[](Paper paper) { return files_[size_t(paper)]; }
    bool has(Paper paper) const { return !(*this)[paper].empty(); }
    // In the order above; empty when there is none at all.
    const std::filesystem::path& first() const;

private:
    std::array<std::filesystem::path, std::size(ALL_PAPERS)> files_;
};

// Of that version, or of the stored one where a list does not know it, and an invoice's last dunning letter.
DocumentPapers find_papers(const SalesRepository& repository, const std::string& doc_type,
    const std::string& doc_id, const std::string& snapshot_id);

}
