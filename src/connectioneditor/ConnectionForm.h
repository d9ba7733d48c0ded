#pragma once

#include "connectioneditor/DraftChecks.h"
#include "platform/waiting/LatestRequest.h"
#include "ui/forms/FormBindings.h"

#include <QSet>

class QFileDialog;

/// The fields of the connection editor, both its pages, over one draft.
class ConnectionForm final : public QWidget {
    Q_OBJECT
public:
    explicit ConnectionForm(ConnectionDraft draft);
    ~ConnectionForm() override;

    const ConnectionDraft &draft() const { return m_draft; }
    void setUseConnectionURL(bool useConnectionURL);

    /// Shows every problem, and gives the focus to the first wrong field and returns it; null when all is right.
    QWidget *revealProblems();

signals:
    /// The draft describes another connection than before.
    void edited();
    /// Rows or messages may have come or gone.
    void refreshed();
    /// The user has opened a part of the form, which should come into view.
    void unfolded(QWidget *section);

private:
    using Condition = FormBindings::Condition;

    void addURLRow();
    void addIdentity();
    void addFile();
    void addServer();
    void addSecurity();
    void addTunnel(QWidget *group);
    void addAdvanced();
    void addMongoOptions(QWidget *group);

    QWidget *addSection(Condition isShown);
    QWidget *addGroup(QWidget *parent, Condition isShown);
    void addRow(QWidget *group, const QString &title, const QWidgetList &controls, Condition isShown = {});
    QWidgetList secretControls(const char *name, const QString &accessibleName, DraftSecret &secret);
    /// Makes `control` the place of what is said about `field`.
    template <typename Control> Control *checked(DraftField field, Control *control)
    {
        m_checkedControls[field] = control;
        return control;
    }

    void refresh();
    void showMessages();
    void noteFocusChange(QWidget *left, QWidget *entered);
    void choosePath(QFileDialog *panel, QString &path);
    QCoro::Task<> lookUpStoredSecrets();
    QCoro::Task<> resolveSSHAlias();

    ConnectionDraft m_draft;
    FormBindings m_bindings;
    QMap<DraftField, QWidget *> m_checkedControls;
    /// Only these show their problems: nobody is told off for a field that they have not come to yet.
    QSet<DraftField> m_visitedFields;
    SSLMode m_shownSSLMode {};
    QString m_sshAlias;
    QString m_sshAliasProblem;
    LatestRequest m_sshAliasRequest;
};
