#include "drift/check/django/DjangoSchemaParser.h"

#include "ProjectFolder.h"
#include "StoredProject.h"
#include "drift/check/compare/DriftComparator.h"

namespace {

using enum DatabaseType;

ORMSchemaInfo parsed(const QString &root, std::stop_token stop = {})
{
    const DjangoSchemaParser parser;
    return wait(parser.parse({ .root = root }, std::move(stop)));
}

/// "app_a(id*, b?, c_id>app_c)": "*" marks the key, "?" what may be null, ">" where a foreign key leads.
QString outline(const ORMSchemaInfo &schema)
{
    QStringList tables;
    for (const TableInfo &table : schema.tables) {
        QStringList columns;
        for (const ColumnDefinition &column : table.columns) {
            const ForeignKeyInfo *key = table.foreignKey(column.name);
            columns << column.name + (column.isPrimaryKey ? "*" : "") + (column.isNullable ? "?" : "")
                    + (key ? '>' + key->referencedTable : "");
        }
        tables << table.name + '(' + columns.join(", ") + ')';
    }
    return tables.join(' ');
}

}

using DjangoDrift = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(DjangoDrift);

TEST_P(DjangoDrift, IsNoneWhenMigratedAndThenExactlyEachChange)
{
    const StoredProject project("Django", "django", GetParam());
    project.expectNoDrift();
    project.expectEach({
        { "CREATE TABLE theirs (a integer); CREATE TABLE library_statistic (a integer)", {} },
        { "CREATE TABLE pay_refund (a integer)", { "pay_refund table pay_refund missingInCode" } },
        { "DROP TABLE markets", { "markets table markets missingInDB" } },
        { "ALTER TABLE library_author DROP COLUMN changed", { "library_author column changed missingInDB" } },
        { "ALTER TABLE library_audiobook ADD title text", { "library_audiobook column title missingInCode" } },
        { "ALTER TABLE pay_invoice RENAME COLUMN note TO memo",
          { "pay_invoice column note missingInDB", "pay_invoice column memo missingInCode" } },
        { "ALTER TABLE library_shelf DROP COLUMN plan; ALTER TABLE library_shelf ADD plan varchar(200)",
          { "library_shelf column plan nullable" } },
        { "ALTER TABLE library_author DROP COLUMN born; ALTER TABLE library_author ADD born integer",
          { "library_author column born type" } },
        { "CREATE INDEX extra ON library_loan (due)", { "library_loan index due missingInCode" } },
        { "DROP INDEX book_price", { "library_book index price, title missingInDB" }, { postgresql, sqlite } },
        { "DROP INDEX book_price ON library_book", { "library_book index price, title missingInDB" }, { mysql } },
        { "DROP INDEX book_lower_title", { "library_book index book_lower_title missingInDB" }, { postgresql } },
        { "ALTER TABLE accounts_member DROP CONSTRAINT accounts_member_email_key",
          { "accounts_member index email missingInDB" },
          { postgresql } },
        { "ALTER TABLE pay_reminder ALTER level SET DEFAULT 3",
          { "pay_reminder column level default" },
          { postgresql, mysql } },
        { "ALTER TABLE library_loan ALTER renewals TYPE bigint",
          { "library_loan column renewals type" },
          { postgresql } },
        { "ALTER TABLE library_overdue ADD FOREIGN KEY (loan_id) REFERENCES library_loan (id)",
          { "library_overdue foreignKey loan_id missingInCode" },
          { postgresql, mysql } },
    });
}

TEST(DjangoSchemaParser, KnowsTheFieldsAndIndexesThatOnlyPostgreSQLHas)
{
    const StoredProject project("Django", "django-postgresql", postgresql);
    project.expectNoDrift();
    project.expectEach({
        { "ALTER TABLE venue_room DROP CONSTRAINT room_once", { "venue_room index room_once missingInDB" } },
        { "DROP INDEX room_words", { "venue_room index words missingInDB" } },
        { "ALTER TABLE venue_room ALTER seats TYPE integer USING 1", { "venue_room column seats type" } },
    });
}

TEST(DjangoSchemaParser, ReadsFormsThatTheStoredProjectsLack)
{
    const std::pair<QByteArray, QString> cases[] {
        { "class A(models.Model):\r\n  b = models.TextField(\r\nnull=True)\r\n", "app_a(id*, b?)" },
        { "class A(Model):\n pk = CompositePrimaryKey('b_id', 'c')\n b = ForeignKey('x.B')\n c = "
          "IntegerField(db_default=1)\n"
          " d = GeneratedField(expression=F('c'), output_field=IntegerField())",
          "app_a(b_id*>x_b, c*, d?)" },
        { "class U(AbstractBaseUser): pass\nclass A(Model):\n u = TreeForeignKey(get_user_model())",
          "app_u(id*, password, last_login?) app_a(id*, u_id>app_u)" },
        { "class Round(Func):\n output_field = models.FloatField()\nclass Search(forms.Form):\n a = "
          "forms.CharField()\nclass A(Model): pass",
          "app_a(id*)" },
        { "T = 't'\nN = dict(null=True)\nclass A(Model):\n b = TextField(**N)\n class Meta:\n  db_table = T",
          "t(id*, b?)" },
        { "class Money(DecimalField): pass\nclass OwnerField(ForeignKey): pass\n"
          "class A(Model):\n b = Money(); c = OwnerField('x.C', null=True)",
          "app_a(id*, b, c_id?>x_c)" },
        { "class Note(TextField):\n def __init__(self, **more):\n  more['null'] = True\n  super().__init__(**more)\n"
          "class Code(CharField):\n def __init__(self, *a, **k):\n  k.setdefault('primary_key', True)\n"
          "class Key(Code): pass\n"
          "class Size(FloatField):\n def __init__(self, *a, **k):\n  super(Size, self).__init__(*a, null=True, **k)\n"
          "class A(Model): b = Note(); c = Key(); d = Size(); e = Size(null=False)",
          "app_a(b?, c*, d?, e)" },
        { "class Q(models.QuerySet):\n class Meta: abstract = True\nclass R(Q): pass\nclass A(Model): pass",
          "app_a(id*)" },
        { "class Named(Model):\n name = TextField()\n code = TextField()\n class Meta: abstract = True\n"
          "class A(Named):\n @property\n def code(self): return None",
          "app_a(id*, name)" },
        { "class Form(BaseModel):\n a = Field()\nclass A(A, Model): pass\nB = C\nC = B\nclass D(B): pass", "app_a()" },
    };
    for (const auto &[source, expected] : cases)
        EXPECT_EQ(outline(parsed(projectFolder({ { "app/models.py", source } }))), expected);
}

TEST(DjangoSchemaParser, LeavesOpenWhatInstalledPackagesAdd)
{
    const ORMSchemaInfo schema = parsed(projectFolder({
        { "site/settings.py",
          "AUTH_USER_MODEL = 'app.Person'\nINSTALLED_APPS = BASE + ['app.apps.Setup', 'apps.maps']" },
        { "apps/maps/models.py", "class Place(Model):\n if GIS:\n  spot = PointField()" },
        { "retired/models.py", "class Old(Model): pass" },
        { "app/tests/models/test_person.py", "class Test(TestCase): pass" },
        { "app/migrations/0002_sync.py",
          "operations = [RunSQL('CREATE TABLE app_synced (id int); ALTER TABLE maps_place ADD CHECK (id > 0)')]" },
        { "app/models.py",
          "from package import Dated, Page\n"
          "class Records(HistoricalRecords): pass\n"
          "class Kept(Model):\n log = Records(inherit=True)\n class Meta: abstract = True\n"
          "@settings.add()\nclass Word(Kept):\n texts = TranslatedFields(text=models.TextField())\n"
          "class Home(Page): pass\n"
          "class Person(Dated):\n boss = models.ForeignKey(settings.AUTH_USER_MODEL)\n age = models.IntegerField()" },
        { "venv/lib/other/models.py", "class Other(models.Model): pass" },
    }));
    const SQLTestDatabase database(
        sqlite,
        "CREATE TABLE app_home (page_ptr_id integer); CREATE TABLE app_word (id integer PRIMARY KEY NOT NULL);"
        "CREATE TABLE app_synced (id integer); CREATE TABLE app_historicalword (id integer); CREATE TABLE "
        "app_word_translation (id integer); CREATE TABLE app_word_store (id integer);"
        "CREATE TABLE app_person (id integer, dated text, boss_id integer NOT NULL REFERENCES app_person);"
        "CREATE TABLE maps_place (id integer PRIMARY KEY NOT NULL, spot text);"
        "CREATE INDEX boss ON app_person (boss_id)");
    EXPECT_EQ(outline(schema), "app_word(id*) app_person(boss_id>app_person, age) maps_place(id*)");
    const DriftResult result = DriftComparator::compare(schema, wait(database.engine->fetchSchema()), sqlite);
    EXPECT_EQ(driftLines(result), QStringList { "app_person column age missingInDB" });
    EXPECT_EQ(result.notes,
              (QStringList { "Not compared, because the settings do not name their app: retired/models.py",
                             "Not fully compared, because not all of their definition can be read from your code: "
                             "app_historicalword, app_home, app_person, app_word_translation",
                             "Not fully compared, because of the SQL in 0002_sync.py: app_synced, maps_place",
                             "What only your database has of these tables is not reported." }));
}

TEST(DjangoSchemaParser, KnowsWhereAModelLivesAndWhatOfItIsAColumn)
{
    const QString root = projectFolder({
        { "shop/__init__.py", "" },
        { "shop/models/__init__.py", "from .models import *" },
        { "shop/models/models.py",
          "class PartsField(GenericRelation): pass\n"
          "class LabelField:\n pass\n"
          "class Tag(models.Model):\n parts = PartsField('Part')\n label = LabelField()\n"
          " kind = models.ForeignKey('contenttypes.ContentType', models.CASCADE)\n"
          " site = models.ForeignKey('sites.Site', models.CASCADE)\n"
          " badge = models.ForeignKey('badges.Badge', models.CASCADE)\n"
          "class Part(models.Model):\n name = models.TextField(**options())" },
        { "models/apps.py", "" },
        { "models/models.py", "class Car(models.Model): pass" },
        { "odd/models.py", "class Odd(models.Model):\n class Meta:\n  db_table = f'{PREFIX}_a'" },
    });
    const StoredProject project("Django", { root, {}, sqlite }, R"(
        CREATE TABLE django_content_type (id integer PRIMARY KEY);
        CREATE TABLE django_site (id integer PRIMARY KEY);
        CREATE TABLE badges_badge (id integer PRIMARY KEY);
        CREATE TABLE shop_tag (id integer PRIMARY KEY, kind_id integer NOT NULL REFERENCES django_content_type (id),
                               site_id integer NOT NULL REFERENCES django_site (id),
                               badge_id integer NOT NULL REFERENCES badges_badge (id));
        CREATE INDEX a ON shop_tag (kind_id); CREATE INDEX b ON shop_tag (site_id); CREATE INDEX c ON shop_tag (badge_id);
        CREATE TABLE shop_part (id integer PRIMARY KEY, name text);
        CREATE TABLE models_car (id integer PRIMARY KEY);
        CREATE TABLE odd_a (id integer PRIMARY KEY))");
    project.expectNoDrift();
    EXPECT_EQ(project.compare().notes,
              (QStringList { "Not compared, because their db_table is computed: odd.odd",
                             "Not fully compared, because not all of their definition can be read from your code: "
                             "shop_part",
                             "What only your database has of these tables is not reported." }));
    project.expectEach({
        { "CREATE TABLE shop_old (id integer)", { "shop_old table shop_old missingInCode" } },
        { "DROP TABLE shop_tag; CREATE TABLE shop_tag (id integer PRIMARY KEY, badge_id integer NOT NULL REFERENCES "
          "badges_badge (id), "
          "kind_id integer NOT NULL REFERENCES badges_badge (id), site_id integer NOT NULL REFERENCES django_site "
          "(id));"
          "CREATE INDEX a ON shop_tag (kind_id); CREATE INDEX b ON shop_tag (site_id); CREATE INDEX c ON shop_tag "
          "(badge_id)",
          { "shop_tag foreignKey kind_id target" } },
        { "DROP TABLE models_car", { "models_car table models_car missingInDB" } },
    });
}

TEST(DjangoSchemaParser, KnowsInPartWhereAFieldMayBeNoColumn)
{
    const QByteArray imports = "from django.db import models\nfrom django.db.models import Field\n"
                               "from taggit.managers import TaggableManager\nfrom phones import PhoneField, KeyField\n";
    const std::tuple<QByteArray, QString, bool> cases[] {
        { "class TagsField(TaggableManager): pass\nclass A(models.Model): b = TagsField()", "app_a(id*)", true },
        { "class ItemKey(Mixin, models.Field): pass\nclass A(models.Model): b = ItemKey()", "app_a(id*)", true },
        { "class A(models.Model): b = PhoneField(); c = models.TextField()", "app_a(id*, c)", true },
        { "class A(models.Model): b = KeyField(primary_key=True)", "app_a(b*)", false },
        { "class Mixin: pass\nclass Name(models.CharField, Mixin): pass\nclass A(models.Model): b = Name()",
          "app_a(id*, b)", false },
        { "class A(models.Model): b = TaggableManager()", "app_a(id*)", false },
    };
    for (const auto &[source, expected, isPartlyKnown] : cases) {
        const ORMSchemaInfo schema = parsed(projectFolder({ { "app/models.py", imports + source } }));
        EXPECT_EQ(outline(schema), expected);
        EXPECT_EQ(schema.partlyKnownTables.contains("app_a"), isPartlyKnown) << source.constData();
    }
}

TEST(DjangoSchemaParser, InheritsAsDjangoDoes)
{
    const std::pair<QByteArray, QString> cases[] {
        { "class Switch:\n def note(self): pass\nclass A(Switch, Noted): pass", "app_a(id*)" },
        { "class A(Noted, Switch): pass\nclass Switch:\n def note(self): pass", "app_a(id*, note)" },
        { "class Shown(Model):\n def note(self): pass\n class Meta: abstract = True\n"
          "class Ranked(Shown):\n rank = IntegerField()\n class Meta: abstract = True\n"
          "class A(Ranked, Noted): pass\nclass B(Shown, Noted): pass",
          "app_a(id*, rank) app_b(id*, note)" },
        { "class Right(auth.Permission):\n class Meta: proxy = True\nclass A(Model): right = ForeignKey('Right')",
          "app_a(id*, right_id>)" },
    };
    for (const auto &[source, expected] : cases) {
        const QByteArray noted = "class Noted(Model):\n note = TextField()\n class Meta: abstract = True\n";
        EXPECT_EQ(outline(parsed(projectFolder({ { "app/models.py", noted + source } }))), expected)
            << source.constData();
    }
    // What a function makes may keep a history.
    const QString made = projectFolder({ { "app/models.py", "class A(audited()): b = models.TextField()" } });
    EXPECT_TRUE(parsed(made).partlyKnownTables.contains("app_historicala"));
}

TEST(DjangoSchemaParser, CountsAPackageWithoutConfigurationToTheAppAroundIt)
{
    const ORMSchemaInfo schema = parsed(projectFolder({
        { "site/settings.py", "INSTALLED_APPS = ['users']; KEYS = 'users.login.keys.KeyLogin'" },
        { "api/settings.py", "KINDS = ['keys']" },
        { "users/apps.py", "" },
        { "users/models.py", "from .login.keys.models import *" },
        { "users/login/keys/models.py", "class Key(Model): pass" },
    }));
    EXPECT_EQ(outline(schema), "users_key(id*)");
    EXPECT_TRUE(schema.optionalTables.isEmpty());
}

TEST(DjangoSchemaParser, ExpectsNoTableThatMayLieElsewhereOrBeNotInstalled)
{
    const std::pair<QByteArray, bool> cases[] {
        { "INSTALLED_APPS = ['shop.apps.Shop']", true },
        { "INSTALLED_APPS = ['shop.apps.Shop', 'users']", false },
        { "DEBUG = True", false },
    };
    for (const auto &[settings, mayLack] : cases) {
        const ORMSchemaInfo schema = parsed(
            projectFolder({ { "settings.py", settings }, { "users/models.py", "class User(AbstractUser): pass" } }));
        EXPECT_EQ(schema.optionalTables.contains("users_user"), mayLack) << settings.constData();
        EXPECT_EQ(schema.notes.isEmpty(), !mayLack);
    }
}

TEST(DjangoSchemaParser, ExpectsEachTableUnlessARouterChoosesTheDatabaseByItsModel)
{
    const std::tuple<QByteArray, QByteArray, bool> cases[] {
        { "DATABASE_ROUTERS = ['users.routers.Main']", "def allow_migrate(self, db, label, **hints): return True",
          false },
        { "DATABASE_ROUTERS = ['users.routers.Main']",
          "def allow_migrate(self, db, label):\n  'Of any label.'\n  log.debug('asked', label)\n  return db == "
          "'default'",
          false },
        { "DATABASE_ROUTERS = ['users.routers.Main']",
          "def allow_migrate(self, db, label):\n  if label == 'logs':\n   return db == 'logs'", true },
        { "DATABASE_ROUTERS = ['users.routers.Main']",
          "def allow_migrate(self, db, label):\n  if label == 'logs':\n   return True\n  return None", false },
        { "class Live:\n DATABASE_ROUTERS = ['users.routers.Child']",
          "def allow_migrate(self, db, *, model=None): return self.databases[model] == db", true },
        { "DATABASE_ROUTERS = ['package.Router']", "def allow_migrate(self, db, label): return label == db", false },
    };
    for (const auto &[settings, method, mayLack] : cases) {
        const QByteArray routers = "class Main:\n " + method + "\nclass Child(Main): pass";
        const ORMSchemaInfo schema = parsed(projectFolder({ { "settings.py", settings },
                                                            { "users/routers.py", routers },
                                                            { "users/models.py", "class User(AbstractUser): pass" } }));
        EXPECT_EQ(schema.optionalTables.contains("users_user"), mayLack) << method.constData();
        EXPECT_EQ(schema.notes.isEmpty(), !mayLack);
    }
}

TEST(DjangoSchemaParser, FindsAnAppThatIsNamedWithACapital)
{
    const ORMSchemaInfo schema = parsed(projectFolder({ { "settings.py", "INSTALLED_APPS = ['apps.Users', 'shop']" },
                                                        { "shop/models.py", "class Item(Model): pass" },
                                                        { "apps/Users/models.py", "class Person(Model): pass" } }));
    EXPECT_EQ(outline(schema), "Users_person(id*) shop_item(id*)");
    EXPECT_EQ(schema.notes, QStringList());
}

TEST(DjangoSchemaParser, CountsTheTablesOfPackagesApart)
{
    const StoredProject project(
        "Django", { projectFolder({ { "app/models.py", "class A(Model): pass" } }), {}, sqlite },
        "CREATE TABLE app_a (id integer PRIMARY KEY); CREATE TABLE auth_permission (id integer);"
        "CREATE TABLE wiki_page (id integer)");
    EXPECT_EQ(project.compare().totalDBTables, 1);
    EXPECT_EQ(project.compare().packagesText(), "2 tables belong to packages and were not compared");
}

TEST(DjangoSchemaParser, ExpectsNoTableOfAModelThatNothingImports)
{
    const ORMSchemaInfo schema = parsed(projectFolder({
        { "app/models/__init__.py", "from .order import *\nclass A(Model): pass" },
        { "app/models/order.py", "class Order(Model): pass" },
        { "app/models/price.py", "class Price(Model): pass" },
        { "app/models/tax.py", "class Tax(Model): pass" },
        { "app/admin.py", "from app.models.tax import Tax\n# from app.models.price import Price" },
    }));
    EXPECT_EQ(schema.tables.size(), 4);
    EXPECT_EQ(schema.optionalTables, QSet<QString> { "app_price" });
}

TEST(DjangoSchemaParser, KnowsWhatOtherFilesBringToAnApp)
{
    const ORMSchemaInfo schema = parsed(projectFolder({
        { "app/models.py",
          "from .log import Logged\nclass Page(Logged): pass\nclass Link(Model): pass\n"
          "class Text(Model):\n class Meta: swappable = setting('TEXT')" },
        { "app/log.py", "class Logged(Model):\n class Meta: abstract = True\nclass Entry(Model): pass" },
        { "app/translation.py",
          "from modeltranslation.translator import register\nfrom simple_history import register as keep\n"
          "from app import models\n@register(models.Page)\nclass PageOptions: fields = ('name',)\n"
          "keep(models.Link)" },
        { "app/admin.py", "from django.contrib.admin import register\nfrom .log import Entry\nregister(Entry)" },
    }));
    EXPECT_EQ(outline(schema), "app_page(id*) app_link(id*) app_text(id*) app_entry(id*)");
    EXPECT_EQ(schema.partlyKnownTables.keys(),
              (QStringList { "app_historicallink", "app_historicalpage", "app_link", "app_page" }));
    EXPECT_EQ(schema.optionalTables, QSet<QString> { "app_text" });
}

TEST(DjangoSchemaParser, FixesWithTheProjectsOwnPython)
{
    const QString root = projectFolder({ { "app/models.py", "class A(Model): pass" } });
    EXPECT_EQ(parsed(root).resolveCommand.text, "python3 manage.py makemigrations && python3 manage.py migrate");
    QDir(root).mkpath(".venv/bin");
    QFile::link("/bin/true", root + "/.venv/bin/python");
    EXPECT_EQ(parsed(root).pullCommand.text, ".venv/bin/python manage.py inspectdb");
}

TEST(DjangoSchemaParser, RefusesWhatItCannotRead)
{
    QByteArray endlessChain = "class C0(Model): pass\n";
    for (int index = 1; index < 200; ++index)
        endlessChain += QString("class C%1(C%2): pass\n").arg(index).arg(index - 1).toUtf8();
    const QString unfinished = "Failed to parse schema: ROOT/app/models.py: the last statement is never finished";
    const std::pair<QByteArray, QString> cases[] {
        { "from django.db import models\n\n# none yet\n", "No models found in ROOT" },
        { "RATE = 1.", "No models found in ROOT" },
        { "class A(Model):\n b = CharField(",
          "Failed to parse schema: ROOT/app/models.py, line 2: a bracket is never closed" },
        { "class A(Model):\n b = TextField()\n c = models.", unfinished },
        { "class A(Model):\n b = TextField()\n c =\n", unfinished },
        { "class A(Model):\n b = TextField()\nclass B(Model):\n # c", unfinished },
        { "class A(Model):\n b = TextField()\nclass B", unfinished },
        { "class A(Model):\n b = TextField()\n c", unfinished },
        { "class A(Model):\n b = TextField()\n c = models.TextF", unfinished },
        { "\xFF\xFE", "Failed to parse schema: Cannot read ROOT/app/models.py: it is not UTF-8 text" },
        { "class A(Model):\n class Meta:\n  db_table = f'{PREFIX}_a'",
          "Failed to parse schema: not one table can be named, because their db_table is computed: app.a" },
        { endlessChain, "Failed to parse schema: ROOT/app/models.py, class C101: its bases are nested too deeply" },
    };
    for (const auto &[source, message] : cases) {
        const QString root = projectFolder({ { "app/models.py", source } });
        EXPECT_EQ(failureOf([&] { parsed(root); }).replace(root, "ROOT"), message);
    }

    std::stop_source stop;
    stop.request_stop();
    EXPECT_THROW(parsed(projectFolder({}), stop.get_token()), UserCancelled);
}
