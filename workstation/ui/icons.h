#pragma once

#include <QColor>
#include <QIcon>
#include <QString>

// A line icon by its name: one of our own in workstation/ui/icons, else one of Bootstrap Icons
// ("folder2-open"). It is sharp at any scale, in the theme's text colour or the one given, and grey
// while disabled. Null, with a line in the log, for a name that doesn't exist.
QIcon ThemeIcon(const QString& name, const QColor& colour = {});

QIcon ProgramIcon();
