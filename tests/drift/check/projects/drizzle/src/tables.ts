import { sql } from 'drizzle-orm';
import * as pg from 'drizzle-orm/pg-core';
import { authUsers } from 'drizzle-orm/supabase';

console.info('CREATE nothing yet: the tables are loading');

export const mood = pg.pgEnum('mood', ['happy', "it's, fine"]);
export const orderStatus = pg.pgEnum('OrderStatus', ['open', 'sent']);
export const billing = pg.pgSchema('billing');
export const currency = billing.enum('currency', ['EUR', 'USD']);
export const ticket = pg.pgSequence('ticket');

const stamps = {
    createdAt: pg.timestamp('created_at', { withTimezone: true }).notNull().defaultNow(),
    deletedAt: pg.timestamp('deleted_at', { precision: 3 }),
};

export const users = pg.pgTable('users', {
    id: pg.serial().primaryKey(),
    email: pg.varchar({ length: 100 }).notNull().unique(),
    displayName: pg.text().default("nobody; -- it's NOT NULL"),
    mood: mood().default('happy'),
    moods: mood().array(),
    rank: pg.integer().default(-1),
    isAdmin: pg.boolean('is_admin').notNull().default(false),
    ...stamps,
}, (t) => [
    pg.uniqueIndex('users_lower_email').on(sql`lower(${t.email})`).where(sql`${t.deletedAt} is null`),
    pg.index().on(t.rank.desc(), t.displayName),
    pg.check('rank_is_small', sql`${t.rank} < 100`),
    pg.pgPolicy('everybody', { using: sql`true` }),
]);

export const samples = pg.pgTable('Samples', {
    id: pg.bigint({ mode: 'number' }).primaryKey().generatedAlwaysAsIdentity(),
    number: pg.integer().generatedByDefaultAsIdentity(),
    counter: pg.bigserial({ mode: 'number' }),
    token: pg.uuid().defaultRandom(),
    small: pg.smallint().default(0),
    twice: pg.integer().generatedAlwaysAs(sql`small * 2`),
    price: pg.numeric({ precision: 10, scale: 2 }).default('9.50'),
    whole: pg.numeric({ precision: 6 }),
    ratio: pg.real().default(1.5),
    exact: pg.doublePrecision(),
    code: pg.char({ length: 2 }),
    sizes: pg.integer().array().default(sql`ARRAY[1,2]`),
    words: pg.text().array().default(['a', 'b c']),
    board: pg.integer().array().array(),
    settings: pg.jsonb().default({ shown: true, sizes: [1, 2] }),
    day: pg.date().default('2024-01-01'),
    opens: pg.time({ precision: 2 }),
    lasts: pg.interval(),
    address: pg.inet(),
    place: pg.point(),
}, (t) => [pg.index('samples_settings').using('gin', t.settings.op('jsonb_path_ops')).concurrently()]);

export const orders = billing.table('orders', {
    shop: pg.integer(),
    number: pg.integer(),
    referencesId: pg.integer('references_id').references(() => users.id, { onDelete: 'set null' }),
    status: orderStatus().notNull().default('open'),
    currency: currency(),
}, (t) => [
    pg.primaryKey({ columns: [t.shop, t.number] }),
    pg.unique().on(t.referencesId, t.status).nullsNotDistinct(),
    pg.index('orders_open').on(t.shop).where(sql`${t.status} in ('open', 'sent')`),
]);

export const orderUsers = pg.pgTable('order_users', {
    shop: pg.integer().notNull(),
    number: pg.integer().notNull(),
    userId: pg.integer('user_id').notNull().references(() => users.id, { onDelete: 'cascade' }),
}, (t) => [pg.foreignKey({ name: 'of_order', columns: [t.shop, t.number], foreignColumns: [orders.shop, orders.number] })]);

export const profiles = pg.pgTable('profiles', {
    id: pg.uuid().primaryKey().unique().references(() => authUsers.id),
});

export const admins = pg.pgView('admins').as((query) => query.select().from(users));
export const ranks = pg.pgMaterializedView('ranks').as((query) => query.select({ rank: users.rank }).from(users));
