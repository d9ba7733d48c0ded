// The sheet up to the start of the copy.

#include "BringToLocal.h"

#include "model/connection/ConnectionDestination.h"
#include "snapshot/copy/privacy/SchemaOnServer.h"
#include "support/HttpServer.h"
#include "support/KeyRing.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QMenu>
#include <QScrollArea>

using testing::ElementsAre;
using testing::IsSupersetOf;

// Drives the sheet through its own buttons and pickers against a real source database, then checks
// the model's stage, the texts on view and the rows that arrive. Most tests open the sheet, set
// rules by their shown names and let create() run to its end. SQL sent through inShop goes past
// the program, so an open sheet learns of such a change only when a run refuses it or "Try Again"
// plans anew. Rules chosen earlier are expected to outlive such a new plan wherever the column
// still allows them. The expected lists from itemsOf keep the picker's order, so a leading
// "Choose…" means that a decision is still due.
static QStringList itemsOf(const QComboBox *picker)
{
    QStringList items;
    for (int index = 0; index < picker->count(); ++index)
        items << picker->itemText(index);
    return items;
}

// Proves silence by looking at the server: as long as the list of sessions and the start times of
// their last statements stays the same, nothing has been asked of the source.
TEST_F(BringToLocal, AsksAProductionSourceNothingBeforeOneApprovalThatCoversPlanAndCopy)
{
    // Leaves out the session that runs this very query, which would otherwise change the list each
    // time it looks.
    const QString sessions = " FROM pg_stat_activity WHERE datname = current_database() AND pid <> pg_backend_pid() "
                             "AND backend_type = 'client backend'";
    const QString activity = "SELECT string_agg(pid || ' ' || query_start, ',')" + sessions;
    // What follows on a connect is over.
    ASSERT_TRUE(eventually([&] {
        // A session must have been idle for half a second, or a late statement of the connect
        // would look like one of the sheet's. Without any session bool_and gives NULL, not "true",
        // so this also waits for the connection to be there.
        return inShop("SELECT bool_and(state = 'idle' AND now() - query_start > interval '0.5 s')::text" + sessions)
            == "true";
    }));
    const QString before = inShop(activity);
    letOwnerAnswer(false);
    openSheet();
    EXPECT_THAT(approvalRequests, ElementsAre("Brindle needs approval to plan a Local Snapshot from Shop."));
    // Equality rules out both a new statement on an open session and a new session.
    EXPECT_EQ(inShop(activity), before);
    EXPECT_TRUE(shownText().contains("“Confirm It Is You” was cancelled.")) << shownText();
    savePictures(&window, "bring-refused");

    letOwnerAnswer(true);
    clickButton(sheet, "Try Again");
    waitUntilIdle();
    EXPECT_NE(inShop(activity), before);
    EXPECT_TRUE(model().destination().sourceMajorVersion);

    // From here the owner refuses, and the approval given for the plan is forgotten program-wide.
    // The run can only complete because the plan's approval covers it, which leaves two requests:
    // one refused, one granted.
    letOwnerAnswer(false);
    rulePicker("customers.notes")->setCurrentText("Redact");
    create();
    EXPECT_EQ(model().stage(), Stage::completed) << shownText();
    EXPECT_EQ(approvalRequests.size(), 2);

    // The owner still refuses, so reaching the planned stage with the count at two shows that a
    // staging source is not put to approval at all.
    shop.connection.environment = ConnectionEnvironment::staging;
    wait(connections.connect(shop.connection));
    openSheet();
    EXPECT_EQ(model().stage(), Stage::planned);
    EXPECT_EQ(approvalRequests.size(), 2);
}

// Follows three undecided columns, each with different choices, until the last decision frees the
// button.
TEST_F(BringToLocal, ShowsTheSensitiveColumnsAsTheyAreNowAndWaitsForEachDecision)
{
    // The two types bring out different limits: details is NOT NULL and so cannot be set to NULL,
    // while secret may be NULL but has a type that cannot be redacted.
    inShop("ALTER TABLE orders ADD COLUMN details jsonb NOT NULL DEFAULT '{}', ADD COLUMN secret bit(8)");
    openSheet();
    savePictures(&window, "bring-planned");
    EXPECT_THAT(visibleTexts(sheet),
                IsSupersetOf({ "6 rows", "across 3 tables", "3 fields automatically protected", "3 need review",
                               "public.customers.notes", "public.orders.details" }));
    // "Choose…" heads the list only where no rule is proposed. The email and the password hash
    // below start with a real rule instead, and the hash cannot be kept at all.
    EXPECT_THAT(itemsOf(rulePicker("orders.details")), ElementsAre("Choose…", "Redact", "Keep original"));
    EXPECT_THAT(itemsOf(rulePicker("customers.notes")), ElementsAre("Choose…", "Redact", "Set NULL", "Keep original"));
    EXPECT_THAT(itemsOf(rulePicker("orders.secret")), ElementsAre("Choose…", "Set NULL"));
    EXPECT_TRUE(shownText().contains("copied verbatim. Its type cannot be redacted."));
    EXPECT_THAT(itemsOf(rulePicker("customers.email")), ElementsAre("Replace email", "Redact", "Keep original"));
    EXPECT_THAT(itemsOf(rulePicker("customers.password_hash")), ElementsAre("Redact", "Set NULL"));

    rulePicker("customers.notes")->setCurrentText("Keep original");
    rulePicker("orders.secret")->setCurrentText("Set NULL");
    EXPECT_THAT(visibleTexts(sheet),
                testing::Contains("Choose a privacy rule for 1 field. Next: public.orders.details"));
    EXPECT_FALSE(findButton(sheet, "Create Local Snapshot")->isEnabled());
    // Return must not get round the disabled button while orders.details is undecided.
    QTest::keyClick(sheet, Qt::Key_Return);
    EXPECT_EQ(model().stage(), Stage::planned);
    rulePicker("orders.details")->setCurrentText("Redact");
    EXPECT_TRUE(findButton(sheet, "Create Local Snapshot")->isEnabled());

    clickButton(sheet, "Show details");
    // Six are the three protected automatically and the three that needed review.
    clickButton(sheet, "Review all 6 fields");
    EXPECT_THAT(visibleTexts(sheet),
                IsSupersetOf({ "Ready", "Starting row", "public.products", "public.customers.email" }));
    EXPECT_FALSE(shownText().contains("staff"));
    savePictures(&window, "bring-unfolded");

    // The same key that did nothing before now starts the run, since each column has its rule.
    QTest::keyClick(sheet, Qt::Key_Return);
    waitUntilIdle();
    ASSERT_EQ(model().stage(), Stage::completed) << shownText();
    // Setting to NULL counts as replacing: three automatic rules, secret and details make 5, and
    // the notes are the 1 kept.
    EXPECT_THAT(visibleTexts(sheet),
                testing::Contains("6 rows · 3 tables · 5 columns replaced, 1 kept that may be private"));
    const TestDatabase copy { model().outcome()->destination, workbench.password };
    EXPECT_EQ(PostgreSQLServer::query(copy, "SELECT notes FROM customers"), "Rings at midnight");
}

// Covers columns that raise no suspicion: they start as "Keep original" and hold nothing up, but
// can still be protected, and that protection is remembered for later copies.
TEST_F(BringToLocal, ListsWhatItWouldCopyAsItIsForWhoeverKnowsBetter)
{
    // Each added column stands for one case of the options below: plain text, a number, a type
    // that cannot be redacted, an array, and a generated value. The defaults fill the existing
    // rows, so there is something to recognise in the copy.
    inShop(
        "ALTER TABLE customers DROP notes, ADD line1 text DEFAULT 'Nightingale Lane', ADD size int, ADD area bit(8), "
        "ADD findings varchar(40)[] DEFAULT '{stable}', ADD shade text GENERATED ALWAYS AS ('dark') STORED;"
        "ALTER TABLE products ADD what text DEFAULT 'Lamp'");
    openSheet();
    choose(localServer);
    EXPECT_TRUE(findButton(sheet, "Create Local Snapshot")->isEnabled()) << "they need no decision";
    clickButton(sheet, "Look through 12 other columns, copied as they are unless you choose otherwise");
    EXPECT_THAT(itemsOf(rulePicker("customers.line1")), ElementsAre("Redact", "Set NULL", "Keep original"));
    EXPECT_EQ(rulePicker("customers.line1")->currentText(), "Keep original");
    EXPECT_EQ(rulePicker("products.what")->currentText(), "Keep original");
    EXPECT_THAT(itemsOf(rulePicker("customers.size")), ElementsAre("Redact", "Set NULL", "Keep original"));
    EXPECT_THAT(itemsOf(rulePicker("customers.area")), ElementsAre("Set NULL", "Keep original"));
    // A generated column is computed by the server and takes no value of its own, so neither
    // redacting nor NULL is on offer.
    EXPECT_THAT(itemsOf(rulePicker("customers.shade")), ElementsAre("Keep original"));
    rulePicker("customers.line1")->setCurrentText("Redact");
    rulePicker("customers.findings")->setCurrentText("Set NULL");
    QCoreApplication::processEvents(); // lays out what has just been unfolded
    sheet->findChild<QScrollArea *>()->ensureWidgetVisible(rulePicker("products.what"));
    savePictures(&window, "bring-other-columns");
    // Ids stay folded behind a button of their own even when the other columns are unfolded.
    EXPECT_FALSE(rulePicker("products.id")->isVisible());
    clickButton(sheet, "Show 5 ids");
    QCoreApplication::processEvents();
    sheet->findChild<QScrollArea *>()->ensureWidgetVisible(rulePicker("products.id"));
    savePictures(&window, "bring-ids");

    // One that came since has not been reviewed, whatever its name.
    inShop("ALTER TABLE products ADD hue text DEFAULT 'rose'");
    // The plan on view does not know hue, so the run has to find it in the source and stop before
    // copying. Had it gone on, the new column would have been copied without anyone deciding.
    create();
    EXPECT_TRUE(shownText().contains("Privacy review is incomplete for: public.products.hue.")) << shownText();
    clickButton(sheet, "Try Again");
    waitUntilIdle();
    // The new plan keeps the choice made before the refusal, and only hue is left to decide.
    EXPECT_EQ(rulePicker("customers.line1")->currentText(), "Redact");
    EXPECT_TRUE(shownText().contains("It was not there at the last review.")) << shownText();
    EXPECT_FALSE(findButton(sheet, "Create Local Snapshot")->isEnabled());
    rulePicker("products.hue")->setCurrentText("Redact");
    create();
    ASSERT_EQ(model().stage(), Stage::completed) << shownText();
    const Connection saved = model().outcome()->destination;
    const TestDatabase copy { saved, wait(ConnectionSecrets::read(saved)).password.value() };
    // One row answers for both rules: line1 holds a substitute and findings is NULL. An uncast
    // boolean is printed as "t", unlike the one cast to text in the first test.
    EXPECT_EQ(PostgreSQLServer::query(copy, "SELECT line1 LIKE 'redacted%' AND findings IS NULL FROM customers"), "t");
    // Filtering by hue shows that it was redacted, while the untouched column beside it still
    // holds its default. If hue had been copied as it is, no row would be found.
    EXPECT_EQ(PostgreSQLServer::query(copy, "SELECT DISTINCT what FROM products WHERE hue <> 'rose'"), "Lamp");

    // The next copy proposes to protect them again, and what can be no more is asked about.
    inShop("UPDATE customers SET findings = '{}'; ALTER TABLE customers ALTER findings SET NOT NULL");
    openSheet();
    EXPECT_EQ(rulePicker("customers.line1")->currentText(), "Redact");
    // The remembered "Set NULL" no longer fits a NOT NULL column, so no other rule is put in its
    // place silently.
    EXPECT_EQ(rulePicker("customers.findings")->currentText(), "Choose…");
    EXPECT_EQ(rulePicker("products.what")->currentText(), "Keep original");
    EXPECT_TRUE(shownText().contains("It was replaced in an earlier copy.")) << shownText();
    // Keeping both this time sets up the next check: an earlier consent to copy a value must not
    // become the proposal for the following copy.
    rulePicker("customers.line1")->setCurrentText("Keep original");
    rulePicker("customers.findings")->setCurrentText("Keep original");
    create();
    ASSERT_EQ(model().stage(), Stage::completed) << shownText();
    inShop("ALTER TABLE products RENAME hue TO tint");
    openSheet();
    EXPECT_EQ(rulePicker("customers.line1")->currentText(), "Choose…") << "never kept unasked";
    // The column is recognised under its new name, and the text names the old one. A rename
    // therefore does not strip a column of its history.
    EXPECT_EQ(rulePicker("products.tint")->currentText(), "Choose…");
    EXPECT_TRUE(shownText().contains("It was replaced in an earlier copy as hue.")) << shownText();
}

// Works on the choices alone, without a sheet. A generated column can only be kept, so a sensitive
// one would block each copy unless keeping were allowed for it and for the column it is computed
// from.
TEST(PrivacyChoices, LetAGeneratedSecretStayWithWhatItIsComputedFrom)
{
    const SchemaOnServer server(
        "CREATE TABLE links (id int PRIMARY KEY, token text GENERATED ALWAYS AS (md5(id::text)) STORED)");
    PrivacyChoices choices(server.graph, server.tables);
    ASSERT_EQ(choices.candidates().size(), 2);
    // Walks over a copy of the candidates, so that setting an option cannot disturb the list under
    // the loop.
    for (const SensitiveColumnCandidate &candidate : QList(choices.candidates())) {
        EXPECT_TRUE(choices.availableOptions(candidate).contains(SnapshotSanitizationRule::safeToPreserve));
        choices.setOption(candidate.id, SnapshotSanitizationRule::safeToPreserve);
    }
    // An empty text means that nothing was thrown: the rules pass with both columns kept.
    EXPECT_EQ(failureOf([&] { choices.checkedRules(); }), "");
}

// Checks that a long list is shown in full, both folded and unfolded.
TEST_F(BringToLocal, OffersARuleForEachOfManyColumns)
{
    QStringList columns;
    // Each round adds one column that needs a decision and one that is protected automatically, 60
    // in all.
    for (int number = 1; number <= 30; ++number)
        columns << QString("ADD details_%1 jsonb, ADD partner%1_email text").arg(number);
    inShop("ALTER TABLE orders " + columns.join(", "));
    openSheet();
    // Counts texts that begin with a qualified column name, one for each column on offer, and
    // waits because the list need not be complete at once.
    const auto comesToOffer = [this](qsizetype count) {
        return eventually(
            [&] { return visibleTexts(sheet).filter(QRegularExpression(R"(^public\.\w+\.)")).size() == count; });
    };
    // The 30 jsonb columns and customers.notes need review. Unfolding adds the 30 partner
    // addresses and the three fields protected from the start: 31 + 33 = 64.
    EXPECT_TRUE(comesToOffer(31));
    clickButton(sheet, "Review all 64 fields");
    EXPECT_TRUE(comesToOffer(64));
}

// Columns joined by a foreign key must change alike, or the copied reference would point to a
// value that is not there. A choice on either side therefore shows on the other.
TEST_F(BringToLocal, HasOneRuleForAllThatForeignKeysJoin)
{
    // The CHECK turns down substitute addresses, which makes the first run fail and puts both
    // joined columns back to review.
    inShop("ALTER TABLE customers ADD CHECK (email LIKE '%@real.example');"
           "CREATE TABLE invitations (id int PRIMARY KEY, email text REFERENCES customers (email));"
           "INSERT INTO invitations VALUES (1, 'ottoline@real.example')");
    review(localServer);
    EXPECT_THAT(itemsOf(rulePicker("invitations.email")), ElementsAre("Replace email", "Redact", "Keep original"))
        << "what it refers to cannot be NULL";
    rulePicker("invitations.email")->setCurrentText("Redact");
    EXPECT_EQ(rulePicker("customers.email")->currentText(), "Redact");
    create();
    EXPECT_THAT(visibleTexts(sheet), testing::Contains("2 need review"));
    // This time the rule is set on the referenced side, so both directions are covered. The
    // original address satisfies the CHECK, and the run can complete.
    rulePicker("customers.email")->setCurrentText("Keep original");
    EXPECT_EQ(rulePicker("invitations.email")->currentText(), "Keep original");
    create();
    EXPECT_EQ(model().stage(), Stage::completed) << shownText();
}

// Three constraints refuse three substitutes, and one run must report them together, rather than
// one more after each new attempt.
TEST_F(BringToLocal, ShowsEveryColumnWhoseSubstitutesWereRefused)
{
    inShop("ALTER TABLE customers ADD CHECK (email LIKE '%@real.example'), ADD CHECK (first_name ~ '^Ottoline|^Bram'),"
           "ADD shade text NOT NULL DEFAULT 'teal' CHECK (shade = 'teal')");
    review(localServer);
    // Unlike the email and the first name, shade is copied as it is unless told otherwise, so it
    // has to be redacted by hand to be refused.
    rulePicker("customers.shade")->setCurrentText("Redact");
    create();
    EXPECT_THAT(visibleTexts(sheet),
                IsSupersetOf({ "public.customers.email", "public.customers.first_name", "public.customers.shade",
                               "3 need review" }));
    QCoreApplication::processEvents(); // lays out what has just been unfolded
    sheet->findChild<QScrollArea *>()->ensureWidgetVisible(rulePicker("customers.shade"));
    savePictures(&window, "bring-refused-substitutes");
    // The refused "Replace email" is gone from the list, and the picker asks again. "Redact" was
    // not tried on this column and stays.
    EXPECT_THAT(itemsOf(rulePicker("customers.email")), ElementsAre("Choose…", "Redact", "Keep original"));
    for (const char *column : { "email", "first_name", "shade" })
        rulePicker(QString("customers.") + column)->setCurrentText("Keep original");
    create();
    EXPECT_EQ(model().stage(), Stage::completed) << shownText();
}

// Lets the source change three times between review and run. Each time the run must refuse, and
// the new plan must take over what was chosen as far as it still holds.
TEST_F(BringToLocal, PlansAnewWhenTheSourceHasOutrunTheReviewAndKeepsWhatWasChosen)
{
    // Both tables are empty at the review, so the first plan has no rows from them. A later row
    // that refers to customer 1 then belongs to the copy.
    inShop("CREATE TABLE calls (id int PRIMARY KEY, caller int REFERENCES customers);"
           "CREATE TABLE visits (id int PRIMARY KEY, guest int REFERENCES customers)");
    review(localServer);
    rulePicker("customers.notes")->setCurrentText("Set NULL");
    rulePicker("customers.first_name")->setCurrentText("Keep original");
    // Each round gives the change, the refusal it causes, what the new plan shows, and the rule
    // then set for the notes. The rows go from 6 to 7 to 8. The phone makes 5 fields out of the 4
    // before. In the last round the notes become NOT NULL, so "Set NULL" falls back to "Choose…".
    for (const auto &[change, refusal, newText, notes] : {
             std::tuple { QString("INSERT INTO calls VALUES (1, 1)"), "The source rows changed", "7 rows", "Set NULL" },
             std::tuple { QString("ALTER TABLE orders ADD COLUMN phone text"),
                          "Privacy review is incomplete for: public.orders.phone", "Review all 5 fields", "Set NULL" },
             std::tuple { QString("INSERT INTO visits VALUES (1, 1); UPDATE customers SET notes = ''; ALTER TABLE "
                                  "customers ALTER notes SET NOT NULL"),
                          "The source rows changed", "8 rows", "Choose…" },
         }) {
        inShop(change);
        create();
        EXPECT_TRUE(shownText().contains(refusal)) << shownText();
        // After a refusal the outdated plan cannot be run again; the way on is a new plan.
        EXPECT_FALSE(findButton(sheet, "Create Local Snapshot"));
        clickButton(sheet, "Try Again");
        waitUntilIdle();
        // What is expected is a text in two rounds and the label of a button in the other.
        EXPECT_TRUE(shownText().contains(newText) || findButton(sheet, newText)) << shownText();
        EXPECT_EQ(rulePicker("customers.notes")->currentText(), notes);
        EXPECT_EQ(rulePicker("customers.first_name")->currentText(), "Keep original");
        EXPECT_EQ(rulePicker("customers.email")->currentText(), "Replace email");
        EXPECT_FALSE(shownText().contains("It was not there at the last review.")) << "its whole table is new";
    }
    rulePicker("customers.notes")->setCurrentText("Redact");
    create();
    EXPECT_EQ(model().stage(), Stage::completed) << shownText();
}

// Goes from a row that can be planned but not copied, to one that no longer exists, to a source
// that is no longer connected.
TEST_F(BringToLocal, SaysWhyARowCannotBePlannedOrCopied)
{
    // Without a primary key the rows of clicks cannot be told apart, so a single one that refers
    // to the customer bars the whole copy.
    inShop("CREATE TABLE clicks (customer_id int REFERENCES customers); INSERT INTO clicks VALUES (1)");
    review(localServer);
    EXPECT_THAT(visibleTexts(sheet),
                testing::Contains("public.clicks has no primary key and cannot be executed safely."));
    EXPECT_THAT(visibleTexts(sheet), testing::Contains("Cannot be copied. See “Related data”."));
    EXPECT_FALSE(findButton(sheet, "Create Local Snapshot")->isEnabled());
    savePictures(&window, "bring-warning");

    // The referring tables go first, as the foreign keys would otherwise forbid deleting the
    // customer that the sheet starts from.
    inShop("DROP TABLE clicks; DELETE FROM orders; DELETE FROM customers");
    openSheet();
    EXPECT_THAT(visibleTexts(sheet), testing::Contains("Couldn't analyze this row"));
    EXPECT_TRUE(findButton(sheet, "Try Again"));
    savePictures(&window, "bring-not-analyzed");

    // Planning uses the session of the active connection, so switching to another database under
    // the open sheet must end in a message, not in a plan of the wrong tables.
    wait(connections.connect(workbench.connection));
    clickButton(sheet, "Try Again");
    EXPECT_THAT(visibleTexts(sheet),
                testing::Contains("Reconnect to the PostgreSQL source before planning this snapshot."));
    QTest::keyClick(sheet, Qt::Key_Escape);
    EXPECT_TRUE(eventually([this] { return !sheet; }));
}

// Fifty columns that the destination lacks make a very long message, in a window of only 500
// pixels in height.
TEST_F(BringToLocal, KeepsItsControlsInReachUnderALongRefusal)
{
    for (int number = 0; number < 50; ++number)
        inShop(QString("ALTER TABLE customers ADD setting_%1 jsonb").arg(number));
    inShop("ALTER TABLE customers ADD secret bit(8)");
    window.resize(900, 500);
    review(existing);
    const auto *forAll = qobject_cast<QPushButton *>(findButton(sheet, "Choose for all…"));
    ASSERT_TRUE(forAll);
    // Decided before the rule for all is applied, to show that this rule fills in only what is
    // still open.
    rulePicker("customers.setting_7")->setCurrentText("Keep original");
    // The first entry is "Redact". It reaches setting_49, passes over the decided setting_7, and
    // names secret, whose type it does not fit.
    forAll->menu()->actions().first()->trigger();
    EXPECT_EQ(rulePicker("customers.setting_7")->currentText(), "Keep original");
    EXPECT_EQ(rulePicker("customers.setting_49")->currentText(), "Redact");
    EXPECT_THAT(visibleTexts(sheet),
                testing::Contains("“Redact” is not possible for public.customers.secret. Choose another rule there."));
    QCoreApplication::processEvents();
    sheet->findChild<QScrollArea *>()->ensureWidgetVisible(rulePicker("customers.secret"));
    savePictures(&window, "bring-not-for-all");
    rulePicker("customers.secret")->setCurrentText("Set NULL");
    create();
    EXPECT_TRUE(shownText().contains("Destination is missing column public.customers.setting_0")) << shownText();
    savePictures(&window, "bring-long-refusal");
    // The message must not squeeze the list out of sight: at least half of the window's height is
    // left to it.
    EXPECT_GT(sheet->findChild<QScrollArea *>()->height(), 250);
}

// The password of a new database needs a place to be kept, so the run has to notice the missing
// key ring before it makes a database.
TEST_F(BringToLocal, MakesNothingOnADesktopWithoutAKeyRing)
{
    review(localServer);
    KeyRing::stop();
    create();
    EXPECT_TRUE(shownText().contains("This desktop has no key ring")) << shownText();
    EXPECT_THAT(snapshotDatabases(), testing::IsEmpty());

    // A new sheet says so before it asks for anything.
    letOwnerAnswer(true);
    // Cleared so that the empty list below speaks for the new sheet alone, whose owner would have
    // approved if asked.
    approvalRequests.clear();
    openSheet();
    EXPECT_TRUE(shownText().contains("This desktop has no key ring")) << shownText();
    EXPECT_THAT(approvalRequests, testing::IsEmpty());
    KeyRing::use();
    // Saved again so that the password lies in the ring now in use, where the new plan can read
    // it.
    save(shop);
    clickButton(sheet, "Try Again");
    waitUntilIdle();
    EXPECT_EQ(model().stage(), Stage::planned) << shownText();
}

// Gives each saved connection one trait that decides whether it may be a destination, and compares
// the lists for a local server and for an existing database.
TEST_F(BringToLocal, OffersOnlyConnectionsThatMayBeWrittenInto)
{
    // Each one is a copy of Workbench under its own id, so it differs from a usable destination
    // only by the change passed in.
    const auto add = [this](const QString &name, const std::function<void(Connection &)> &change) {
        Connection connection = workbench.connection;
        connection.id = QUuid::createUuid();
        connection.name = name;
        change(connection);
        connections.saveConnection(connection);
    };
    // With a development environment Shop could be written into, so its absence from the lists
    // comes from its being the source.
    shop.connection.environment = ConnectionEnvironment::development;
    save(shop);
    add("production", [](Connection &each) { each.environment = ConnectionEnvironment::production; });
    add("staging", [](Connection &each) { each.environment = ConnectionEnvironment::staging; });
    add("read-only", [](Connection &each) { each.isReadOnly = true; });
    add("other engine", [](Connection &each) { each.type = DatabaseType::mysql; });
    add("snapshot", [](Connection &each) { each.managedSnapshot.emplace(); });
    add("far away", [](Connection &each) { each.host = "db.example.test"; });
    add("Tunnelled", [](Connection &each) { each.sshConfig.emplace(); });
    add("Annex", [](Connection &) { });
    // Marked as local and just connected to, this one is proposed ahead of Annex, which comes
    // first by name.
    add("attic", [](Connection &each) {
        each.environment = ConnectionEnvironment::local;
        each.lastConnectedAt = currentTimestamp();
    });
    const auto isNamesake = [](Connection &each) { each.host = "LOCALHOST", each.port = 1, each.database = "other"; };

    openSheet();
    const QComboBox *picker = sheet->findChild<QComboBox *>("connection");
    EXPECT_THAT(visibleTexts(sheet), testing::Contains("Local PostgreSQL · attic"));
    // A new database is made only on a server that is reached directly on this machine, so the
    // remote and the tunnelled one appear only under "Existing database". Sorting ignores case,
    // which puts attic between Annex and Workbench.
    EXPECT_THAT(itemsOf(picker), ElementsAre("Annex", "attic", "Workbench"));
    choose(existing);
    EXPECT_THAT(itemsOf(picker), ElementsAre("Annex", "attic", "far away", "Tunnelled", "Workbench"));
    EXPECT_FALSE(findButton(sheet, docker)->isEnabled());
    // Two connections of the same name cannot be told apart in the list, so both get their
    // address, including the one that was listed without it before.
    add("attic", isNamesake);
    const QString first = "attic — " + addressOf(workbench.connection);
    EXPECT_THAT(itemsOf(picker),
                ElementsAre("Annex", first, "attic — LOCALHOST:1/other", "far away", "Tunnelled", "Workbench"));
    EXPECT_THAT(visibleTexts(sheet), testing::Contains("Existing · " + first));
    savePictures(&window, "bring-destinations");

    // Loops over a copy, since deleting changes the list that is being walked.
    for (const Connection &each : QList(connections.connections())) {
        if (each.id != shop.connection.id)
            connections.deleteConnection(each.id);
    }
    openSheet();
    // With the last decision made, the missing destination is the only thing left to keep the
    // button disabled.
    rulePicker("customers.notes")->setCurrentText("Redact");
    EXPECT_TRUE(shownText().contains("Docker is unavailable.")) << shownText();
    EXPECT_FALSE(findButton(sheet, "Create Local Snapshot")->isEnabled());
    savePictures(&window, "bring-nowhere");
}

// The sheet looks for Docker again when its window becomes active, so the user need not reopen it
// after starting the engine.
TEST_F(BringToLocal, NoticesThatDockerWasStartedMeanwhile)
{
    openSheet();
    clickButton(sheet, "Change…");
    EXPECT_FALSE(findButton(sheet, docker)->isEnabled());

    // Stands in for the engine with the least it must answer. A reply to HEAD carries no body, as
    // HTTP demands.
    HttpServer engine;
    engine.replyWith([](const HttpServer::Request &request) -> HttpServer::Reply {
        return { .body = request.method == "HEAD" ? "" : R"({"ServerVersion": "1"})", .isChunked = false };
    });
    const QByteArray noEngine = qgetenv("DOCKER_HOST");
    // DOCKER_HOST expects the tcp scheme. The old value is put back at the end, or later tests
    // would look for an engine that is gone.
    qputenv("DOCKER_HOST", engine.url().replace("http", "tcp").toUtf8());
    // Taking the focus away and giving it back plays the user who starts Docker in a terminal and
    // returns.
    QWidget terminal;
    showAndActivate(&terminal);
    window.activateWindow();
    EXPECT_TRUE(eventually([this] { return findButton(sheet, docker)->isEnabled(); }));
    qputenv("DOCKER_HOST", noEngine);
}

// Tests the choice of destination without a sheet, for combinations of source, Docker and pg_dump.
TEST_F(BringToLocal, NamesWhatIsMissingForEachDestination)
{
    using Mode = DestinationChoice::Mode;
    Connection tunnelled = shop.connection, hosted = shop.connection;
    tunnelled.sshConfig.emplace();
    hosted.host = "db.abc.supabase.co";
    // The capabilities are Docker first, then pg_dump. Each of the last two texts is how the
    // obstacle begins, and empty where the mode can be used. A source behind SSH needs pg_dump
    // even for Docker, so with {true, false} only an existing database is left.
    const struct {
        Connection source;
        LocalSnapshotCapabilities capabilities;
        Mode best;
        QString againstDocker, againstLocalServer;
    } cases[] = {
        { shop.connection, { true, true }, Mode::docker, "", "" },
        { shop.connection, { true, false }, Mode::docker, "", "This source needs pg_dump" },
        { shop.connection, { false, true }, Mode::localPostgreSQL, "Docker is unavailable", "" },
        { tunnelled, { true, true }, Mode::docker, "", "" },
        { tunnelled, { true, false }, Mode::existing, "This source needs pg_dump", "This source needs pg_dump" },
        { hosted, { false, true }, Mode::existing, "Docker is unavailable", "A Supabase database needs Docker" },
    };
    for (int number = 0; const auto &each : cases) {
        SCOPED_TRACE(number++);
        DestinationChoice choice(connections, each.source);
        choice.capabilities = each.capabilities;
        choice.chooseBestMode();
        EXPECT_EQ(choice.mode, each.best);
        EXPECT_TRUE(choice.isReady());
        for (const auto &[mode, start] : { std::pair { Mode::docker, each.againstDocker },
                                           std::pair { Mode::localPostgreSQL, each.againstLocalServer } }) {
            // This check carries the empty case, because any text starts with an empty one and the
            // next line would accept it.
            EXPECT_EQ(choice.canUse(mode), start.isEmpty());
            EXPECT_TRUE(choice.obstacleTo(mode).value_or("").startsWith(start));
        }
    }
}
