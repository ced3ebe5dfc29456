#pragma once

#include <string>

namespace orvedo::parties {

// Whether two names, streets or towns may be the same one, written by two people: "Müller" and "Hans
// Mueller", "Meier GmbH" and "Maier GmbH & Co. KG", "Hauptstr. 5" and "Hauptstraße 5", but not "Weg 1" and
// "Weg 12".
bool are_alike(const std::string& a, const std::string& b);

}
