#pragma once

#include <memory>
#include <string>

class CMoCapArchive;
class CSkeleton2;

// What a ".skl", ".rgb" or ".fct" file holds; the three differ in nothing but their names. These
// functions know nothing of the document, and throw an ArchiveError when they can't do their work.
struct ModelFile {
  std::string title;
  std::string comments;
  std::shared_ptr<CSkeleton2> model;
};

// The whole file, or nothing.
ModelFile ReadModelFile(const std::string& path);
ModelFile ReadModelFile(CMoCapArchive& archive);

// An older file stays until the new one is complete. The model may be tracked meanwhile.
void WriteModelFile(const std::string& path, const ModelFile& file);
void WriteModelFile(CMoCapArchive& archive, const ModelFile& file);

// Whether the name ends in .skl, .rgb or .fct, in upper or lower case.
bool IsModelFileName(const std::string& path);
