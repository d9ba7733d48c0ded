#pragma once

#include "ui/look/BNThemedView.h"

#include <QUuid>

/// The strip above a terminal. It runs nothing: it posts `brindleTerminalRunCommand` and `brindleTerminalToggleDrawer`.
class TerminalToolbarView final : public BNThemedView {
public:
    TerminalToolbarView(const QUuid &sessionID, const QString &connectionName, bool showsCloseButton);
};
