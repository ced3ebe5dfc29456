/*
 * Lets a file be written under a random name beside its target and moved over it on commit.
 */
#include "pdf/render/temporary_output.h"

#include "foundation/hash.h"
#include "foundation/system_error.h"
#include "platform/file.h"

namespace orvedo::pdf {

// target_ must be initialised first, since path_ is derived from it.
TemporaryOutput::TemporaryOutput(const std::filesystem::path& target)
    : target_(platform::absolute_path(target)),
      path_(target_.parent_path() / ("." + to_hex(random_bytes(8)) + ".pdf"))
{
    std::filesystem::create_directories(target_.parent_path());
}

TemporaryOutput::~TemporaryOutput()
{
    // After a commit nothing is left at path_ to remove. The error code keeps the destructor from
    // throwing.
    std::error_code error;
    std::filesystem::remove(path_, error);
}

void TemporaryOutput::commit()
{
    platform::replace_file(path_, target_);
}

std::string describe_unwritten(const std::system_error& error)
{
    return describe_system_error(error.code()) + "\n\nBitte wählen Sie einen anderen Ordner.";
}

}
