CREATE TABLE IF NOT EXISTS "schema_migrations" ("version" varchar NOT NULL PRIMARY KEY);
CREATE TABLE IF NOT EXISTS "ar_internal_metadata" ("key" varchar NOT NULL PRIMARY KEY, "value" varchar, "created_at" datetime(6) NOT NULL, "updated_at" datetime(6) NOT NULL);
CREATE TABLE IF NOT EXISTS "categories" ("id" integer PRIMARY KEY AUTOINCREMENT NOT NULL, "name" varchar, "about" text(1000000), "parent_id" integer, CONSTRAINT "fk_rails_82f48f7407"
FOREIGN KEY ("parent_id")
  REFERENCES "categories" ("id")
);
CREATE INDEX "index_categories_on_parent_id" ON "categories" ("parent_id");
CREATE TABLE IF NOT EXISTS "statuses" ("code" varchar(8) NOT NULL PRIMARY KEY, "weight" float DEFAULT 0.5);
CREATE TABLE IF NOT EXISTS "products" ("id" integer NOT NULL PRIMARY KEY, "type" varchar DEFAULT NULL, "title" varchar NOT NULL, "price" decimal(10,2) DEFAULT 0.0, "details" json DEFAULT '"\"{\\\"size\\\":1,\\\"a\\\":[true,null]}\""', "category_id" integer DEFAULT NULL, "person_id" integer DEFAULT NULL, "owner_type" varchar DEFAULT NULL, "owner_id" integer DEFAULT NULL, "status_id" varchar(8) DEFAULT NULL, CONSTRAINT "fk_rails_326639b9fb"
FOREIGN KEY ("person_id")
  REFERENCES "people" ("id")
 ON DELETE CASCADE, CONSTRAINT "fk_rails_fb915499a4"
FOREIGN KEY ("category_id")
  REFERENCES "categories" ("id")
, CONSTRAINT "fk_rails_fed6d7ff96"
FOREIGN KEY ("status_id")
  REFERENCES "statuses" ("code")
, CONSTRAINT price_positive CHECK (price >= 0));
CREATE INDEX "index_products_on_category_id" ON "products" ("category_id");
CREATE INDEX "index_products_on_person_id" ON "products" ("person_id");
CREATE INDEX "index_products_on_owner" ON "products" ("owner_type", "owner_id");
CREATE INDEX "index_products_on_title_and_price" ON "products" ("title", "price");
CREATE INDEX "by_lower_title" ON "products" (lower(title), price);
CREATE UNIQUE INDEX "index_products_on_type_and_title" ON "products" ("type", "title") WHERE price > 0;
CREATE TABLE IF NOT EXISTS "people_products" ("person_id" integer NOT NULL, "product_id" integer NOT NULL);
CREATE UNIQUE INDEX "index_people_products_on_person_id_and_product_id" ON "people_products" ("person_id", "product_id");
CREATE TABLE IF NOT EXISTS "stocks" ("shelf" integer NOT NULL, "slot" integer NOT NULL, "counted" datetime DEFAULT CURRENT_TIMESTAMP, PRIMARY KEY ("shelf", "slot"));
CREATE TABLE IF NOT EXISTS "people" ("id" integer NOT NULL PRIMARY KEY, "email" varchar(120) NOT NULL, "gender" varchar DEFAULT 'pending', "colour" varchar DEFAULT '#fff, "it''s" \ end', "nick" varchar DEFAULT '', "age" integer(2) DEFAULT -1, "flags" integer(1) DEFAULT 0, "visits" integer DEFAULT 1, "admin" boolean DEFAULT 0 NOT NULL, "born" date DEFAULT '2000-02-03', "wakes" time DEFAULT '2000-01-01 07:30:00', "since" datetime(6) DEFAULT '2020-01-01 00:00:00', "seen" datetime DEFAULT NULL, "avatar" blob DEFAULT NULL, "name" varchar DEFAULT NULL, "created_at" datetime(6) NOT NULL, "updated_at" datetime(6) NOT NULL);
CREATE UNIQUE INDEX "index_people_on_email" ON "people" ("email");
CREATE TABLE "badges" ("id" blob(16) NOT NULL PRIMARY KEY, "token" blob(16), "points" integer DEFAULT 1, "doubled" integer GENERATED ALWAYS AS ((points * 2)) STORED);
CREATE VIRTUAL TABLE "texts" USING fts5 (body, tokenize='porter');
CREATE VIRTUAL TABLE titles USING fts5(
 title
);
