CREATE EXTENSION IF NOT EXISTS citext WITH SCHEMA public;
CREATE EXTENSION IF NOT EXISTS pgcrypto WITH SCHEMA public;
CREATE TYPE public.mood AS ENUM (
    'good'
);
CREATE TABLE public.ar_internal_metadata (
    key character varying NOT NULL,
    value character varying,
    created_at timestamp(6) without time zone NOT NULL,
    updated_at timestamp(6) without time zone NOT NULL
);
CREATE TABLE public.categories (
    id integer NOT NULL,
    name character varying,
    about text,
    parent_id integer
);
CREATE SEQUENCE public.categories_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.categories_id_seq OWNED BY public.categories.id;
CREATE TABLE public.events (
    id uuid DEFAULT gen_random_uuid() NOT NULL,
    tags character varying[] DEFAULT '{}'::character varying[],
    words text[] DEFAULT '{"a b",c}'::text[],
    marks integer[] DEFAULT '{1,2}'::integer[],
    payload jsonb DEFAULT '{"a": {}, "theme": "dark"}'::jsonb,
    list jsonb DEFAULT '[]'::jsonb,
    handle public.citext,
    address inet DEFAULT '127.0.0.1'::inet,
    lasts interval DEFAULT '1 day'::interval,
    during tsrange,
    mask bit varying,
    number bigint NOT NULL
);
CREATE SEQUENCE public.events_number_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.events_number_seq OWNED BY public.events.number;
CREATE TABLE public.feelings (
    id bigint NOT NULL,
    mood public.mood
);
CREATE SEQUENCE public.feelings_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.feelings_id_seq OWNED BY public.feelings.id;
CREATE TABLE public.people (
    id bigint NOT NULL,
    email character varying(120) NOT NULL,
    gender character varying DEFAULT 'pending'::character varying,
    colour character varying DEFAULT '#fff, "it''s" \ end'::character varying,
    nick character varying DEFAULT ''::character varying,
    age smallint DEFAULT '-1'::integer,
    flags smallint DEFAULT 0,
    visits bigint DEFAULT 1,
    admin boolean DEFAULT false NOT NULL,
    born date DEFAULT '2000-02-03'::date,
    wakes time without time zone DEFAULT '07:30:00'::time without time zone,
    since timestamp(6) without time zone DEFAULT '2020-01-01 00:00:00'::timestamp without time zone,
    seen timestamp without time zone DEFAULT CURRENT_TIMESTAMP,
    avatar bytea,
    name character varying,
    created_at timestamp(6) without time zone NOT NULL,
    updated_at timestamp(6) without time zone NOT NULL
);
CREATE SEQUENCE public.people_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.people_id_seq OWNED BY public.people.id;
CREATE TABLE public.people_products (
    person_id bigint NOT NULL,
    product_id bigint NOT NULL
);
CREATE TABLE public.products (
    id bigint NOT NULL,
    type character varying,
    title character varying NOT NULL,
    price numeric(10,2) DEFAULT 0.0,
    details json DEFAULT '{"size":1,"a":[true,null]}'::json,
    category_id integer,
    person_id bigint,
    owner_type character varying,
    owner_id bigint,
    status_id character varying(8),
    CONSTRAINT price_positive CHECK ((price >= (0)::numeric))
);
CREATE SEQUENCE public.products_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.products_id_seq OWNED BY public.products.id;
CREATE TABLE public.schema_migrations (
    version character varying NOT NULL
);
CREATE TABLE public.statuses (
    code character varying(8) NOT NULL,
    weight double precision DEFAULT 0.5
);
CREATE TABLE public.stocks (
    shelf integer NOT NULL,
    slot integer NOT NULL,
    counted timestamp without time zone DEFAULT CURRENT_TIMESTAMP
);
ALTER TABLE ONLY public.categories ALTER COLUMN id SET DEFAULT nextval('public.categories_id_seq'::regclass);
ALTER TABLE ONLY public.events ALTER COLUMN number SET DEFAULT nextval('public.events_number_seq'::regclass);
ALTER TABLE ONLY public.feelings ALTER COLUMN id SET DEFAULT nextval('public.feelings_id_seq'::regclass);
ALTER TABLE ONLY public.people ALTER COLUMN id SET DEFAULT nextval('public.people_id_seq'::regclass);
ALTER TABLE ONLY public.products ALTER COLUMN id SET DEFAULT nextval('public.products_id_seq'::regclass);
ALTER TABLE ONLY public.ar_internal_metadata
    ADD CONSTRAINT ar_internal_metadata_pkey PRIMARY KEY (key);
ALTER TABLE ONLY public.categories
    ADD CONSTRAINT categories_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.events
    ADD CONSTRAINT events_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.feelings
    ADD CONSTRAINT feelings_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.people
    ADD CONSTRAINT people_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.products
    ADD CONSTRAINT products_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.schema_migrations
    ADD CONSTRAINT schema_migrations_pkey PRIMARY KEY (version);
ALTER TABLE ONLY public.statuses
    ADD CONSTRAINT statuses_pkey PRIMARY KEY (code);
ALTER TABLE ONLY public.stocks
    ADD CONSTRAINT stocks_pkey PRIMARY KEY (shelf, slot);
CREATE INDEX by_lower_title ON public.products USING btree (lower((title)::text), price);
CREATE INDEX index_categories_on_parent_id ON public.categories USING btree (parent_id);
CREATE INDEX index_events_on_payload ON public.events USING gin (payload);
CREATE UNIQUE INDEX index_people_on_email ON public.people USING btree (email);
CREATE UNIQUE INDEX index_people_products_on_person_id_and_product_id ON public.people_products USING btree (person_id, product_id);
CREATE INDEX index_products_on_category_id ON public.products USING btree (category_id);
CREATE INDEX index_products_on_owner ON public.products USING btree (owner_type, owner_id);
CREATE INDEX index_products_on_person_id ON public.products USING btree (person_id);
CREATE INDEX index_products_on_title_and_price ON public.products USING btree (title, price DESC);
CREATE UNIQUE INDEX index_products_on_type_and_title ON public.products USING btree (type, title) WHERE (price > (0)::numeric);
ALTER TABLE ONLY public.products
    ADD CONSTRAINT fk_rails_326639b9fb FOREIGN KEY (person_id) REFERENCES public.people(id) ON DELETE CASCADE;
ALTER TABLE ONLY public.categories
    ADD CONSTRAINT fk_rails_82f48f7407 FOREIGN KEY (parent_id) REFERENCES public.categories(id);
ALTER TABLE ONLY public.products
    ADD CONSTRAINT fk_rails_fb915499a4 FOREIGN KEY (category_id) REFERENCES public.categories(id);
ALTER TABLE ONLY public.products
    ADD CONSTRAINT fk_rails_fed6d7ff96 FOREIGN KEY (status_id) REFERENCES public.statuses(code);
