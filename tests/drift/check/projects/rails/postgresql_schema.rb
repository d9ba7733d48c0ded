ActiveRecord::Schema.define(version: 2024_01_01_000000) do

  # These are extensions that must be enabled in order to support this database
  enable_extension "citext"
  enable_extension "pgcrypto"
  enable_extension "plpgsql"

  create_table "categories", id: :serial, force: :cascade do |t|
    t.string "name"
    t.text "about"
    t.integer "parent_id"
    t.index ["parent_id"], name: "index_categories_on_parent_id"
  end

  create_table "events", id: :uuid, default: -> { "gen_random_uuid()" }, force: :cascade do |t|
    t.string "tags", default: [], array: true
    t.text "words", default: ["a b", "c"], array: true
    t.integer "marks", default: [1, 2], array: true
    t.jsonb "payload", default: {"a"=>{}, "theme"=>"dark"}
    t.jsonb "list", default: []
    t.citext "handle"
    t.inet "address", default: "127.0.0.1"
    t.interval "lasts", default: "P1D"
    t.tsrange "during"
    t.bit_varying "mask"
    t.bigserial "number", null: false
    t.index ["payload"], name: "index_events_on_payload", using: :gin
  end

# Could not dump table "feelings" because of following StandardError
#   Unknown type 'mood' for column 'mood'

  create_table "people", comment: "Those who do # things", force: :cascade do |t|
    t.string "email", limit: 120, null: false
    t.string "gender", default: "pending"
    t.string "colour", default: "#fff, \"it's\" \\ end"
    t.string "nick", default: ""
    t.integer "age", limit: 2, default: -1
    t.integer "flags", limit: 2, default: 0
    t.bigint "visits", default: 1
    t.boolean "admin", default: false, null: false
    t.date "born", default: "2000-02-03"
    t.time "wakes", default: "2000-01-01 07:30:00"
    t.datetime "since", precision: 6, default: "2020-01-01 00:00:00"
    t.datetime "seen", default: -> { "CURRENT_TIMESTAMP" }
    t.binary "avatar"
    t.string "name"
    t.datetime "created_at", precision: 6, null: false
    t.datetime "updated_at", precision: 6, null: false
    t.index ["email"], name: "index_people_on_email", unique: true
  end

  create_table "people_products", id: false, force: :cascade do |t|
    t.bigint "person_id", null: false
    t.bigint "product_id", null: false
    t.index ["person_id", "product_id"], name: "index_people_products_on_person_id_and_product_id", unique: true
  end

  create_table "products", force: :cascade do |t|
    t.string "type"
    t.string "title", null: false
    t.decimal "price", precision: 10, scale: 2, default: "0.0"
    t.json "details", default: {"size"=>1, "a"=>[true, nil]}
    t.integer "category_id"
    t.bigint "person_id"
    t.string "owner_type"
    t.bigint "owner_id"
    t.string "status_id", limit: 8
    t.index "lower((title)::text), price", name: "by_lower_title"
    t.index ["category_id"], name: "index_products_on_category_id"
    t.index ["owner_type", "owner_id"], name: "index_products_on_owner"
    t.index ["person_id"], name: "index_products_on_person_id"
    t.index ["title", "price"], name: "index_products_on_title_and_price", order: { price: :desc }
    t.index ["type", "title"], name: "index_products_on_type_and_title", unique: true, where: "(price > (0)::numeric)"
    t.check_constraint "price >= (0)::numeric", name: "price_positive"
  end

  create_table "statuses", primary_key: "code", id: { type: :string, limit: 8 }, force: :cascade do |t|
    t.float "weight", default: 0.5
  end

  create_table "stocks", primary_key: ["shelf", "slot"], force: :cascade do |t|
    t.integer "shelf", null: false
    t.integer "slot", null: false
    t.datetime "counted", default: -> { "CURRENT_TIMESTAMP" }
  end

  add_foreign_key "categories", "categories", column: "parent_id"
  add_foreign_key "products", "categories"
  add_foreign_key "products", "people", on_delete: :cascade
  add_foreign_key "products", "statuses", primary_key: "code"
end
