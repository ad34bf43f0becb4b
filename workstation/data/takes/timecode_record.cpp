/*
 * Writes and reads a timecode as a flag byte, with the word and the subframe behind it only when
 * it is valid. Both functions must keep the same order and widths, or the reader loses its place
 * in the archive.
 */
#include "workstation/data/takes/timecode_record.h"

#include "workstation/base/archive.h"

void StoreTimecode(const Vistrel::sTimeCode& timecode, CArchive& archive) {
  archive.Write<uint8_t>(timecode.valid ? 1 : 0);
  if (!timecode.valid) return;
  archive.Write<uint32_t>(timecode.timeCodeWord);
  archive.Write<int32_t>(timecode.subFrame);
}

Vistrel::sTimeCode LoadTimecode(CArchive& archive) {
  Vistrel::sTimeCode timecode;
  timecode.valid = archive.Read<uint8_t>() != 0;
  if (timecode.valid) {
    timecode.timeCodeWord = archive.Read<uint32_t>();
    timecode.subFrame = archive.Read<int32_t>();
  }
  return timecode;
}
