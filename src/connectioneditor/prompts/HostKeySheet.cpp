#include "connectioneditor/prompts/HostKeySheet.h"

#include "ui/Labels.h"
#include "ui/look/Symbols.h"
#include "ui/overlays/Alerts.h"
#include "ui/overlays/Sheet.h"

#include <QFormLayout>
#include <QPushButton>

using namespace DesignTokens;

namespace {

static_assert(int(HostKeyAnswer::refuse) == QDialog::Rejected, "Escape, and every other way out, must refuse");

class HostKeySheet final : public Sheet {
public:
    HostKeySheet(const HostKeyQuestion &question, const std::stop_token &stop)
        : Sheet({}, frontWindow()),
          m_onStop(stop, [this] { QMetaObject::invokeMethod(this, &Sheet::takeBack, Qt::QueuedConnection); })
    {
        setAsker(question.asker);
        if (question.kind == HostKeyQuestion::Kind::unknownHost)
            askAboutUnknownHost(question);
        else
            askAboutChangedKey(question);
    }

private:
    void askAboutUnknownHost(const HostKeyQuestion &question)
    {
        addHeading("key.fill", Color::info, "Unknown SSH Host");
        addFacts({ { "Host:", question.host },
                   { "Key type:", question.key.type },
                   { "Fingerprint:", question.key.fingerprint() } });
        addAdvice("This is the first time connecting to this server. Verify the fingerprint matches your server's key "
                  "before trusting it.");
        addRefusingButton();
        answerWith(addButton("Connect Once"), HostKeyAnswer::connectOnce);
        answerWith(addDefaultButton("Trust && Save"), HostKeyAnswer::trustAndSave);
    }

    void askAboutChangedKey(const HostKeyQuestion &question)
    {
        addHeading("exclamationmark.octagon.fill", Color::error, "SSH Host Key Changed");
        addFacts({ { "Host:", question.host }, { "Received:", question.key.fingerprint() } });
        addAdvice("The server's key has changed since your last connection. This could mean someone is intercepting "
                  "your connection, or the server was reinstalled.");
        answerWith(addButton("Accept New Key"), HostKeyAnswer::trustAndSave);
        QPushButton *refuse = addRefusingButton("Disconnect");
        refuse->setDefault(true);
        refuse->setFocus();
    }

    void addHeading(const QString &symbolName, DynamicColor color, const QString &title)
    {
        setWindowTitle(title);
        auto *row = new QHBoxLayout;
        row->setSpacing(Metric::gap);
        row->addWidget(new SymbolView(symbolName, color, 24));
        row->addWidget(new Label(title, Font::headline()), 1);
        content()->addLayout(row);
    }

    void addFacts(const QList<std::pair<QString, QString>> &facts)
    {
        auto *form = new QFormLayout;
        form->setVerticalSpacing(4);
        for (const auto &[name, text] : facts) {
            auto *value = new Label(text, Font::monoSmall());
            value->setTextInteractionFlags(Qt::TextSelectableByMouse);
            form->addRow(new Label(name, Font::body(), Color::secondaryLabel), value);
        }
        content()->addLayout(form);
    }

    void addAdvice(const QString &text)
    {
        auto *advice = new Label(text, Font::body(), Color::secondaryLabel);
        advice->setWordWrap(true);
        content()->addWidget(advice);
    }

    void answerWith(QPushButton *button, HostKeyAnswer answer)
    {
        connect(button, &QPushButton::clicked, this, [this, answer] { done(int(answer)); });
        if (button->isDefault())
            button->setFocus();
    }

    std::stop_callback<std::function<void()>> m_onStop;
};

}

QFuture<HostKeyAnswer> askAboutHostKey(const HostKeyQuestion &question, std::stop_token stop)
{
    return openAndAwait(new HostKeySheet(question, stop), alwaysSo).then([](int code) { return HostKeyAnswer(code); });
}
