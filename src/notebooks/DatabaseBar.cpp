#include "notebooks/DatabaseBar.h"

#include "engines/mongo/MongoEngine.h"
#include "platform/waiting/Await.h"
#include "ui/Labels.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QHBoxLayout>

using namespace DesignTokens;

DatabaseBar::DatabaseBar(NotebookSession session, QWidget *parent)
    : BNThemedView(Color::windowBackground, Qt::BottomEdge, parent),
      m_session(session),
      m_menu(new QComboBox),
      m_problem(new ElidedLabel({}, Font::caption(), Color::systemRed))
{
    m_menu->setProperty("small", true);
    m_menu->setAccessibleName("Database");
    m_menu->setPlaceholderText("Choose…");
    m_menu->setFixedWidth(200);
    connect(m_menu, &QComboBox::textActivated, this, &DatabaseBar::databasePicked);

    setFixedHeight(36);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(12, 0, 12, 0);
    row->setSpacing(Metric::gap);
    row->addWidget(new Label("Database", Font::small(), Color::secondaryLabel));
    row->addWidget(m_menu);
    row->addWidget(m_problem, 1);

    connect(&session.manager, &ConnectionManager::activeSessionChanged, this, [this] { launch(followSession()); });
    launch(followSession());
}

void DatabaseBar::setDatabase(const QString &database)
{
    m_chosen = database;
    fillMenu();
}

QCoro::Task<> DatabaseBar::followSession()
{
    const auto stop = m_request.begin();
    const auto mongo = m_session.engine<MongoEngine>();
    setVisible(bool(mongo));
    if (!mongo)
        co_return;
    // A user who may not list the databases can still work in the connection's own.
    m_databases = { m_session.connection()->database };
    m_problem->clear();
    try {
        const QStringList listed = co_await awaitFor(this, mongo->listDatabases(stop));
        if (!stop.stop_requested())
            m_databases = listed + m_databases;
    } catch (const Error &error) {
        if (!stop.stop_requested())
            m_problem->setText(error.message());
    }
    fillMenu();
}

void DatabaseBar::fillMenu()
{
    QStringList names = m_databases + QStringList(m_chosen);
    names.removeDuplicates();
    names.removeAll("");
    m_menu->clear();
    m_menu->addItems(names);
    m_menu->setCurrentIndex(int(names.indexOf(m_chosen)));
    if (m_menu->view()->isVisible())
        m_menu->showPopup(); // it was as tall as the list of before
}
