#include "drift/views/DriftControls.h"

#include "ui/Layouts.h"
#include "ui/look/Symbols.h"
#include "ui/controls/CodeLabel.h"
#include "ui/feedback/Spinner.h"
#include "ui/controls/InlineButton.h"
#include "ui/controls/MessageLabel.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPushButton>
#include <QToolButton>

using namespace DesignTokens;

static QToolButton *makeCopyButton(const QString &toolTip, std::function<QString()> text)
{
    QToolButton *button = makeSymbolButton("doc.on.doc", toolTip, Metric::smallControlHeight, 12);
    QObject::connect(button, &QToolButton::clicked, [text] { QGuiApplication::clipboard()->setText(text()); });
    return button;
}

Label *makeDriftNote(const QString &text)
{
    auto *note = new MessageLabel(Font::small(), Color::secondaryLabel);
    note->setText(text);
    return note;
}

FixControl::FixControl(Scope scope) : m_scope(scope), m_content(makeContent()) { flushRow(this)->addWidget(m_content); }

void FixControl::setPhase(FixExecutionState::Phase phase)
{
    if (std::exchange(m_phase, phase) == phase)
        return;
    m_content->hide();
    m_content->deleteLater();
    m_content = makeContent();
    layout()->addWidget(m_content);
    m_content->show();
}

QWidget *FixControl::makeContent()
{
    const bool isForProject = m_scope == Scope::project;
    if (m_phase == FixExecutionState::idle || m_phase == FixExecutionState::failed) {
        const bool hasFailed = m_phase == FixExecutionState::failed;
        auto *button = new QPushButton(hasFailed ? "Retry" : isForProject ? "Fix All" : "Fix");
        button->setProperty("small", !isForProject);
        button->setProperty("danger", hasFailed);
        button->setDefault(isForProject && !hasFailed);
        connect(button, &QPushButton::clicked, this, &FixControl::clicked);
        return button;
    }

    const bool isRunning = m_phase == FixExecutionState::running;
    auto *status = new QWidget;
    status->setAccessibleName(isRunning ? "Running..." : "Done");
    QHBoxLayout *row = flushRow(status);
    row->setSpacing(6);
    if (isRunning)
        row->addWidget(new Spinner);
    else
        row->addWidget(new SymbolView("checkmark.circle.fill", Color::systemGreen));
    if (isForProject)
        row->addWidget(new Label(status->accessibleName(), Font::body(), Color::secondaryLabel));
    return status;
}

DriftMessageBox::DriftMessageBox(QWidget *parent)
    : Card(Color::systemRed.withAlpha(0.06), Color::systemRed.withAlpha(0.2), parent),
      m_label(new MessageLabel(Font::monoSmall()))
{
    setRadius(Metric::controlRadius);
    m_label->setAlignment(Qt::AlignTop);
    auto *icon = new SymbolView("xmark.circle.fill", Color::systemRed, 14);
    icon->setFixedHeight(Metric::smallControlHeight);
    m_label->setContentsMargins(0, 4, 0, 4);

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, Metric::gap, Metric::gap, Metric::gap);
    row->setSpacing(Metric::gap);
    row->addWidget(icon, 0, Qt::AlignTop);
    row->addWidget(m_label, 1);
    row->addWidget(makeCopyButton("Copy error", [this] { return m_message; }), 0, Qt::AlignTop);
    hide();
}

/// The reason stands at the beginning, or at the end of a trace.
static QString bothEnds(const QString &text)
{
    constexpr int mostCharacters = 750;
    constexpr int mostLines = 6;
    if (text.size() <= 2 * mostCharacters && text.count('\n') < 2 * mostLines)
        return text;
    return excerpt(text, mostCharacters, mostLines) + '\n' + text.right(mostCharacters).section('\n', -mostLines);
}

void DriftMessageBox::setMessage(const QString &message)
{
    m_message = message;
    m_label->setText(bothEnds(message.trimmed()));
    setVisible(!message.isEmpty());
}

CommandDisclosure::CommandDisclosure() : m_command(new CodeLabel)
{
    auto *reveal = new DisclosureButton("Show command");
    QToolButton *copy = makeCopyButton("Copy command", [this] { return m_command->text(); });
    m_command->setWordWrap(false);
    m_command->setMinimumWidth(1);

    QHBoxLayout *row = flushRow(this);
    row->setSpacing(4);
    row->addWidget(reveal);
    row->addWidget(m_command);
    row->addWidget(copy);
    row->addStretch();
    m_command->hide();
    copy->hide();
    connect(reveal, &QPushButton::clicked, this, [=, this] {
        m_command->show();
        copy->show();
        reveal->hide();
    });
}

void CommandDisclosure::setCommand(const QString &command) { m_command->setText(command); }
