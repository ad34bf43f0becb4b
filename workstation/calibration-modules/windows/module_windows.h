#pragma once

// From now on the synchronisation module and the wand module have their windows.
void PlugInModuleWindows();
