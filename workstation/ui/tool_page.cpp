#include "workstation/ui/tool_page.h"

#include <cstdint>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/doors/doc.h"

namespace {

std::vector<uint8_t> BlockOf(CToolPageDlg& page) {
  std::vector<uint8_t> block;
  CMoCapArchive archive(&block);
  page.SerializePage(archive);
  archive.Close();
  return block;
}

}  // namespace

void CToolPageDlg::RunEdit(const std::function<void()>& work) {
  const std::vector<uint8_t> before = BlockOf(*this);
  Form::RunEdit(work);
  if (BlockOf(*this) != before) CurrentDocument().SetModifiedFlag(true);
}
