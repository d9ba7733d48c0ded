#include "settings/ai/AIChoices.h"

#include "platform/waiting/Await.h"
#include "settings/form/SettingField.h"
#include "ui/Labels.h"
#include "ui/overlays/Alerts.h"

static QCoro::Task<> reportSaving(QCoro::Task<> saving, QPointer<Label> problem)
{
    try {
        co_await saving;
        if (problem)
            problem->hide();
    } catch (const std::exception &error) {
        const QString explanation = "They hold until Brindle quits. " + errorMessage(error);
        if (problem && problem->parentWidget()->isVisible()) {
            problem->setText("The AI settings were not saved. " + explanation);
            problem->show();
        } else {
            showAlert(frontWindow(), "The AI settings were not saved", explanation);
        }
    }
}

static QCoro::Task<> enableWhenKeyIsRead(AIService *service, AIProviderType provider, SettingField *field)
{
    field->setEnabled(false);
    co_await awaitFor(field, service->loadKey(provider));
    field->refresh();
    field->setEnabled(true);
}

AIChoices::AIChoices(AIService &service, Label *problem) : m_service(&service), m_problem(problem) { }

void AIChoices::apply(const AIConfiguration &configuration) const
{
    if (configuration != current())
        launch(reportSaving(m_service->saveConfiguration(configuration), m_problem));
}

void AIChoices::set(Text text, const QString &value) const
{
    AIConfiguration changed = current();
    changed.*text = value;
    apply(changed);
}

SettingField *AIChoices::makeField(Text text, const QString &placeholder) const
{
    auto *field = new SettingField([*this, text] { return current().*text; },
                                   [*this, text](const QString &value) { set(text, value); });
    field->setPlaceholderText(placeholder);
    field->setFixedWidth(320);
    QObject::connect(m_service, &AIService::configurationChanged, field, &SettingField::refresh);
    return field;
}

SettingField *AIChoices::makeKeyField(Text key, const QString &placeholder) const
{
    SettingField *field = makeField(key, placeholder);
    field->setEchoMode(QLineEdit::Password);
    launch(enableWhenKeyIsRead(m_service, current().selectedProvider, field));
    return field;
}
