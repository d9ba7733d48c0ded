#include "drift/check/prisma/PrismaSchemaParser.h"

#include "platform/files/Files.h"
#include "support/Testing.h"

#include <QDir>

TEST(PrismaSchemaParser, ReadsModelsWhereverTheSchemaLies)
{
    const QString root = TestRun::makeFolder();
    const PrismaSchemaParser parser;
    const auto parse = [&] { return wait(parser.parse({ root, "prisma.config.ts" })); };
    QDir(root).mkpath("node_modules/x");
    writeFileAtomically(root + "/node_modules/x/other.prisma", "model Other {\n}");
    EXPECT_EQ(failureOf(parse), "Schema file not found at schema.prisma not found under " + root);

    QDir(root).mkpath("store");
    writeFileAtomically(root + "/store/shop.prisma", R"(
        enum Role {
          ADMIN
        }
        model User {
          id       Int     @id @default(autoincrement())
          email    String? @unique @map("email_address") // was } @id
          settings Json    @default("}")
          name     String  @db.VarChar(255)
          tags     String[]
          role     Role
          posts    Post[]
          search   Unsupported("tsvector")?
          @@index([email(sort: Desc, length: 5), name])
          @@map("users")
        }
        model Post {
          authorId Int  @map("author_id")
          author   User @relation(fields: [authorId], references: [id])
          // @@map("old_posts")
        })");
    QStringList read;
    for (const TableInfo &table : parse().tables) {
        read << table.name;
        for (const ColumnDefinition &column : table.columns) {
            read << column.name + ' ' + column.dataType + (column.isNullable ? "?" : "")
                    + (column.isPrimaryKey ? " key " + column.defaultValue.value_or("") : "");
        }
        for (const IndexInfo &index : table.indexes)
            read << index.name + (index.isUnique ? "! " : " ") + index.columns.join(',');
        for (const ForeignKeyInfo &key : table.foreignKeys)
            read << key.sourceColumn + " > " + key.referencedTable + '.' + key.referencedColumn;
    }
    EXPECT_EQ(
        read,
        (QStringList { "users", "id integer key autoincrement", "email_address text?", "settings jsonb",
                       "name varchar(255)", "tags text[]", "role USER-DEFINED", "users_idx_0 email_address,name",
                       "email_address_unique! email_address", "Post", "author_id integer", "author_id > users.id" }));
}
