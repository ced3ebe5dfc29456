/*
 * Turns text into keys whose plain byte order is German dictionary order, so that sorting needs no
 * further call to ICU. The collator is built on first use and shared from then on; if ICU cannot
 * supply it, every key is folded text instead, so the two kinds never mix in one run.
 */
#include "foundation/collation.h"

#include "foundation/text.h"

#include <memory>
#include <unicode/coll.h>

namespace orvedo {

namespace {

std::unique_ptr<const icu::Collator> german_collator()
{
    auto status = U_ZERO_ERROR;
    std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(icu::Locale::getGerman(), status));
    if (U_FAILURE(status))
        return nullptr;
    collator->setStrength(icu::Collator::SECONDARY); // letters and their marks, not the case
    return collator;
}

}

std::string dictionary_key(std::string_view text)
{
    static const auto COLLATOR = german_collator();
    if (!COLLATOR)
        return fold(text);
    const auto wide = icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())});
    std::string key(3 * text.size() + 8, '\0');
    const auto write = [&] {
        return COLLATOR->getSortKey(
            wide, reinterpret_cast<uint8_t*>(key.data()), static_cast<int32_t>(key.size()));
    };
    // The sort key's full length comes back even when the buffer was too small, so the first call
    // fills or at least measures, and a second one fills the enlarged buffer.
    const auto length = static_cast<size_t>(write());
    const bool fits = length <= key.size();
    key.resize(length);
    if (!fits)
        write();
    return key;
}

}
