#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>

#include "workstation/base/archive.h"

// Stores the fields of a settings page in the order in which they are listed, or loads them: as the
// archive goes. Numbers, switches and enumerations take an int32 each.
//
// A new field goes behind all others of its page's block. Older files end before it, and it stays
// as it is; older programs pass over it.
class StoredSettings {
 public:
  // Fields that don't stand in a block of their own can't be missing, nor others be added.
  explicit StoredSettings(CArchive& archive, bool is_block = true)
      : archive(archive), is_block_(is_block) {}

  template <typename... Fields>
  void operator()(Fields&... fields) {
    ((HasNext() ? Transfer(fields) : void()), ...);
  }
  // How many entries of at least so many bytes follow as a list: when storing, `count`.
  size_t Count(size_t count, size_t bytes_each) {
    if (archive.IsStoring()) archive.WriteCount(count);
    return archive.IsStoring() ? count : HasNext() ? archive.ReadCount(bytes_each) : 0;
  }
  bool HasNext() const { return !is_block_ || archive.IsStoring() || archive.BytesLeft() > 0; }

  CArchive& archive;

 private:
  template <typename Stored, typename Field>
  void TransferAs(Field& field) {
    if (archive.IsStoring()) return archive.Write<Stored>(static_cast<Stored>(field));
    field = static_cast<Field>(archive.Read<Stored>());
  }
  template <typename Number>
  void Transfer(Number& number) {
    TransferAs<int32_t>(number);
  }
  template <typename Number, size_t kCount>
  void Transfer(std::array<Number, kCount>& numbers) {
    for (Number& number : numbers) Transfer(number);
  }
  void Transfer(uint8_t& byte) { TransferAs<uint8_t>(byte); }
  void Transfer(float& number) { TransferAs<float>(number); }
  void Transfer(std::string& text) {
    archive.IsStoring() ? archive.WriteString(text) : void(text = archive.ReadString());
  }

  const bool is_block_;
};

// What is thrown of a block that is damaged: whatever follows it can be read all the same.
class SettingsBlockError : public ArchiveDataError {
 public:
  using ArchiveDataError::ArchiveDataError;
};

// A block in a project file: its version, which stays as it is, and its length in bytes, both
// int32, then the fields. They can't be read beyond it. Throws an ArchiveError when it can't be
// done.
void SerializeSettingsBlock(CArchive& archive, int32_t version,
                            const std::function<void(StoredSettings& fields)>& content);
