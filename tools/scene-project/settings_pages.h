#pragma once

class CMoCapArchive;

// Stores the blocks of the window's settings pages in a project file: as the cameras and the
// program are, but with the background's gradient, and with the people's shadows.
void StoreSettingsPages(CMoCapArchive& archive);
