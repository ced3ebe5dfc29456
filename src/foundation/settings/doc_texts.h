#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace orvedo {

inline constexpr const char* DOC_TYPE_INVOICE = "INVOICE";
inline constexpr const char* DOC_TYPE_OFFER = "OFFER";
inline constexpr const char* DOC_TYPE_OC = "OC";

// The texts of produced documents in one language, which need not be the language of the screen. A catalogue
// never changes: whoever produces a document takes one and keeps it.
class DocTexts {
public:
    // "de" or "en" in any case; German for anything else. Reads the files anew.
    explicit DocTexts(std::string_view language = "de");

    const std::string& language() const { return language_; }
    // In this language, else in German, else the fallback, else the key.
    std::string t(std::string_view key, std::string_view fallback = {}) const;

    std::string get_default_intro(std::string_view doc_type, bool has_spec = false) const;
    std::string get_default_payment(std::string_view doc_type) const;

private:
    using Catalogue = std::map<std::string, std::string, std::less<>>;

    static Catalogue read(std::string_view language);

    std::string language_;
    Catalogue texts_;
    Catalogue german_;
};

// The catalogue in use for the whole process; German at first.
std::shared_ptr<const DocTexts> current_doc_texts();
void load_locale(std::string_view language);

}
