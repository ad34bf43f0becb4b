#pragma once

#include <cstddef>

namespace Core {

class cSerializer;

// Both functions take a zip archive from the serializer's read position to its end. A failure
// leaves the output untouched.

// Appends the content of one file of the archive to the output. When no entry has exactly this
// name, the first one that differs only in the case of ASCII letters counts. False when there is
// none, when the archive is broken or when the content fails its check. A small archive can hold
// a file a thousand times its size, so that one larger than the caller can use is refused, too.
bool ReadFileFromZip(const char* name, cSerializer& archive, cSerializer& output,
                     size_t largest_size = 16 << 20);

// Appends to the output a copy of the archive in which the named file has the given content; names
// count with their case. An archive without a byte counts as empty. False when the old archive
// can't be read or one of its other files is damaged.
bool WriteFileToZip(const char* name, cSerializer& archive, cSerializer& output,
                    cSerializer& content);

}  // namespace Core
