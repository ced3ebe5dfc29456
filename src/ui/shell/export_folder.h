#pragma once

#include <QString>
#include <vector>

namespace orvedo::ui {

// The first of the folders that exists or can be made; when none can the fallback, else the folder in which
// the user saved last, else the downloads.
QString first_usable_folder(const std::vector<QString>& candidates, const QString& fallback = {});

}
