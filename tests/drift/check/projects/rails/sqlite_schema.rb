ActiveRecord::Schema.define(version: 2024_01_01_000000) do

  create_table "badges", id: :uuid, force: :cascade do |t|
    t.uuid "token"
    t.integer "points", default: 1
    t.virtual "doubled", type: :integer, as: "(points * 2)", stored: true
  end

  create_table "categories", force: :cascade do |t|
    t.string "name"
    t.text "about", limit: 1000000
    t.integer "parent_id"
    t.index ["parent_id"], name: "index_categories_on_parent_id"
  end

  create_table "people", force: :cascade do |t|
    t.string "email", limit: 120, null: false
    t.string "gender", default: "pending"
    t.string "colour", default: "#fff, \"it's\" \\ end"
    t.string "nick", default: ""
    t.integer "age", limit: 2, default: -1
    t.integer "flags", limit: 1, default: 0
    t.integer "visits", default: 1
    t.boolean "admin", default: false, null: false
    t.date "born", default: "2000-02-03"
    t.time "wakes", default: "2000-01-01 07:30:00"
    t.datetime "since", precision: 6, default: "2020-01-01 00:00:00"
    t.datetime "seen"
    t.binary "avatar"
    t.string "name"
    t.datetime "created_at", precision: 6, null: false
    t.datetime "updated_at", precision: 6, null: false
    t.index ["email"], name: "index_people_on_email", unique: true
  end

  create_table "people_products", id: false, force: :cascade do |t|
    t.integer "person_id", null: false
    t.integer "product_id", null: false
    t.index ["person_id", "product_id"], name: "index_people_products_on_person_id_and_product_id", unique: true
  end

  create_table "products", force: :cascade do |t|
    t.string "type"
    t.string "title", null: false
    t.decimal "price", precision: 10, scale: 2, default: "0.0"
    t.json "details", default: "\"{\\\"size\\\":1,\\\"a\\\":[true,null]}\""
    t.integer "category_id"
    t.integer "person_id"
    t.string "owner_type"
    t.integer "owner_id"
    t.string "status_id", limit: 8
    t.index "lower(title), price", name: "by_lower_title"
    t.index ["category_id"], name: "index_products_on_category_id"
    t.index ["owner_type", "owner_id"], name: "index_products_on_owner"
    t.index ["person_id"], name: "index_products_on_person_id"
    t.index ["title", "price"], name: "index_products_on_title_and_price"
    t.index ["type", "title"], name: "index_products_on_type_and_title", unique: true, where: "price > 0"
    t.check_constraint "price >= 0", name: "price_positive"
  end

  create_table "statuses", primary_key: "code", id: { type: :string, limit: 8 }, force: :cascade do |t|
    t.float "weight", default: 0.5
  end

  create_table "stocks", primary_key: ["shelf", "slot"], force: :cascade do |t|
    t.integer "shelf", null: false
    t.integer "slot", null: false
    t.datetime "counted"
  end

  create_virtual_table "texts", "fts5", ["body", "tokenize='porter'"]
  execute "CREATE VIRTUAL TABLE titles USING fts5(\n title\n)"

  add_foreign_key "categories", "categories", column: "parent_id"
  add_foreign_key "products", "categories"
  add_foreign_key "products", "people", on_delete: :cascade
  add_foreign_key "products", "statuses", primary_key: "code"
end
