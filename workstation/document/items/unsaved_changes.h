#pragma once

#include <string>
#include <vector>

class CMoCapDoc;

// What the user has done to a project and not saved outlasts a program that nobody closes, be it
// told to end or killed. For a document with project notes.

// For the question before the document goes, and with it takes, models or a calibration that nobody
// has changed, but whose files have gone: names these. Empty when all are there.
std::string NameLostFiles(CMoCapDoc& document);

// For an end without anybody who could be asked: keeps the takes and models that were changed as
// recordings are kept, and notes those that the project's file may not know yet. At the next start
// RecoverRecordings makes files of them.
void KeepUnsavedChanges(CMoCapDoc& document);

// For a project that was just opened or begun: it gets the files back that it had when such an end
// came. Returns one sentence for the user that tells of them; empty when there are none but those
// of which he hears anyhow.
std::string ReturnToProject(CMoCapDoc& document, const std::vector<std::string>& told = {});
