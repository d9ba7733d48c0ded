#pragma once

#include "ai/service/AIService.h"

#include <QPointer>

class Label;
class SettingField;

/// What the sections of the AI pane change the service's configuration through. A handle, cheap to copy.
class AIChoices {
public:
    using Text = QString AIConfiguration::*;

    /// A change that cannot be saved is told in `problem`, or in an alert once that is off the screen.
    AIChoices(AIService &service, Label *problem);

    AIService &service() const { return *m_service; }
    const AIConfiguration &current() const { return m_service->configuration(); }

    // In force at once.
    void apply(const AIConfiguration &configuration) const;
    void set(Text text, const QString &value) const;

    SettingField *makeField(Text text, const QString &placeholder) const;
    /// For the chosen provider's key: masked, and disabled until the key ring has answered. No other key is read, since
    /// a locked key ring would ask to be unlocked for each.
    SettingField *makeKeyField(Text key, const QString &placeholder) const;

private:
    AIService *m_service;
    QPointer<Label> m_problem;
};
