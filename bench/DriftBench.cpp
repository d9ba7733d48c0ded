// Reading a project of 1,000 tables and comparing it with its database's catalog.

#include "Measuring.h"
#include "drift/check/ORMSchemaParserRegistry.h"
#include "drift/check/compare/DriftComparator.h"
#include "drift/check/drizzle/PostgreSQLDDLParser.h"
#include "support/Testing.h"

#include <QCoreApplication>
#include <QDir>

namespace {

constexpr int tableCount = 1000;

/// The text for each table from `first` on, with "@N" for its number and "@P" for that of the one before.
QString repeated(const QString &text, int first = 0, int count = tableCount)
{
    QString all;
    for (int number = first; number < first + count; ++number)
        all += QString(text)
                   .replace("@N", QString::number(number))
                   .replace("@P", QString::number(std::max(number - 1, 0)));
    return all;
}

void write(const QString &path, const QString &text)
{
    QFileInfo(path).dir().mkpath(".");
    writeFileAtomically(path, text.toUtf8());
}

void writeDjango(const QString &root)
{
    constexpr int tablesPerFile = 10;
    const QString model = R"py(
class Thing@N(models.Model):
    """One of many."""
    name = models.CharField(max_length=80, unique=True)
    slug = models.SlugField()
    about = models.TextField(blank=True, help_text="What it is, in short")
    price = models.DecimalField(max_digits=10, decimal_places=2, default=0)
    stock = models.PositiveIntegerField(default=0)
    is_active = models.BooleanField(default=True)
    details = models.JSONField(null=True)
    created = models.DateTimeField(auto_now_add=True)
    parent = models.ForeignKey("Thing@P", on_delete=models.CASCADE, related_name="+")

    class Meta:
        indexes = [models.Index(fields=["price", "-created"], name="thing@N_price")]

    def __str__(self):
        return f"{self.name} ({self.price})"
)py";
    for (int first = 0; first < tableCount; first += tablesPerFile)
        write(root + QString("/app%1/models.py").arg(first),
              "from django.db import models\n" + repeated(model, first, tablesPerFile));
}

void writeRails(const QString &root)
{
    const QString table = R"(
  create_table "things@N", force: :cascade do |t|
    t.string "name", limit: 80, null: false
    t.string "slug", null: false
    t.text "about"
    t.decimal "price", precision: 10, scale: 2, default: "0.0"
    t.integer "stock", default: 0, null: false
    t.boolean "is_active", default: true
    t.jsonb "details", default: {}
    t.datetime "created", default: -> { "CURRENT_TIMESTAMP" }
    t.bigint "parent_id"
    t.index ["name"], name: "things@N_name", unique: true
    t.index ["price", "created"], name: "things@N_price"
    t.index ["parent_id"], name: "things@N_parent"
  end
)";
    const QString key = "  add_foreign_key \"things@N\", \"things@P\", column: \"parent_id\"\n";
    write(root + "/db/schema.rb", "ActiveRecord::Schema.define do\n" + repeated(table) + repeated(key) + "end\n");
}

void writeEloquent(const QString &root)
{
    const QString migration = R"(<?php
return new class extends Migration {
    public function up(): void
    {
        Schema::create('things@N', function (Blueprint $table) {
            $table->id();
            $table->string('name', 80)->unique();
            $table->string('slug');
            $table->text('about')->nullable();
            $table->decimal('price', 10, 2)->default(0);
            $table->unsignedInteger('stock')->default(0);
            $table->boolean('is_active')->default(true);
            $table->jsonb('details')->nullable();
            $table->timestamps();
            $table->foreignId('parent_id')->constrained('things@P')->cascadeOnDelete();
            $table->index(['price', 'created_at']);
        });
    }

    public function down(): void
    {
        Schema::dropIfExists('things@N');
    }
};
)";
    for (int number = 0; number < tableCount; ++number)
        write(root + QString("/database/migrations/%1_things.php").arg(10000 + number), repeated(migration, number, 1));
}

void writeTypeORM(const QString &root)
{
    write(root + "/src/base.ts", R"(
export abstract class Base {
    @PrimaryGeneratedColumn() id: number;
    @CreateDateColumn() created: Date;
}
)");
    const QString entity = R"(import { Column, Entity, Index, ManyToOne } from 'typeorm';
import { Base } from './base';

@Entity()
@Index(['price', 'created'])
export class Thing@N extends Base {
    @Column({ length: 80, unique: true }) name: string;
    @Column() slug: string;
    @Column('text', { nullable: true }) about: string | null;
    @Column('decimal', { precision: 10, scale: 2, default: 0 }) price: string;
    @Column({ default: 0 }) stock: number;
    @Column({ name: 'is_active', default: true }) isActive: boolean;
    @Column('jsonb', { nullable: true }) details: object;
    @Index() @ManyToOne(() => Thing@P, { onDelete: 'CASCADE' }) parent: Thing@P;
}
)";
    for (int number = 0; number < tableCount; ++number)
        write(root + QString("/src/thing%1.ts").arg(number), repeated(entity, number, 1));
}

QString drizzleExport()
{
    const QString table = R"sql(
CREATE TABLE "things@N" (
    "id" serial PRIMARY KEY NOT NULL,
    "name" varchar(80) NOT NULL,
    "slug" text NOT NULL,
    "about" text,
    "price" numeric(10, 2) DEFAULT '0',
    "stock" integer DEFAULT 0 NOT NULL,
    "is_active" boolean DEFAULT 'true',
    "details" jsonb,
    "created" timestamp with time zone,
    "parent_id" integer,
    CONSTRAINT "things@N_name_unique" UNIQUE("name")
);
ALTER TABLE "things@N" ADD CONSTRAINT "things@N_parent" FOREIGN KEY ("parent_id") REFERENCES "public"."things@P"("id");
CREATE INDEX "things@N_price" ON "things@N" USING btree ("price","created");
)sql";
    return repeated(table);
}

/// The declared tables as a catalog words them, so that no comparison ends at two equal texts.
SchemaInfo catalogOf(QList<TableInfo> tables)
{
    for (TableInfo &table : tables) {
        for (ColumnDefinition &column : table.columns) {
            column.dataType = column.dataType.toUpper();
            if (column.defaultValue == u"autoincrement")
                column.defaultValue = "nextval('ids'::regclass)";
            else if (column.defaultValue)
                column.defaultValue = '\'' + column.defaultValue->remove('\'') + "'::" + column.dataType;
        }
    }
    return { { { .name = "public", .tables = tables } } };
}

void measureReading(const QString &orm, const std::function<ORMSchemaInfo()> &read)
{
    const SchemaInfo live = catalogOf(read().tables);

    DriftResult result;
    const auto check = [&] { result = DriftComparator::compare(read(), live, DatabaseType::postgresql); };
    printFigure(orm, mediansInTurn({ [&] { return millisecondsOf(check); } })[0], "ms", Aim::atMost, 1000);
    if (result.totalDBTables != tableCount || !result.items.isEmpty())
        throw Error("The project of " + orm + " was not read as it was written");
}

void measure(const QString &orm, void (*writeProject)(const QString &root), const QString &configPath = {})
{
    const ORMProject project { TestRun::makeFolder(), configPath };
    writeProject(project.root);
    measureReading(orm, [&] { return wait(ORMSchemaParserRegistry::parser(orm)->parse(project)); });
}

}

int main(int argc, char **argv)
{
    TestRun::begin();
    const QCoreApplication application(argc, argv);

    printHeading("Reading and comparing a project of 1,000 tables, off the main thread");
    measure("Django", writeDjango);
    measure("Rails", writeRails);
    measure("Eloquent", writeEloquent);
    measure("TypeORM", writeTypeORM);
    measureReading("Drizzle, once its kit has exported", [sql = drizzleExport()] {
        return ORMSchemaInfo { "Drizzle", PostgreSQLDDLParser::parseSchema(sql) };
    });
}
