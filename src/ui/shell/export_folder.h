#pragma once

#include <QString>
#include <vector>

namespace orvedo::ui {

// The first of the folders that exists or can be made; the fallback, else the downloads, when none can.
QString first_usable_folder(const std::vector<QString>& candidates, const QString& fallback = {});

}
