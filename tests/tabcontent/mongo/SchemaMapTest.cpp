/*
 * Checks a tab that draws a card for each MongoDB collection or view, with the fields found in a
 * sample of its documents. The tests fill the server first, then show the tab and read the cards
 * back through their accessible texts, or through the requests and queries that a card sends out.
 * The last test shows the tab itself instead of calling open(), because it needs the tab on show
 * before there is a connection.
 */
#include "MongoTabTest.h"
#include "tabcontent/mongo/SchemaMapCardView.h"
#include "tabcontent/mongo/SchemaMapTabViewController.h"
#include "ui/feedback/ErrorBannerView.h"

#include <QClipboard>
#include <QGuiApplication>

using testing::ElementsAre;

namespace {

// Counting from 1 leaves room for the _id line that the card adds: 12 gives field01 to field11,
// which makes twelve lines with _id.
QString documentWithFields(int count)
{
    QStringList fields;
    for (int number = 1; number < count; ++number)
        fields.append(QString(R"("field%1": "text")").arg(number, 2, 10, QChar('0')));
    return "[{" + fields.join(',') + "}]";
}

class SchemaMap : public MongoTabTest<SchemaMapTabViewController> {
protected:
    void open()
    {
        connectTo(server);
        show(TabKind::schemaMap());
        finish();
    }

    QList<SchemaMapCardView *> cards() const { return tab().findChildren<SchemaMapCardView *>(); }
};

TEST_F(SchemaMap, ShowsEachCollectionOnceUnderItsDatabaseWithItsFirstFields)
{
    server.insert("orders", documentWithFields(15));
    server.insert("users", documentWithFields(12));
    server.createView("vip", "users");
    server.insert("events", R"([{"<b>a field with a name too long for any card</b>": true}])", "logs");
    server.insert("visits", '[' + QStringList(1200, "{}").join(',') + ']');
    server.createView("seen", "visits");
    open();

    EXPECT_THAT(visibleTexts(&tab()), testing::UnorderedElementsAre("shop (5)", "logs (1)"));
    QMap<QString, QStringList> lines;
    for (const SchemaMapCardView *card : cards())
        lines[card->accessibleName()] = card->accessibleDescription().split('\n');
    // The map keeps one entry for a name, so a card drawn twice would show only in this number.
    EXPECT_EQ(cards().size(), 6);
    EXPECT_THAT(lines.keys(), ElementsAre("events", "orders", "seen", "users", "vip", "visits"));
    EXPECT_EQ(lines["users"].first(), "_id  objectId");
    EXPECT_THAT(lines["users"].mid(11), ElementsAre("field11  string", "1 document read"));
    // Fifteen fields with _id: twelve are listed and three are summed up in a line.
    EXPECT_THAT(lines["orders"].mid(11), ElementsAre("field11  string", "+ 3 more", "1 document read"));
    EXPECT_EQ(lines["visits"].last(), "50 of 1,200 documents read");
    // A view comes without a total, so its card names only the sample, unlike the collection
    // beneath it.
    EXPECT_EQ(lines["seen"].last(), "50 documents read");
    savePictures(&contents, "schema-map");
}

TEST_F(SchemaMap, CardsLeadToTheCollectionAndToAQuery)
{
    server.insert("r&d", "[]");
    open();
    QStringList browsed;
    notifications().observe(brindleBrowseCollection, &contents, [&](const BrowseCollectionRequest &request) {
        browsed.append(request.database + '.' + request.name + (request.isPreview ? " as preview" : ""));
    });
    SchemaMapCardView *card = cards().first();

    QTest::mouseClick(card, Qt::LeftButton);
    // A single click must not browse. The double click and the menu then add one entry each.
    EXPECT_THAT(browsed, testing::IsEmpty());
    QTest::mouseDClick(card, Qt::LeftButton);
    chooseMenuItem(openContextMenu(card), "Browse Collection");
    EXPECT_THAT(browsed, ElementsAre("shop.r&d", "shop.r&d"));

    chooseMenuItem(openContextMenu(card), R"(db.getCollection("r&d").find({}).limit(100))");
    EXPECT_THAT(openedQueries, ElementsAre(R"(shop: db.getCollection("r&d").find({}).limit(100))"));
    chooseMenuItem(openContextMenu(card), "Copy Name");
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "r&d");
}

TEST_F(SchemaMap, SaysWhyItIsEmptyAndIsReadAgainUntilItHasCards)
{
    server.insert("orders", "[]");
    show(TabKind::schemaMap());
    // Without a connection there is nothing to read yet.
    EXPECT_FALSE(tab().isExecuting());
    wait(connections.connect(server.database().connection));

    server.setFailureReply("listDatabases", "not authorized");
    tab().didAppear();
    finish();
    EXPECT_TRUE(find<ErrorBannerView>()->isVisible());
    EXPECT_TRUE(visibleTexts(find<ErrorBannerView>()).value(0).contains("not authorized"));
    savePictures(&contents, "schema-map-failed");

    server.setReply("listDatabases", {});
    tab().didAppear();
    // Appearing again while the reading is under way must not double the card.
    tab().didAppear();
    finish();
    EXPECT_FALSE(find<ErrorBannerView>()->isVisible());
    EXPECT_EQ(cards().size(), 1);

    // Once there are cards, appearing starts no further reading.
    tab().didAppear();
    EXPECT_FALSE(tab().isExecuting());

    server.insert("customers", "[]");
    // A new connection makes the tab read again by itself, without didAppear().
    connectTo(server);
    EXPECT_TRUE(eventually([this] { return cards().size() == 2; }));
}

}
