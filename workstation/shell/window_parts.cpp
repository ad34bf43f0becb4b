/*
 * Gives out a WindowParts just as its default constructor leaves it.
 */
#include "workstation/shell/window_parts.h"

WindowParts MakeWindowParts() {
  WindowParts parts;
  return parts;
}
