/*
 * Pins down how a ConnectionDraft takes in URLs, form fields and saved records, and what it gives
 * back. Input arrives through setConnectionString, setMongoOverrideURI, setType or plain fields;
 * problemsOf and notesOn judge the state, and appliedTo lays it over a record. Passwords take
 * another way out, through typedSecrets, and do not belong in the record. Most tests are tables
 * whose rows pass through one loop with a fresh draft per row.
 */
#include "connectioneditor/DraftChecks.h"
#include "connections/ssh/SSHConfigResolver.h"
#include "support/Testing.h"

#include <QDir>

namespace {

using enum DatabaseType;
using Draft = ConnectionDraft;

// Shared by the database port, the SSH port and the ports in a MongoDB host list.
const QString portProblem = "The port must be a number from 1 to 65535.";

/// A new draft on the page "Details".
Draft draftFor(DatabaseType type)
{
    Draft draft;
    draft.useConnectionURL = false;
    // The type brings its defaults along: the records expected further down show port 5432 and
    // user postgres for PostgreSQL, 3306 and root for MySQL.
    draft.setType(type);
    return draft;
}

void addTunnel(Draft &draft)
{
    // The SSH port and the login method keep their defaults; the port comes out as 22 in the
    // expected record.
    draft.sshEnabled = true;
    draft.sshHost = "bastion";
    draft.sshUser = "ada";
}

// Laying the draft over the record it began with lets values that the form did not touch come
// through.
Connection recordOf(const Draft &draft) { return draft.appliedTo(draft.original); }

}

TEST(ConnectionDraft, AURLGivesItsFieldsAndItsPassword)
{
    // Passwords may hold raw URL characters: a /, ?, # or @ before the @ that ends the login
    // belongs to the login, while an @ among the options does not. Escapes are decoded only if the
    // whole password is validly escaped, so p%40ss%2F gives p@ss/ but 100%sure%21 stays as typed,
    // since %su is no escape. The placeholder [YOUR-PASSWORD] counts as no password, and a missing
    // port becomes the engine's default.
    const std::pair<QString, QString> cases[] = {
        { " postgres://ada:pw@db:6432/shop?sslmode=verify-full\n", "postgresql ada pw db 6432 shop" },
        { "MariaDB://root@[::1]/shop", "mysql root  ::1 3306 shop" },
        { "postgresql://ada:p%40ss%2F@db/shop", "postgresql ada p@ss/ db 5432 shop" },
        { "postgresql://ada:100%sure%21@db/shop", "postgresql ada 100%sure%21 db 5432 shop" },
        { "postgresql://ada:p@s:s@db/shop", "postgresql ada p@s:s db 5432 shop" },
        { "postgresql://ada:a/b?c#d@db/shop", "postgresql ada a/b?c#d db 5432 shop" },
        { "postgresql://ada:12#34@db", "postgresql ada 12#34 db 5432 " },
        { "postgresql://ada:12/34@db", "postgresql ada 12/34 db 5432 " },
        { "postgresql://ada:[YOUR-PASSWORD]@db/shop", "postgresql ada  db 5432 shop" },
        { "postgresql://ada:pw@db/shop?application_name=a@b", "postgresql ada pw db 5432 shop" },
        { "mongodb://ada:p@ss/word@a:1,b:2/shop", "mongodb ada p@ss/word a 1 shop" },
        { "mongodb://ada:p@ss?word@db/shop", "mongodb ada p@ss?word db 27017 shop" },
        { "mongodb://alice@foo:bar@db", "mongodb alice@foo bar db 27017 " },
        { "mongodb://ada:12?34@db", "mongodb ada 12?34 db 27017 " },
        { "mongodb://ada:pw@db/?appName=a?b@c&authMechanismProperties=SERVICE_NAME:x", "mongodb ada pw db 27017 " },
    };
    for (const auto &[url, expected] : cases) {
        Draft draft;
        // Key by key: nothing that a half-typed URL seemed to say may stay.
        for (qsizetype length = 1; length <= url.size(); ++length)
            draft.setConnectionString(url.left(length));
        // An empty field keeps its place in the joined text: a missing password shows as two
        // spaces in a row, a missing database as one space at the end.
        const QStringList fields { rawValue(draft.dbType), draft.user, draft.password.text, draft.host, draft.port,
                                   draft.database };
        EXPECT_EQ(fields.join(' '), expected) << url;
        EXPECT_TRUE(problemsOf(draft).isEmpty()) << url;
    }
}

TEST(ConnectionDraft, AnUnreadableURLIsToldWhy)
{
    // Ports are checked at both ends of the range (0 and 70000) and in later hosts of a MongoDB
    // list too. The mode "allow" is refused although libpq knows it, because the editor offers
    // five modes without it.
    const std::pair<QString, QString> cases[] = {
        { "redis://ada:pw@db", "Start with postgresql://, mysql://, sqlite:// or mongodb://." },
        { "postgresql://ada:pw@/shop", "The URL names no host." },
        { "mongodb://:27017", "The URL names no host." },
        { "mysql://ada:p/w@db:0/shop", portProblem },
        { "postgresql://db:port/shop", portProblem },
        { "mongodb://a:1,b:70000", portProblem },
        { "postgresql://ada:pw@db?sslmode=allow",
          "sslmode must be disable, prefer, require, verify-ca or verify-full." },
        { "mysql://ada:pw@db?ssl-mode=STRICT", "ssl-mode must be disable, prefer, require, verify-ca or verify-full." },
        { "postgresql://my server/shop?sslmode=require", "This URL cannot be read. Enter the details instead." },
        { "sqlite://", "This URL cannot be read. Enter the details instead." },
    };
    for (const auto &[url, expected] : cases) {
        Draft draft;
        draft.setConnectionString(url);
        // The whole list is compared, so one mistake must not set off a second message.
        EXPECT_EQ(problemsOf(draft).values(), QStringList { expected }) << url;
    }
}

TEST(ConnectionDraft, WhatAURLAsksForInVainIsNamed)
{
    // In the first row sslmode is put to use, and the other three options are named in the order
    // of the URL. The fragment #x is dropped without a word. A MongoDB URL gets no such line for
    // replicaSet.
    const std::pair<QString, QString> cases[] = {
        { "postgresql://ada:a?b@db/shop?options=-csearch_path%3Dsales&sslmode=require&ssl=false&connect_timeout=5#x",
          "PostgreSQL · ada · db:5432 · shop\nNot used: options, ssl, connect_timeout." },
        { "mysql://ada@db/shop?ssl-mode=REQUIRED", "MySQL · ada · db:3306 · shop" },
        { "mongodb://ada@db/shop?replicaSet=rs0", "MongoDB · ada · db:27017 · shop" },
    };
    for (const auto &[url, note] : cases) {
        Draft draft;
        draft.setConnectionString(url);
        // The note repeats what was understood, so that a misread URL is noticed, but leaves the
        // password out.
        EXPECT_EQ(notesOn(draft)[DraftField::url], note) << url;
    }
}

TEST(ConnectionDraft, AURIWithASecretAmongItsOptionsCannotBeSaved)
{
    // A password in the login part is no problem, since it can be taken out and kept apart; a
    // secret among the options would stay in the saved URI. Names are told as the URL spells them.
    // In the last row %3A must be decoded to a colon before AWS_SESSION_TOKEN can be told from its
    // value.
    const std::pair<QString, QString> cases[] = {
        { "tls=true&tlsCertificateKeyFilePassword=a@b", "tlsCertificateKeyFilePassword" },
        { "SSLClientCertificateKeyPassword=s", "SSLClientCertificateKeyPassword" },
        { "proxyHost=p&proxyPassword=s", "proxyPassword" },
        { "authMechanismProperties=SERVICE_NAME:x,AWS_SESSION_TOKEN%3As", "AWS_SESSION_TOKEN" },
    };
    for (const auto &[options, secret] : cases) {
        const QString uri = "mongodb://ada:pw@db/?" + options;
        // The same URI comes in by three ways: pasted on the page "URL", typed as an override on
        // the page "Details", and read from a record saved earlier.
        Draft pasted, overridden = draftFor(mongodb), old({ .type = mongodb, .connectionString = uri });
        pasted.setConnectionString(uri);
        overridden.setMongoOverrideURI(uri);
        const QString problem
            = "Take " + secret + " out of the URL: its secret would be saved in a file, in the clear.";
        for (const Draft &draft : { pasted, overridden, old })
            EXPECT_EQ(problemsOf(draft).values(), QStringList { problem }) << uri;
    }
}

TEST(ConnectionDraft, EachWrongFieldHasItsMessage)
{
    const QString srvProblem = "SRV takes one host name without a port.";
    // Each edit breaks one thing in a new draft of its type. A host of blanks counts as empty, and
    // "~" is a folder, not a database file. The SQLite row with no edit shows that an untouched
    // draft already lacks its file.
    const struct {
        DatabaseType type;
        std::function<void(Draft &)> edit;
        DraftField field;
        QString message;
    } cases[] = {
        { postgresql, [](Draft &d) { d.host = " "; }, DraftField::host, "Enter the server's name or address." },
        { postgresql, [](Draft &d) { d.host = "postgres://ada:pw@db"; }, DraftField::host,
          "This is a URL. Paste it on the page “URL”." },
        { mysql, [](Draft &d) { d.port = "33o6"; }, DraftField::port, portProblem },
        { sqlite, [](Draft &) {}, DraftField::file, "Choose a database file." },
        { sqlite, [](Draft &d) { d.filePath = "~"; }, DraftField::file, "Choose a database file." },
        { sqlite, [](Draft &d) { d.filePath = "~/nowhere/a.db"; }, DraftField::file, "This folder does not exist." },
        { sqlite,
          [](Draft &d) {
              // The file itself need not exist, only its folder, so the missing key is the single
              // complaint.
              d.filePath = "~/a.db";
              d.sqliteEncryptionEnabled = true;
          },
          DraftField::sqliteKey, "Enter the encryption key." },
        { mysql,
          [](Draft &d) {
              addTunnel(d);
              // An emptied SSH port is an error; it does not fall back to 22.
              d.sshPort = "";
          },
          DraftField::sshPort, portProblem },
        { mysql,
          [](Draft &d) {
              addTunnel(d);
              // The key path is left at its default, so this row relies on a home folder without
              // ~/.ssh/id_rsa.
              d.sshAuthMethod = SSHAuthMethod::keyFile;
          },
          DraftField::sshKeyPath, "There is no key file at ~/.ssh/id_rsa." },
        { mongodb,
          [](Draft &d) {
              d.mongoUseSrv = true;
              d.host = "a:1";
          },
          DraftField::host, srvProblem },
        { mongodb,
          [](Draft &d) {
              // The same rule as in the row above, but the message goes to the field where the
              // hosts were entered: the list here, the single host there.
              d.mongoUseSrv = true;
              d.setMongoHosts("a, b");
          },
          DraftField::mongoHosts, srvProblem },
        { mongodb, [](Draft &d) { d.setMongoHosts("a:1, b:0"); }, DraftField::mongoHosts, portProblem },
        { mongodb,
          [](Draft &d) {
              // Two hosts in the URI clash with the tunnel. The URI is valid by itself, so the
              // problem is filed under the tunnel.
              addTunnel(d);
              d.setMongoOverrideURI("mongodb://a,b");
          },
          DraftField::sshTunnel, "An SSH tunnel leads to one server. Name one host and turn SRV off." },
        { mongodb, [](Draft &d) { d.setMongoOverrideURI("mysql://db"); }, DraftField::mongoURI,
          "Start with mongodb:// or mongodb+srv://." },
    };
    for (const auto &[type, edit, field, message] : cases) {
        Draft draft = draftFor(type);
        edit(draft);
        EXPECT_EQ(problemsOf(draft).values(), QStringList { message });
        // The comparison above covers the text and the number of problems; this one covers the
        // field at which the message appears.
        EXPECT_TRUE(problemsOf(draft).contains(field)) << message;
    }
}

TEST(ConnectionDraft, EachEnginesFormGivesItsRecord)
{
    // None of the edits sets a name, so the rows also show where it comes from: the database, else
    // the host, else the file name without its last suffix.
    const std::pair<std::function<void(Draft &)>, Connection> cases[] = {
        { [](Draft &d) {
             // Blanks around a value are trimmed, which holds for the name taken from it too.
             d.database = " shop ";
             d.chosenSSLMode = SSLMode::require;
             addTunnel(d);
         },
          { .name = "shop",
            .type = postgresql,
            .host = "localhost",
            .port = 5432,
            .user = "postgres",
            .database = "shop",
            .sslMode = SSLMode::require,
            .sshConfig = SSHConfig { "bastion", 22, "ada" } } },
        { [](Draft &d) { d.dockerContainer = "db"; },
          { .name = "localhost",
            .type = mysql,
            .host = "localhost",
            .port = 3306,
            .user = "root",
            .sslMode = SSLMode::disable,
            .dockerContainer = "db" } },
        { [](Draft &d) {
             // Only the last suffix goes, so my.notes.db becomes my.notes, and ~ is written out as
             // the home folder. The tunnel is dropped, as a local file has no use for one.
             d.filePath = "~/my.notes.db";
             addTunnel(d);
         },
          { .name = "my.notes",
            .type = sqlite,
            .database = "my.notes",
            .filePath = QDir::homePath() + "/my.notes.db" } },
        { [](Draft &d) {
             // The first entry also fills host and port. The list keeps "b" as it was typed,
             // without adding a port.
             d.setMongoHosts("a:1, b");
             d.mongoTLS = true;
             d.mongoReplicaSet = "rs0";
         },
          { .name = "a",
            .type = mongodb,
            .host = "a",
            .port = 1,
            .mongoHosts = QStringList { "a:1", "b" },
            .mongoReplicaSet = "rs0",
            .mongoTLS = true } },
        { [](Draft &d) {
             // One host alone goes into the plain host field and makes no list.
             d.setMongoHosts("cluster");
             d.mongoUseSrv = true;
         },
          { .name = "cluster", .type = mongodb, .host = "cluster", .mongoUseSrv = true } },
        { [](Draft &d) { d.setMongoOverrideURI("mongodb://ada:pw@db/shop?w=2"); },
          { .name = "shop",
            .type = mongodb,
            .host = "db",
            .port = 27017,
            .user = "ada",
            .database = "shop",
            .connectionString = "mongodb://ada@db/shop?w=2" } },
    };
    // Taken by value because the table is const and the expected record is completed below.
    for (auto [edit, expected] : cases) {
        Draft draft = draftFor(expected.type);
        edit(draft);
        // Every new draft has an id and a creation time of its own, which no table could foretell.
        expected.id = draft.original.id;
        expected.createdAt = draft.original.createdAt;
        EXPECT_EQ(recordOf(draft), expected) << expected.name;
    }
}

TEST(ConnectionDraft, SavingWritesOnlyWhatWasChanged)
{
    // Records with values that a careless save would tidy away: a key path left over beside agent
    // login, a SQLite path kept only in database, a write concern of the user's own, flags that
    // are false and not unset, and a host that contradicts its URI.
    const Connection records[] = {
        { .host = "db",
          .port = 1,
          .color = ConnectionColor::red,
          .sshConfig = SSHConfig { "bastion", 22, "ada", SSHAuthMethod::agent, "~/old-key", "/run/agent" },
          .isFavorite = true,
          .isReadOnly = true,
          .lastConnectedAt = currentTimestamp() },
        { .type = sqlite, .host = "localhost", .database = "~/path-only.db", .sslMode = SSLMode::disable },
        { .type = mongodb, .host = "db", .mongoWriteConcern = "two-regions", .mongoUseSrv = false, .mongoTLS = false },
        { .type = mongodb, .host = "stale", .connectionString = "mongodb://ada@db/?tls=true", .mongoAuthSource = "x" },
    };
    for (Connection record : records) {
        Draft draft(record);
        EXPECT_EQ(recordOf(draft), record) << record.host;
        // One real change must not make the other fields get rewritten. Draft and record are
        // renamed together, so they have to stay equal.
        draft.name = record.name = "Renamed";
        EXPECT_EQ(recordOf(draft), record) << record.host;
    }
}

TEST(ConnectionDraft, AnotherEngineKeepsOwnValuesAndDropsTheOldEnginesFields)
{
    Draft draft({ .name = "Shop",
                  .type = mongodb,
                  .host = "db",
                  .port = 27017,
                  .user = "ada",
                  .isReadOnly = true,
                  .mongoReplicaSet = "rs0",
                  .mongoTLS = false });
    draft.setType(mysql);
    // The switch leaves draft.original alone, so it can serve as the base. Name, host and user are
    // kept.
    Connection expected = draft.original;
    expected.type = mysql;
    // The port 27017 gives way to MySQL's own. The read-only mark does not carry over to another
    // engine, and the MongoDB options are unset again.
    expected.port = 3306;
    expected.isReadOnly = false;
    expected.mongoReplicaSet.reset();
    expected.mongoTLS.reset();
    EXPECT_EQ(recordOf(draft), expected);
}

TEST(ConnectionDraft, AnOldURIGivesUpItsPasswordAndAnEmptiedOneItsOptions)
{
    // A password inside a saved URI is taken out as soon as the draft is built and decoded on the
    // way, old%21 to old!. It then counts as typed, so saving can move it out of the record.
    Draft draft({ .type = mongodb, .connectionString = "mongodb://ada:old%21@db/shop?authSource=admin" });
    EXPECT_EQ(recordOf(draft).connectionString, "mongodb://ada@db/shop?authSource=admin");
    EXPECT_EQ(draft.typedSecrets().password, "old!");

    // Emptying the URI must not lose what it said: authSource=admin moves to the field for it, and
    // the password stays.
    draft.setMongoOverrideURI({});
    EXPECT_EQ(recordOf(draft).connectionString, std::nullopt);
    EXPECT_EQ(recordOf(draft).mongoAuthSource, "admin");
    EXPECT_EQ(draft.typedSecrets().password, "old!");
}

TEST(ConnectionDraft, TheMarkOfAReadOnlyFileEndsWithTheFile)
{
    const Connection demo { .name = "Demo", .type = sqlite, .filePath = "/demo.sqlite", .isReadOnly = true };
    // The mark belongs to the file: a new name leaves it, while another path or another engine
    // takes it away.
    const std::pair<std::function<void(Draft &)>, bool> cases[] {
        { [](Draft &draft) { draft.name = "Mine"; }, true },
        { [](Draft &draft) { draft.filePath = "/mine.sqlite"; }, false },
        { [](Draft &draft) { draft.setConnectionString("postgresql://ada@db/shop"); }, false },
    };
    for (int number = 0; const auto &[edit, isReadOnly] : cases) {
        Draft draft(demo);
        edit(draft);
        EXPECT_EQ(draft.appliedTo(demo).isReadOnly, isReadOnly) << ++number;
    }
}

TEST(ConnectionDraft, AFileThatIsYetToBeMadeCountsAsNeverConnected)
{
    // The path of the running test program is a file that surely exists, whatever the machine.
    const Connection saved { .type = DatabaseType::sqlite,
                             .filePath = QCoreApplication::applicationFilePath(),
                             .lastConnectedAt = currentTimestamp() };
    ConnectionDraft draft(saved);
    EXPECT_TRUE(draft.appliedTo(saved).lastConnectedAt);
    // No file has this name, so connecting would create one and the old time of connection would
    // be untrue.
    draft.filePath += ".new";
    EXPECT_FALSE(draft.appliedTo(saved).lastConnectedAt);
}

TEST(ConnectionDraft, AnAliasBringsOnlyAKeyFileThatExists)
{
    const QString existing = QCoreApplication::applicationFilePath();
    // The order of choice: the alias's key file if it exists, else the agent if SSH_AUTH_SOCK is
    // not empty, else a password. The first row shows that an existing key beats an agent.
    const std::tuple<QString, QByteArray, SSHAuthMethod> cases[] = {
        { existing, "/run/agent", SSHAuthMethod::keyFile },
        { "~/.ssh/missing", "/run/agent", SSHAuthMethod::agent },
        { "~/.ssh/missing", "", SSHAuthMethod::password },
    };
    for (const auto &[keyFile, agentSocket, expected] : cases) {
        // Set before takeSSHSettings, since the login method is chosen in that call.
        qputenv("SSH_AUTH_SOCK", agentSocket);
        Draft draft;
        draft.takeSSHSettings({ .hostname = "bastion", .port = 2222, .user = "ada", .identityFile = keyFile });
        EXPECT_EQ(draft.sshAuthMethod, expected) << keyFile;
        // The path is taken over exactly when the key file is chosen; a missing file's path must
        // not stay in the form.
        EXPECT_EQ(draft.sshKeyPath == keyFile, expected == SSHAuthMethod::keyFile);
        EXPECT_EQ(draft.sshPort, "2222");
    }
    // The environment belongs to the whole process, so the variable must not reach later tests.
    qunsetenv("SSH_AUTH_SOCK");
}

TEST(ConnectionDraft, AURLThatNamesNoSSLModeLeavesTheSavedOne)
{
    using enum SSLMode;
    const Connection saved { .host = "db", .port = 5432, .user = "ada", .database = "old", .sslMode = verifyFull };
    // The text "sslmode=" inside a password is no option. Option names are matched without regard
    // to case and with an underscore too, so SSLMODE=require and ssl_mode=required both count. In
    // the last row the engine changes, and the mode saved for PostgreSQL is not carried to MySQL.
    const std::pair<const char *, SSLMode> cases[] = {
        { "postgresql://ada@db/shop", verifyFull },
        { "postgresql://ada:sslmode=@db/shop?connect_timeout=5", verifyFull },
        { "postgresql://ada@db/shop?SSLMODE=require", require },
        { "mysql://ada@db/shop?ssl_mode=required", require },
        { "mysql://ada@db/shop", prefer },
    };
    for (const auto &[url, mode] : cases) {
        ConnectionDraft draft(saved);
        draft.setConnectionString(url);
        const Connection edited = draft.appliedTo(saved);
        EXPECT_EQ(edited.database, "shop");
        EXPECT_EQ(edited.sslMode, mode) << url;
    }
}

TEST(ConnectionDraft, AMySQLOnThisMachineGoesWithoutSSLUntilAModeIsChosen)
{
    using enum SSLMode;
    const struct {
        const char *url;
        SSLMode mode;
        bool usesTunnel = false;
    } cases[] = {
        { "mysql://root@localhost/shop", disable },      { "mysql://root@127.0.0.1/shop", disable },
        { "mysql://root@[::1]/shop", disable },          { "mysql://root@localhost/shop?sslmode=prefer", prefer },
        { "mysql://root@localhost/shop", prefer, true }, { "mysql://root@localhost.example.com/shop", prefer },
        { "postgresql://ada@localhost/shop", prefer },
    };
    for (const auto &[url, mode, usesTunnel] : cases) {
        ConnectionDraft draft;
        draft.setConnectionString(url);
        // The tunnel is switched on after the URL was read, so the mode has to be worked out when
        // the draft is applied and not while the URL is parsed.
        draft.sshEnabled = usesTunnel;
        const Connection saved = draft.appliedTo(draft.original);
        EXPECT_EQ(saved.sslMode, mode) << url;

        // Once saved, the mode is a value like others: a record stored with "disable" keeps it
        // when its host is edited, and is not worked out anew.
        ConnectionDraft reopened(saved);
        reopened.host = "127.0.0.2";
        EXPECT_EQ(reopened.appliedTo(saved).sslMode, mode) << url;
    }
}
