#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Instantiated once, in json.cpp: every other file compiles faster for it.
extern template class nlohmann::basic_json<nlohmann::ordered_map>;
extern template class std::vector<nlohmann::ordered_json>;

namespace orvedo {

// Members keep the order in which they were inserted: stored files and snapshots rely on it.
using Json = nlohmann::ordered_json;

// The parsed text, or nothing when it is no JSON. A byte-order mark is accepted.
std::optional<Json> parse_json(std::string_view text);

// Indentation 2 and non-ASCII as it is; text that is not UTF-8 is replaced instead of failing.
std::string to_pretty_json(const Json& value);
std::string to_compact_json(const Json& value);
// One line with a blank after each comma and colon, as the event logs and markers are written.
std::string to_json_line(const Json& value);

}
