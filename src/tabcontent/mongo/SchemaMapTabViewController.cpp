#include "tabcontent/mongo/SchemaMapTabViewController.h"

#include "connections/ConnectionManager.h"
#include "engines/mongo/shell/MongoShellParser.h"
#include "model/NotificationNames.h"
#include "platform/waiting/Await.h"
#include "tabcontent/mongo/SchemaMapCanvasView.h"
#include "ui/Layouts.h"
#include "ui/MenuItems.h"
#include "ui/feedback/InsetErrorBanner.h"
#include "ui/feedback/ProgressBarView.h"

#include <QBoxLayout>
#include <QMenu>

static void browseCollection(const TableInfo &collection)
{
    notifications().post(brindleBrowseCollection, { collection.schema, collection.name });
}

SchemaMapTabViewController::SchemaMapTabViewController(const TabModel &tab, TabsCoordinator &tabs,
                                                       ConnectionManager &connections)
    : TabViewController(tab, tabs),
      m_connections(connections),
      m_progressBar(new ProgressBarView),
      m_canvas(new SchemaMapCanvasView),
      m_errorBanner(new InsetErrorBanner(this))
{
    connect(m_canvas, &SchemaMapCanvasView::cardDoubleClicked, this, browseCollection);
    connect(m_canvas, &SchemaMapCanvasView::cardMenuRequested, this, &SchemaMapTabViewController::showCardMenu);

    auto *column = flushColumn(this);
    column->addWidget(m_progressBar);
    column->addWidget(m_canvas, 1);
    column->addWidget(m_errorBanner); // the map ends above it
    setFocusProxy(m_canvas);
}

void SchemaMapTabViewController::didAppear()
{
    if (m_cardsFrom.lock() != m_connections.activeEngine())
        launch(loadSchema());
}

void SchemaMapTabViewController::stopExecution()
{
    m_schemaRequest.stop();
    setLoading(false);
}

QCoro::Task<> SchemaMapTabViewController::loadSchema()
{
    const auto engine = m_connections.engineOf<DatabaseEngine>(connectionId());
    if (!engine)
        co_return;
    const auto stop = m_schemaRequest.begin();
    m_errorBanner->hide();
    setLoading(true);
    try {
        const QList<TableInfo> collections = (co_await awaitFor(this, engine->fetchSchema(stop))).tables();
        if (stop.stop_requested())
            co_return;
        m_cardsFrom = collections.isEmpty() ? nullptr : engine;
        m_canvas->setGroups(SchemaMapLayout::groups(collections));
    } catch (const std::exception &error) {
        if (stop.stop_requested())
            co_return;
        m_errorBanner->showError(errorMessage(error));
    }
    setLoading(false);
}

void SchemaMapTabViewController::setLoading(bool isLoading)
{
    if (isLoading)
        m_progressBar->startAnimating();
    else
        m_progressBar->stopAnimating();
    setExecuting(isLoading);
}

void SchemaMapTabViewController::showCardMenu(const TableInfo &collection, const QPoint &globalPosition)
{
    const MongoQueryRequest find { MongoShellParser::collectionExpression(collection.name) + ".find({}).limit(100)",
                                   collection.schema };
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    addMenuItem(*menu, "tray.full", "Browse Collection", [collection] { browseCollection(collection); });
    addMenuItem(*menu, "play.fill", find.text, [find] { notifications().post(brindleOpenMongoQuery, find); });
    menu->addSeparator();
    addCopyItem(*menu, "doc.on.clipboard", "Copy Name", collection.name);
    menu->popup(globalPosition);
}
