/*
 * Marks the document as modified when an edit changes what a page would store, by comparing the
 * bytes of its blocks before and after the work. An edit that ends with the old values doesn't
 * count.
 */
#include "workstation/ui/tool_page.h"

#include <cstdint>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/doors/doc.h"

namespace {

std::vector<uint8_t> BlocksOf(CToolPageDlg& page) {
  std::vector<uint8_t> blocks;
  CMoCapArchive archive(&blocks);
  page.SerializePage(archive);
  StoredSettings fields(archive);
  page.SerializeAdditions(fields);
  archive.Close();
  return blocks;
}

}  // namespace

void CToolPageDlg::RunEdit(const std::function<void()>& work) {
  const std::vector<uint8_t> before = BlocksOf(*this);
  Form::RunEdit(work);
  if (BlocksOf(*this) != before) CurrentDocument().SetModifiedFlag(true);
}
