#pragma once

#include "foundation/safe_path.h"

#include <QString>
#include <concepts>
#include <string>
#include <string_view>

// The border between the widgets' texts and everything below them.
namespace orvedo::ui {

inline QString to_qt(std::string_view utf8)
{
    return QString::fromUtf8(utf8.data(), static_cast<qsizetype>(utf8.size()));
}

// A template, so that a plain text never becomes a path.
template <std::same_as<std::filesystem::path> Path>
QString to_qt(const Path& path)
{
    return to_qt(std::string_view(from_path(path)));
}

inline std::string from_qt(const QString& text)
{
    return text.toStdString();
}

inline std::filesystem::path path_from_qt(const QString& text)
{
    return to_path(text.toStdString());
}

}
