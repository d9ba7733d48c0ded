CREATE TABLE public.accounts_member (
    id bigint NOT NULL,
    password character varying(128) NOT NULL,
    last_login timestamp with time zone,
    is_superuser boolean NOT NULL,
    username character varying(150) NOT NULL,
    last_name character varying(150) NOT NULL,
    is_staff boolean NOT NULL,
    is_active boolean NOT NULL,
    date_joined timestamp with time zone NOT NULL,
    email character varying(254) NOT NULL,
    role character varying(10) NOT NULL
);
CREATE TABLE public.accounts_member_friends (
    id bigint NOT NULL,
    from_member_id bigint NOT NULL,
    to_member_id bigint NOT NULL
);
CREATE SEQUENCE public.accounts_member_friends_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.accounts_member_friends_id_seq OWNED BY public.accounts_member_friends.id;
CREATE TABLE public.accounts_member_groups (
    id bigint NOT NULL,
    member_id bigint NOT NULL,
    group_id integer NOT NULL
);
CREATE SEQUENCE public.accounts_member_groups_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.accounts_member_groups_id_seq OWNED BY public.accounts_member_groups.id;
CREATE SEQUENCE public.accounts_member_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.accounts_member_id_seq OWNED BY public.accounts_member.id;
CREATE TABLE public.accounts_member_user_permissions (
    id bigint NOT NULL,
    member_id bigint NOT NULL,
    permission_id integer NOT NULL
);
CREATE SEQUENCE public.accounts_member_user_permissions_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.accounts_member_user_permissions_id_seq OWNED BY public.accounts_member_user_permissions.id;
CREATE TABLE public.accounts_profile (
    member_id bigint NOT NULL,
    photo character varying(100),
    address inet,
    preferences jsonb NOT NULL,
    signature bytea NOT NULL,
    biography text NOT NULL
);
CREATE TABLE public.auth_group (
    id integer NOT NULL,
    name character varying(150) NOT NULL
);
CREATE SEQUENCE public.auth_group_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.auth_group_id_seq OWNED BY public.auth_group.id;
CREATE TABLE public.auth_group_permissions (
    id bigint NOT NULL,
    group_id integer NOT NULL,
    permission_id integer NOT NULL
);
CREATE SEQUENCE public.auth_group_permissions_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.auth_group_permissions_id_seq OWNED BY public.auth_group_permissions.id;
CREATE TABLE public.auth_permission (
    id integer NOT NULL,
    name character varying(255) NOT NULL,
    content_type_id integer NOT NULL,
    codename character varying(100) NOT NULL
);
CREATE SEQUENCE public.auth_permission_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.auth_permission_id_seq OWNED BY public.auth_permission.id;
CREATE TABLE public.countries (
    code character varying(2) NOT NULL,
    number smallint NOT NULL,
    CONSTRAINT countries_number_check CHECK ((number >= 0))
);
CREATE TABLE public.django_admin_log (
    id integer NOT NULL,
    action_time timestamp with time zone NOT NULL,
    object_id text,
    object_repr character varying(200) NOT NULL,
    action_flag smallint NOT NULL,
    change_message text NOT NULL,
    content_type_id integer,
    user_id bigint NOT NULL,
    CONSTRAINT django_admin_log_action_flag_check CHECK ((action_flag >= 0))
);
CREATE SEQUENCE public.django_admin_log_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.django_admin_log_id_seq OWNED BY public.django_admin_log.id;
CREATE TABLE public.django_content_type (
    id integer NOT NULL,
    app_label character varying(100) NOT NULL,
    model character varying(100) NOT NULL
);
CREATE SEQUENCE public.django_content_type_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.django_content_type_id_seq OWNED BY public.django_content_type.id;
CREATE TABLE public.django_migrations (
    id bigint NOT NULL,
    app character varying(255) NOT NULL,
    name character varying(255) NOT NULL,
    applied timestamp with time zone NOT NULL
);
CREATE SEQUENCE public.django_migrations_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.django_migrations_id_seq OWNED BY public.django_migrations.id;
CREATE TABLE public.django_session (
    session_key character varying(40) NOT NULL,
    session_data text NOT NULL,
    expire_date timestamp with time zone NOT NULL
);
CREATE TABLE public.library_audiobook (
    book_ptr_id uuid NOT NULL,
    length interval NOT NULL,
    starts time without time zone
);
CREATE TABLE public.library_author (
    id bigint NOT NULL,
    created timestamp with time zone NOT NULL,
    changed timestamp with time zone NOT NULL,
    "fullName" character varying(80) NOT NULL,
    born date,
    country_id character varying(2) NOT NULL,
    home smallint NOT NULL
);
CREATE SEQUENCE public.library_author_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_author_id_seq OWNED BY public.library_author.id;
CREATE TABLE public.library_book (
    created timestamp with time zone NOT NULL,
    changed timestamp with time zone NOT NULL,
    id uuid NOT NULL,
    slug character varying(50) NOT NULL,
    title character varying(200) NOT NULL,
    price numeric(7,2) NOT NULL,
    rating double precision,
    in_print boolean NOT NULL,
    replaces_id uuid
);
CREATE TABLE public.library_book_authors (
    id bigint NOT NULL,
    book_id uuid NOT NULL,
    author_id bigint NOT NULL
);
CREATE SEQUENCE public.library_book_authors_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_book_authors_id_seq OWNED BY public.library_book_authors.id;
CREATE TABLE public.library_book_countries_in_which_this_book_has_been_translated33 (
    id bigint NOT NULL,
    book_id uuid NOT NULL,
    country_id character varying(2) NOT NULL
);
CREATE SEQUENCE public.library_book_countries_in_which_this_book_has_been_trans_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_book_countries_in_which_this_book_has_been_trans_id_seq OWNED BY public.library_book_countries_in_which_this_book_has_been_translated33.id;
CREATE TABLE public.library_chapter (
    id bigint NOT NULL,
    book_id uuid NOT NULL,
    recording_id uuid,
    _order integer NOT NULL
);
CREATE SEQUENCE public.library_chapter_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_chapter_id_seq OWNED BY public.library_chapter.id;
CREATE TABLE public.library_loan (
    id bigint NOT NULL,
    due date NOT NULL,
    renewals integer NOT NULL,
    book_id uuid NOT NULL,
    member_id bigint NOT NULL,
    CONSTRAINT library_loan_renewals_check CHECK ((renewals >= 0))
);
CREATE SEQUENCE public.library_loan_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_loan_id_seq OWNED BY public.library_loan.id;
CREATE TABLE public.library_magazine (
    created timestamp with time zone NOT NULL,
    id uuid NOT NULL,
    slug character varying(50) NOT NULL,
    replaces_id uuid
);
CREATE TABLE public.library_overdue (
    id bigint NOT NULL,
    object_id bigint NOT NULL,
    group_id integer NOT NULL,
    kind_id integer NOT NULL,
    loan_id bigint NOT NULL,
    CONSTRAINT library_overdue_object_id_check CHECK ((object_id >= 0))
);
CREATE SEQUENCE public.library_overdue_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_overdue_id_seq OWNED BY public.library_overdue.id;
CREATE TABLE public.library_shelf (
    id smallint NOT NULL,
    plan character varying(200) NOT NULL
);
CREATE SEQUENCE public.library_shelf_id_seq
    AS smallint
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.library_shelf_id_seq OWNED BY public.library_shelf.id;
CREATE TABLE public.markets (
    id bigint NOT NULL,
    book_id uuid NOT NULL,
    country_id character varying(2) NOT NULL
);
CREATE SEQUENCE public.markets_id_seq
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.markets_id_seq OWNED BY public.markets.id;
CREATE TABLE public.pay_invoice (
    id integer NOT NULL,
    amount bigint NOT NULL,
    note text NOT NULL,
    loan_id bigint NOT NULL
);
CREATE SEQUENCE public.pay_invoice_id_seq
    AS integer
    START WITH 1
    INCREMENT BY 1
    NO MINVALUE
    NO MAXVALUE
    CACHE 1;
ALTER SEQUENCE public.pay_invoice_id_seq OWNED BY public.pay_invoice.id;
CREATE TABLE public.pay_reminder (
    invoice_id integer NOT NULL,
    level smallint NOT NULL
);
ALTER TABLE ONLY public.accounts_member ALTER COLUMN id SET DEFAULT nextval('public.accounts_member_id_seq'::regclass);
ALTER TABLE ONLY public.accounts_member_friends ALTER COLUMN id SET DEFAULT nextval('public.accounts_member_friends_id_seq'::regclass);
ALTER TABLE ONLY public.accounts_member_groups ALTER COLUMN id SET DEFAULT nextval('public.accounts_member_groups_id_seq'::regclass);
ALTER TABLE ONLY public.accounts_member_user_permissions ALTER COLUMN id SET DEFAULT nextval('public.accounts_member_user_permissions_id_seq'::regclass);
ALTER TABLE ONLY public.auth_group ALTER COLUMN id SET DEFAULT nextval('public.auth_group_id_seq'::regclass);
ALTER TABLE ONLY public.auth_group_permissions ALTER COLUMN id SET DEFAULT nextval('public.auth_group_permissions_id_seq'::regclass);
ALTER TABLE ONLY public.auth_permission ALTER COLUMN id SET DEFAULT nextval('public.auth_permission_id_seq'::regclass);
ALTER TABLE ONLY public.django_admin_log ALTER COLUMN id SET DEFAULT nextval('public.django_admin_log_id_seq'::regclass);
ALTER TABLE ONLY public.django_content_type ALTER COLUMN id SET DEFAULT nextval('public.django_content_type_id_seq'::regclass);
ALTER TABLE ONLY public.django_migrations ALTER COLUMN id SET DEFAULT nextval('public.django_migrations_id_seq'::regclass);
ALTER TABLE ONLY public.library_author ALTER COLUMN id SET DEFAULT nextval('public.library_author_id_seq'::regclass);
ALTER TABLE ONLY public.library_book_authors ALTER COLUMN id SET DEFAULT nextval('public.library_book_authors_id_seq'::regclass);
ALTER TABLE ONLY public.library_book_countries_in_which_this_book_has_been_translated33 ALTER COLUMN id SET DEFAULT nextval('public.library_book_countries_in_which_this_book_has_been_trans_id_seq'::regclass);
ALTER TABLE ONLY public.library_chapter ALTER COLUMN id SET DEFAULT nextval('public.library_chapter_id_seq'::regclass);
ALTER TABLE ONLY public.library_loan ALTER COLUMN id SET DEFAULT nextval('public.library_loan_id_seq'::regclass);
ALTER TABLE ONLY public.library_overdue ALTER COLUMN id SET DEFAULT nextval('public.library_overdue_id_seq'::regclass);
ALTER TABLE ONLY public.library_shelf ALTER COLUMN id SET DEFAULT nextval('public.library_shelf_id_seq'::regclass);
ALTER TABLE ONLY public.markets ALTER COLUMN id SET DEFAULT nextval('public.markets_id_seq'::regclass);
ALTER TABLE ONLY public.pay_invoice ALTER COLUMN id SET DEFAULT nextval('public.pay_invoice_id_seq'::regclass);
ALTER TABLE ONLY public.accounts_member
    ADD CONSTRAINT accounts_member_email_key UNIQUE (email);
ALTER TABLE ONLY public.accounts_member_friends
    ADD CONSTRAINT accounts_member_friends_from_member_id_to_member_1e1cffde_uniq UNIQUE (from_member_id, to_member_id);
ALTER TABLE ONLY public.accounts_member_friends
    ADD CONSTRAINT accounts_member_friends_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.accounts_member_groups
    ADD CONSTRAINT accounts_member_groups_member_id_group_id_c77bff9c_uniq UNIQUE (member_id, group_id);
ALTER TABLE ONLY public.accounts_member_groups
    ADD CONSTRAINT accounts_member_groups_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.accounts_member
    ADD CONSTRAINT accounts_member_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.accounts_member_user_permissions
    ADD CONSTRAINT accounts_member_user_per_member_id_permission_id_0ae3c3ea_uniq UNIQUE (member_id, permission_id);
ALTER TABLE ONLY public.accounts_member_user_permissions
    ADD CONSTRAINT accounts_member_user_permissions_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.accounts_member
    ADD CONSTRAINT accounts_member_username_key UNIQUE (username);
ALTER TABLE ONLY public.accounts_profile
    ADD CONSTRAINT accounts_profile_pkey PRIMARY KEY (member_id);
ALTER TABLE ONLY public.auth_group
    ADD CONSTRAINT auth_group_name_key UNIQUE (name);
ALTER TABLE ONLY public.auth_group_permissions
    ADD CONSTRAINT auth_group_permissions_group_id_permission_id_0cd325b0_uniq UNIQUE (group_id, permission_id);
ALTER TABLE ONLY public.auth_group_permissions
    ADD CONSTRAINT auth_group_permissions_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.auth_group
    ADD CONSTRAINT auth_group_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.auth_permission
    ADD CONSTRAINT auth_permission_content_type_id_codename_01ab375a_uniq UNIQUE (content_type_id, codename);
ALTER TABLE ONLY public.auth_permission
    ADD CONSTRAINT auth_permission_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.countries
    ADD CONSTRAINT countries_number_key UNIQUE (number);
ALTER TABLE ONLY public.countries
    ADD CONSTRAINT countries_pkey PRIMARY KEY (code);
ALTER TABLE ONLY public.django_admin_log
    ADD CONSTRAINT django_admin_log_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.django_content_type
    ADD CONSTRAINT django_content_type_app_label_model_76bd3d3b_uniq UNIQUE (app_label, model);
ALTER TABLE ONLY public.django_content_type
    ADD CONSTRAINT django_content_type_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.django_migrations
    ADD CONSTRAINT django_migrations_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.django_session
    ADD CONSTRAINT django_session_pkey PRIMARY KEY (session_key);
ALTER TABLE ONLY public.library_audiobook
    ADD CONSTRAINT library_audiobook_pkey PRIMARY KEY (book_ptr_id);
ALTER TABLE ONLY public.library_author
    ADD CONSTRAINT library_author_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_book_authors
    ADD CONSTRAINT library_book_authors_book_id_author_id_5a77f71a_uniq UNIQUE (book_id, author_id);
ALTER TABLE ONLY public.library_book_authors
    ADD CONSTRAINT library_book_authors_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_book_countries_in_which_this_book_has_been_translated33
    ADD CONSTRAINT library_book_countries_i_book_id_country_id_943b83a3_uniq UNIQUE (book_id, country_id);
ALTER TABLE ONLY public.library_book_countries_in_which_this_book_has_been_translated33
    ADD CONSTRAINT library_book_countries_in_which_this_book_has_been_transla_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_book
    ADD CONSTRAINT library_book_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_book
    ADD CONSTRAINT library_book_slug_created_a9bf92d6_uniq UNIQUE (slug, created);
ALTER TABLE ONLY public.library_chapter
    ADD CONSTRAINT library_chapter_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_loan
    ADD CONSTRAINT library_loan_book_id_member_id_f1d118e7_uniq UNIQUE (book_id, member_id);
ALTER TABLE ONLY public.library_loan
    ADD CONSTRAINT library_loan_member_id_due_8df5b236_uniq UNIQUE (member_id, due);
ALTER TABLE ONLY public.library_loan
    ADD CONSTRAINT library_loan_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_magazine
    ADD CONSTRAINT library_magazine_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_magazine
    ADD CONSTRAINT library_magazine_slug_created_a267cc7f_uniq UNIQUE (slug, created);
ALTER TABLE ONLY public.library_overdue
    ADD CONSTRAINT library_overdue_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_shelf
    ADD CONSTRAINT library_shelf_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.library_loan
    ADD CONSTRAINT loan_later UNIQUE (due, renewals) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.markets
    ADD CONSTRAINT markets_book_id_country_id_82ba6e12_uniq UNIQUE (book_id, country_id);
ALTER TABLE ONLY public.markets
    ADD CONSTRAINT markets_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.pay_invoice
    ADD CONSTRAINT pay_invoice_loan_id_key UNIQUE (loan_id);
ALTER TABLE ONLY public.pay_invoice
    ADD CONSTRAINT pay_invoice_pkey PRIMARY KEY (id);
ALTER TABLE ONLY public.pay_reminder
    ADD CONSTRAINT pay_reminder_pkey PRIMARY KEY (invoice_id);
CREATE INDEX accounts_member_email_c12225e9_like ON public.accounts_member USING btree (email varchar_pattern_ops);
CREATE INDEX accounts_member_friends_from_member_id_048731c1 ON public.accounts_member_friends USING btree (from_member_id);
CREATE INDEX accounts_member_friends_to_member_id_2c604aa5 ON public.accounts_member_friends USING btree (to_member_id);
CREATE INDEX accounts_member_groups_group_id_5c4b2fbe ON public.accounts_member_groups USING btree (group_id);
CREATE INDEX accounts_member_groups_member_id_e68138f6 ON public.accounts_member_groups USING btree (member_id);
CREATE INDEX accounts_member_user_permissions_member_id_dded25fd ON public.accounts_member_user_permissions USING btree (member_id);
CREATE INDEX accounts_member_user_permissions_permission_id_1dd5f43a ON public.accounts_member_user_permissions USING btree (permission_id);
CREATE INDEX accounts_member_username_1579b2e9_like ON public.accounts_member USING btree (username varchar_pattern_ops);
CREATE INDEX accounts_profile_biography_be4972cf ON public.accounts_profile USING btree (biography);
CREATE INDEX accounts_profile_biography_be4972cf_like ON public.accounts_profile USING btree (biography text_pattern_ops);
CREATE INDEX auth_group_name_a6ea08ec_like ON public.auth_group USING btree (name varchar_pattern_ops);
CREATE INDEX auth_group_permissions_group_id_b120cbf9 ON public.auth_group_permissions USING btree (group_id);
CREATE INDEX auth_group_permissions_permission_id_84c5c92e ON public.auth_group_permissions USING btree (permission_id);
CREATE INDEX auth_permission_content_type_id_2f476e4b ON public.auth_permission USING btree (content_type_id);
CREATE INDEX book_lower_title ON public.library_book USING btree (lower((title)::text), price);
CREATE UNIQUE INDEX book_one_title ON public.library_book USING btree (title) WHERE in_print;
CREATE INDEX book_price ON public.library_book USING btree (price DESC, title);
CREATE INDEX book_rating ON public.library_book USING btree (rating) WHERE in_print;
CREATE INDEX countries_code_b47131f8_like ON public.countries USING btree (code varchar_pattern_ops);
CREATE INDEX django_admin_log_content_type_id_c4bce8eb ON public.django_admin_log USING btree (content_type_id);
CREATE INDEX django_admin_log_user_id_c564eba6 ON public.django_admin_log USING btree (user_id);
CREATE INDEX django_session_expire_date_a5c62663 ON public.django_session USING btree (expire_date);
CREATE INDEX django_session_session_key_c0390e0f_like ON public.django_session USING btree (session_key varchar_pattern_ops);
CREATE INDEX library_author_country_id_224fd7f3 ON public.library_author USING btree (country_id);
CREATE INDEX library_author_country_id_224fd7f3_like ON public.library_author USING btree (country_id varchar_pattern_ops);
CREATE INDEX library_author_created_37e75c2d ON public.library_author USING btree (created);
CREATE INDEX "library_author_fullName_61b3dca0" ON public.library_author USING btree ("fullName");
CREATE INDEX "library_author_fullName_61b3dca0_like" ON public.library_author USING btree ("fullName" varchar_pattern_ops);
CREATE INDEX library_author_home_29e8d3fe ON public.library_author USING btree (home);
CREATE INDEX library_book_authors_author_id_93ee7ed3 ON public.library_book_authors USING btree (author_id);
CREATE INDEX library_book_authors_book_id_14d130f6 ON public.library_book_authors USING btree (book_id);
CREATE INDEX library_book_countries_i_country_id_43299dcd_like ON public.library_book_countries_in_which_this_book_has_been_translated33 USING btree (country_id varchar_pattern_ops);
CREATE INDEX library_book_countries_in__book_id_01f75fbe ON public.library_book_countries_in_which_this_book_has_been_translated33 USING btree (book_id);
CREATE INDEX library_book_countries_in__country_id_43299dcd ON public.library_book_countries_in_which_this_book_has_been_translated33 USING btree (country_id);
CREATE INDEX library_book_created_1deeb1b9 ON public.library_book USING btree (created);
CREATE INDEX library_book_replaces_id_e933fcf1 ON public.library_book USING btree (replaces_id);
CREATE INDEX library_book_slug_c4f98edd ON public.library_book USING btree (slug);
CREATE INDEX library_book_slug_c4f98edd_like ON public.library_book USING btree (slug varchar_pattern_ops);
CREATE INDEX library_chapter_book_id_9ac342bc ON public.library_chapter USING btree (book_id);
CREATE INDEX library_loan_book_id_2771127e ON public.library_loan USING btree (book_id);
CREATE INDEX library_loan_member_id_23dad6a9 ON public.library_loan USING btree (member_id);
CREATE INDEX library_magazine_created_16d0ee96 ON public.library_magazine USING btree (created);
CREATE INDEX library_magazine_replaces_id_be3608e1 ON public.library_magazine USING btree (replaces_id);
CREATE INDEX library_magazine_slug_43b181e4 ON public.library_magazine USING btree (slug);
CREATE INDEX library_magazine_slug_43b181e4_like ON public.library_magazine USING btree (slug varchar_pattern_ops);
CREATE INDEX library_overdue_group_id_52feb90e ON public.library_overdue USING btree (group_id);
CREATE INDEX library_overdue_kind_id_47b5886c ON public.library_overdue USING btree (kind_id);
CREATE INDEX library_overdue_loan_id_53f0acfe ON public.library_overdue USING btree (loan_id);
CREATE INDEX markets_book_id_ddc2e7a2 ON public.markets USING btree (book_id);
CREATE INDEX markets_country_id_67425ba0 ON public.markets USING btree (country_id);
CREATE INDEX markets_country_id_67425ba0_like ON public.markets USING btree (country_id varchar_pattern_ops);
ALTER TABLE ONLY public.accounts_member_friends
    ADD CONSTRAINT accounts_member_frie_from_member_id_048731c1_fk_accounts_ FOREIGN KEY (from_member_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.accounts_member_friends
    ADD CONSTRAINT accounts_member_frie_to_member_id_2c604aa5_fk_accounts_ FOREIGN KEY (to_member_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.accounts_member_groups
    ADD CONSTRAINT accounts_member_groups_group_id_5c4b2fbe_fk_auth_group_id FOREIGN KEY (group_id) REFERENCES public.auth_group(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.accounts_member_groups
    ADD CONSTRAINT accounts_member_groups_member_id_e68138f6_fk_accounts_member_id FOREIGN KEY (member_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.accounts_member_user_permissions
    ADD CONSTRAINT accounts_member_user_member_id_dded25fd_fk_accounts_ FOREIGN KEY (member_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.accounts_member_user_permissions
    ADD CONSTRAINT accounts_member_user_permission_id_1dd5f43a_fk_auth_perm FOREIGN KEY (permission_id) REFERENCES public.auth_permission(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.accounts_profile
    ADD CONSTRAINT accounts_profile_member_id_7e7a6ebe_fk_accounts_member_id FOREIGN KEY (member_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.auth_group_permissions
    ADD CONSTRAINT auth_group_permissio_permission_id_84c5c92e_fk_auth_perm FOREIGN KEY (permission_id) REFERENCES public.auth_permission(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.auth_group_permissions
    ADD CONSTRAINT auth_group_permissions_group_id_b120cbf9_fk_auth_group_id FOREIGN KEY (group_id) REFERENCES public.auth_group(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.auth_permission
    ADD CONSTRAINT auth_permission_content_type_id_2f476e4b_fk_django_co FOREIGN KEY (content_type_id) REFERENCES public.django_content_type(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.django_admin_log
    ADD CONSTRAINT django_admin_log_content_type_id_c4bce8eb_fk_django_co FOREIGN KEY (content_type_id) REFERENCES public.django_content_type(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.django_admin_log
    ADD CONSTRAINT django_admin_log_user_id_c564eba6_fk_accounts_member_id FOREIGN KEY (user_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_audiobook
    ADD CONSTRAINT library_audiobook_book_ptr_id_27af0270_fk_library_book_id FOREIGN KEY (book_ptr_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_author
    ADD CONSTRAINT library_author_country_id_224fd7f3_fk_countries_code FOREIGN KEY (country_id) REFERENCES public.countries(code) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_author
    ADD CONSTRAINT library_author_home_29e8d3fe_fk_countries_number FOREIGN KEY (home) REFERENCES public.countries(number) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_book_authors
    ADD CONSTRAINT library_book_authors_author_id_93ee7ed3_fk_library_author_id FOREIGN KEY (author_id) REFERENCES public.library_author(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_book_authors
    ADD CONSTRAINT library_book_authors_book_id_14d130f6_fk_library_book_id FOREIGN KEY (book_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_book_countries_in_which_this_book_has_been_translated33
    ADD CONSTRAINT library_book_countri_book_id_01f75fbe_fk_library_b FOREIGN KEY (book_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_book_countries_in_which_this_book_has_been_translated33
    ADD CONSTRAINT library_book_countri_country_id_43299dcd_fk_countries FOREIGN KEY (country_id) REFERENCES public.countries(code) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_book
    ADD CONSTRAINT library_book_replaces_id_e933fcf1_fk_library_book_id FOREIGN KEY (replaces_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_chapter
    ADD CONSTRAINT library_chapter_book_id_9ac342bc_fk_library_book_id FOREIGN KEY (book_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_chapter
    ADD CONSTRAINT library_chapter_recording_id_a6983799_fk_library_a FOREIGN KEY (recording_id) REFERENCES public.library_audiobook(book_ptr_id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_loan
    ADD CONSTRAINT library_loan_book_id_2771127e_fk_library_book_id FOREIGN KEY (book_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_loan
    ADD CONSTRAINT library_loan_member_id_23dad6a9_fk_accounts_member_id FOREIGN KEY (member_id) REFERENCES public.accounts_member(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_magazine
    ADD CONSTRAINT library_magazine_replaces_id_be3608e1_fk_library_magazine_id FOREIGN KEY (replaces_id) REFERENCES public.library_magazine(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_overdue
    ADD CONSTRAINT library_overdue_group_id_52feb90e_fk_auth_group_id FOREIGN KEY (group_id) REFERENCES public.auth_group(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.library_overdue
    ADD CONSTRAINT library_overdue_kind_id_47b5886c_fk_django_content_type_id FOREIGN KEY (kind_id) REFERENCES public.django_content_type(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.markets
    ADD CONSTRAINT markets_book_id_ddc2e7a2_fk_library_book_id FOREIGN KEY (book_id) REFERENCES public.library_book(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.markets
    ADD CONSTRAINT markets_country_id_67425ba0_fk_countries_code FOREIGN KEY (country_id) REFERENCES public.countries(code) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.pay_invoice
    ADD CONSTRAINT pay_invoice_loan_id_c92e064f_fk_library_loan_id FOREIGN KEY (loan_id) REFERENCES public.library_loan(id) DEFERRABLE INITIALLY DEFERRED;
ALTER TABLE ONLY public.pay_reminder
    ADD CONSTRAINT pay_reminder_invoice_id_7b90b552_fk_pay_invoice_id FOREIGN KEY (invoice_id) REFERENCES public.pay_invoice(id) DEFERRABLE INITIALLY DEFERRED;
