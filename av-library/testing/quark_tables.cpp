// Part of the library only under the address sanitizer.
//
// Whenever GLib's table of quarks is full, GLib makes a larger one and abandons the old one on
// purpose, because readers take no lock. The leak checker sees no further than g_malloc there, so a
// suppression would also hide our own leaks of GLib's memory. This keeps just those tables
// reachable.
#include <glib.h>
#include <link.h>

#include <atomic>
#include <cstring>
#include <span>

extern "C" {
int __sanitizer_get_ownership(const volatile void* block);
size_t __sanitizer_get_allocated_size(const volatile void* block);
int __sanitizer_install_malloc_and_free_hooks(void (*on_malloc)(const volatile void*, size_t),
                                              void (*on_free)(const volatile void*));
}

namespace {

constexpr size_t kGrowthBytes = 2048 * sizeof(char*);

using QuarkTable = const char**;
QuarkTable* current_table = nullptr;  // GLib's own variable
std::atomic<QuarkTable> old_tables[64];

int FindCurrentTable(dl_phdr_info* library, size_t, void*) {
  if (!std::strstr(library->dlpi_name, "libglib-2.0")) return 0;
  for (const auto& segment : std::span(library->dlpi_phdr, library->dlpi_phnum)) {
    if (segment.p_type != PT_LOAD || !(segment.p_flags & PF_W)) continue;
    auto* variables = reinterpret_cast<QuarkTable*>(library->dlpi_addr + segment.p_vaddr);
    for (QuarkTable& table : std::span(variables, segment.p_memsz / sizeof(QuarkTable))) {
      if (__sanitizer_get_ownership(table) &&
          __sanitizer_get_allocated_size(table) >= kGrowthBytes &&
          table[1] == g_quark_to_string(1)) {
        current_table = &table;
      }
    }
  }
  return 1;
}

[[gnu::constructor]] void KeepQuarkTables() {
  g_quark_from_static_string("mediaweave");
  dl_iterate_phdr(FindCurrentTable, nullptr);
  if (!current_table) return;
  __sanitizer_install_malloc_and_free_hooks(
      [](const volatile void*, size_t size) {
        if (size % kGrowthBytes != 0) return;
        const QuarkTable table = *current_table;
        for (std::atomic<QuarkTable>& kept : old_tables) {
          QuarkTable found = nullptr;
          if (kept.compare_exchange_strong(found, table) || found == table) return;
        }
      },
      [](const volatile void*) {});
}

}  // namespace
