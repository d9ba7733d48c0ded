#include "Declarations.h"
#include "StoredProject.h"
#include "platform/process/ChildProcess.h"

using enum DatabaseType;
using testing::HasSubstr;

namespace {

const QByteArray user = "@Entity() export class User { @PrimaryColumn() id: number }\n";

QByteArray post(const QByteArray &members, const QByteArray &options = {})
{
    return "@Entity(" + options + ") class Post { @PrimaryColumn() id: number; " + members + " }";
}

std::string failureWith(const QByteArray &entities, const QByteArray &dataSourceOptions = {})
{
    const QString root = projectFolder({ { "user.ts", user },
                                         { "post.ts", entities },
                                         { "source.ts", "new DataSource({" + dataSourceOptions + "})" } });
    return failureOf([&] { parseProject("TypeORM", { root, "source.ts" }); }).toStdString();
}

}

using TypeORMProject = testing::TestWithParam<DatabaseType>;
INSTANTIATE_FOR_SQL_ENGINES(TypeORMProject);

TEST_P(TypeORMProject, ShowsNoDriftAndThenExactlyEachChange)
{
    const StoredProject project("TypeORM", "typeorm", GetParam(), "src/data-source.ts");
    const QString in = GetParam() == postgresql ? "public." : "";
    project.expectNoDrift();
    project.expectEach({
        { "CREATE TABLE legacy (id integer)", {} },
        { "CREATE TABLE stray (id integer)", { in + "stray table stray missingInCode" } },
        { "ALTER TABLE blog_post DROP COLUMN score", { in + "blog_post column score missingInDB" } },
        { "ALTER TABLE users ADD COLUMN fax text", { in + "users column fax missingInCode" } },
        { "DROP TABLE blog_post_tags_tag", { in + "blog_post_tags_tag table blog_post_tags_tag missingInDB" } },
        { GetParam() == mysql ? "DROP INDEX by_rank ON blog_post" : "DROP INDEX by_rank",
          { in + "blog_post index created_at, rank missingInDB" } },
        { "ALTER TABLE users ALTER likes SET DEFAULT 'tea'",
          { in + "users column likes default" },
          { postgresql, mysql } },
        { "ALTER TABLE users ALTER version TYPE bigint", { "public.users column version type" }, { postgresql } },
        { "ALTER TABLE tag MODIFY label varchar(255)", { "tag column label nullable" }, { mysql } },
    });
}

TEST(TypeORM, KnowsSchemasEnumsAndArraysOfPostgreSQL)
{
    const StoredProject project("TypeORM", "typeorm-postgresql", postgresql, "src/data-source.ts");
    project.expectNoDrift();
    project.expectEach({
        { "CREATE TABLE public.item (id integer)", {} },
        { "ALTER TABLE billing.item ADD sku text", { "billing.item column sku missingInCode" } },
        { "ALTER TABLE shop.item ALTER labels TYPE varchar", { "shop.item column labels type" } },
    });
}

TEST(TypeORM, FindsEntitiesAndTheirBaseClassesAmongOtherFiles)
{
    const QString root = projectFolder({
        { "a/base.ts", "export class Base { @Column() wrong: string }" },
        { "b/base.ts", "export class Base<T extends {}> { @Column() kept: string; @Column() replaced: string }" },
        { "post.TS",
          "import { Base } from '@/b/base'\r\n@orm.Entity()\r\nclass Post extends Base<{}> {\r\n@Column(Number) "
          "replaced: any\r\n}" },
        { "old.ts", "// @Entity() class Old { @Column() x: string }" },
        { "film.ts", "\xff\xfe(((" },
        { "user.d.ts", user },
        { "node_modules/user.ts", user },
        { "dist/user.js", user },
        { ".cache/user.ts", user },
    });
    EXPECT_EQ(outline(parseProject("TypeORM", { root }).tables), "post(kept varchar, replaced integer)");
    const QString empty = projectFolder({ { "node_modules/user.ts", user } });
    EXPECT_EQ(failureOf([&] { parseProject("TypeORM", { empty }); }), "No models found in " + empty);
}

TEST(TypeORM, RefusesWhatItCannotModel)
{
    const std::pair<QByteArray, std::string> cases[] {
        { post("", "{ database: 'other' }"), "per-entity database routing safely in post.ts." },
        { post("", "{ schema: tenant }"), "a dynamic @Entity schema in post.ts." },
        { post("", "Tables.post"), "computed arguments of @Entity" },
        { post("@Column({ ...money }) price: string"), "computed arguments of @Column" },
        { post("@Column() @Generated('uuid') x: string"),
          "@Generated columns safely in post.ts. Connection remains available" },
        { post("@Column() @ForeignKey(() => User) x: number"), "standalone @ForeignKey decorators" },
        { "@Tree('closure-table') " + post("", "{ synchronize: false }"), "tree-entity metadata" },
        { post("@Column({ asExpression: 'id + 1' }) x: number"), "computed/generated column expressions" },
        { "@TableInheritance() " + post(""), "entity inheritance/views" },
        { post("@Column(type => Name) name: Name"), "embedded entities" },
        { "@Index(['nothing']) " + post(""), "an @Index whose columns it cannot find" },
        { "@Entity() class Post extends Stamped(Object) {}", "the base class Stamped" },
        { "@Entity() class A extends B {} class B extends A {}", "classes that extend each other" },
        { user, "multiple entities named User;" },
        { post("@ManyToOne('User') author: User"), "the target entity for a relation in post.ts." },
        { post("@ManyToOne(() => User) @JoinColumn([{ name: 'a' }]) author: User"), "composite @JoinColumn arrays" },
        { post("@PrimaryColumn() part: number; @ManyToOne(() => Post) next: Post"),
          "a single referenced column for Post.next." },
        { post("@ManyToMany(() => Tag) @JoinTable() tags: Tag[]"), "the target entity for a many-to-many relation" },
        { post("@ManyToMany(() => User) @JoinTable({ joinColumns: [] }) fans: User[]"),
          "composite many-to-many join columns" },
        { post("@ManyToMany(() => User) @JoinTable({ schema: 'x' }) fans: User[]"),
          "schema/database-qualified @JoinTable" },
        { post("@PrimaryColumn() part: number; @ManyToMany(() => User) @JoinTable() fans: User[]"),
          "primary/referenced keys for Post.fans." },
        { post("@ManyToMany(() => Post) @JoinTable() related: Post[]"),
          "duplicate junction column names for Post.related;" },
        { post("").chopped(1), "a bracket is never closed" },
        { post(QByteArray(50'000, '(')), "nested too deeply" },
        { post("// \xe4"), "not UTF-8" },
        { post("") + QByteArray(17 << 20, ' '), "larger than" },
    };
    for (const auto &[entities, message] : cases)
        EXPECT_THAT(failureWith(entities), HasSubstr(message));
    EXPECT_THAT(failureWith(post(""), "entityPrefix: 'x', namingStrategy"), HasSubstr("a custom namingStrategy"));
    EXPECT_THAT(failureWith(post(""), "entityPrefix: 'x'"), HasSubstr("model entityPrefix"));
    EXPECT_THAT(failureWith(post(""), "schema: process.env.SCHEMA"), HasSubstr("a dynamic DataSource schema"));
}

TEST(TypeORM, HandsTheDataSourceToItsCommandsThroughAShell)
{
    const auto words = [](QString command) {
        return wait(ChildProcess { "/bin/sh", { "-c", command.replace("{runner}", "printf '%s|'") } }.run())
            .standardOutput;
    };
    const QString root = projectFolder({ { "user.ts", user } });
    const ORMSchemaInfo typeScript = parseProject("TypeORM", { root, "it's $HOME/source.ts" });
    EXPECT_EQ(words(typeScript.resolveCommand),
              "typeorm-ts-node-commonjs|migration:generate|-d|it's $HOME/source.ts|it's $HOME/migrations/DriftFix|");
    EXPECT_EQ(words(typeScript.pullCommand), "typeorm-ts-node-commonjs|schema:log|-d|it's $HOME/source.ts|");
    EXPECT_EQ(words(parseProject("TypeORM", { root, "source.js" }).resolveCommand),
              "typeorm|migration:generate|-d|source.js|migrations/DriftFix|");
}
