#pragma once

#include "ai/service/AIConfiguration.h"

#include <QWidget>

class QComboBox;
class QLineEdit;
class QPushButton;

/// Lets the user choose who answers. It stores nothing itself.
class AIChatModelPicker final : public QWidget {
    Q_OBJECT
public:
    explicit AIChatModelPicker(AIConfiguration initialConfiguration);

signals:
    void applied(AIProviderType provider, const QString &model);
    /// After Apply too.
    void finished();

private:
    AIProviderType provider() const;
    void showProvider();
    QWidget *makeQuickChoices(AIProviderType provider);
    bool isModelAcceptable() const;

    AIConfiguration m_initialConfiguration;
    QComboBox *m_provider;
    QLineEdit *m_model;
    QWidget *m_claudeChoices;
    QWidget *m_codexChoices;
    QPushButton *m_apply;
};
