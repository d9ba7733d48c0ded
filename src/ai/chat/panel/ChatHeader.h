#pragma once

#include "ai/service/AIConfiguration.h"
#include "ui/look/BNThemedView.h"

class AIAssistantContext;
class ElidedLabel;
class QAbstractButton;

/// The title with the connection, the button that names the model, New conversation and Close.
class ChatHeader final : public BNThemedView {
    Q_OBJECT
public:
    ChatHeader();

    void showConnection(const AIAssistantContext &context);
    void setConfiguration(const AIConfiguration &configuration);
    void setLoading(bool isLoading);

signals:
    void modelChosen(AIProviderType provider, const QString &model);
    void newConversationRequested();
    void closeRequested();

private:
    void showModelPicker();

    AIConfiguration m_configuration;
    ElidedLabel *m_connection;
    ElidedLabel *m_model;
    QAbstractButton *m_modelButton;
};
