SET foreign_key_checks = 0;
CREATE TABLE `accounts_member` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `password` varchar(128) NOT NULL,
  `last_login` datetime(6) DEFAULT NULL,
  `is_superuser` tinyint(1) NOT NULL,
  `username` varchar(150) NOT NULL,
  `last_name` varchar(150) NOT NULL,
  `is_staff` tinyint(1) NOT NULL,
  `is_active` tinyint(1) NOT NULL,
  `date_joined` datetime(6) NOT NULL,
  `email` varchar(254) NOT NULL,
  `role` varchar(10) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `username` (`username`),
  UNIQUE KEY `email` (`email`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `accounts_member_friends` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `from_member_id` bigint(20) NOT NULL,
  `to_member_id` bigint(20) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `accounts_member_friends_from_member_id_to_member_1e1cffde_uniq` (`from_member_id`,`to_member_id`),
  KEY `accounts_member_frie_to_member_id_2c604aa5_fk_accounts_` (`to_member_id`),
  CONSTRAINT `accounts_member_frie_from_member_id_048731c1_fk_accounts_` FOREIGN KEY (`from_member_id`) REFERENCES `accounts_member` (`id`),
  CONSTRAINT `accounts_member_frie_to_member_id_2c604aa5_fk_accounts_` FOREIGN KEY (`to_member_id`) REFERENCES `accounts_member` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `accounts_member_groups` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `member_id` bigint(20) NOT NULL,
  `group_id` int(11) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `accounts_member_groups_member_id_group_id_c77bff9c_uniq` (`member_id`,`group_id`),
  KEY `accounts_member_groups_group_id_5c4b2fbe_fk_auth_group_id` (`group_id`),
  CONSTRAINT `accounts_member_groups_group_id_5c4b2fbe_fk_auth_group_id` FOREIGN KEY (`group_id`) REFERENCES `auth_group` (`id`),
  CONSTRAINT `accounts_member_groups_member_id_e68138f6_fk_accounts_member_id` FOREIGN KEY (`member_id`) REFERENCES `accounts_member` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `accounts_member_user_permissions` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `member_id` bigint(20) NOT NULL,
  `permission_id` int(11) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `accounts_member_user_per_member_id_permission_id_0ae3c3ea_uniq` (`member_id`,`permission_id`),
  KEY `accounts_member_user_permission_id_1dd5f43a_fk_auth_perm` (`permission_id`),
  CONSTRAINT `accounts_member_user_member_id_dded25fd_fk_accounts_` FOREIGN KEY (`member_id`) REFERENCES `accounts_member` (`id`),
  CONSTRAINT `accounts_member_user_permission_id_1dd5f43a_fk_auth_perm` FOREIGN KEY (`permission_id`) REFERENCES `auth_permission` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `accounts_profile` (
  `member_id` bigint(20) NOT NULL,
  `photo` varchar(100) DEFAULT NULL,
  `address` char(39) DEFAULT NULL,
  `preferences` longtext CHARACTER SET utf8mb4 COLLATE utf8mb4_bin NOT NULL CHECK (json_valid(`preferences`)),
  `signature` longblob NOT NULL,
  `biography` longtext NOT NULL,
  PRIMARY KEY (`member_id`),
  CONSTRAINT `accounts_profile_member_id_7e7a6ebe_fk_accounts_member_id` FOREIGN KEY (`member_id`) REFERENCES `accounts_member` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `auth_group` (
  `id` int(11) NOT NULL AUTO_INCREMENT,
  `name` varchar(150) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `name` (`name`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `auth_group_permissions` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `group_id` int(11) NOT NULL,
  `permission_id` int(11) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `auth_group_permissions_group_id_permission_id_0cd325b0_uniq` (`group_id`,`permission_id`),
  KEY `auth_group_permissio_permission_id_84c5c92e_fk_auth_perm` (`permission_id`),
  CONSTRAINT `auth_group_permissio_permission_id_84c5c92e_fk_auth_perm` FOREIGN KEY (`permission_id`) REFERENCES `auth_permission` (`id`),
  CONSTRAINT `auth_group_permissions_group_id_b120cbf9_fk_auth_group_id` FOREIGN KEY (`group_id`) REFERENCES `auth_group` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `auth_permission` (
  `id` int(11) NOT NULL AUTO_INCREMENT,
  `name` varchar(255) NOT NULL,
  `content_type_id` int(11) NOT NULL,
  `codename` varchar(100) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `auth_permission_content_type_id_codename_01ab375a_uniq` (`content_type_id`,`codename`),
  CONSTRAINT `auth_permission_content_type_id_2f476e4b_fk_django_co` FOREIGN KEY (`content_type_id`) REFERENCES `django_content_type` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `countries` (
  `code` varchar(2) NOT NULL,
  `number` smallint(5) unsigned NOT NULL CHECK (`number` >= 0),
  PRIMARY KEY (`code`),
  UNIQUE KEY `number` (`number`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `django_admin_log` (
  `id` int(11) NOT NULL AUTO_INCREMENT,
  `action_time` datetime(6) NOT NULL,
  `object_id` longtext DEFAULT NULL,
  `object_repr` varchar(200) NOT NULL,
  `action_flag` smallint(5) unsigned NOT NULL CHECK (`action_flag` >= 0),
  `change_message` longtext NOT NULL,
  `content_type_id` int(11) DEFAULT NULL,
  `user_id` bigint(20) NOT NULL,
  PRIMARY KEY (`id`),
  KEY `django_admin_log_content_type_id_c4bce8eb_fk_django_co` (`content_type_id`),
  KEY `django_admin_log_user_id_c564eba6_fk_accounts_member_id` (`user_id`),
  CONSTRAINT `django_admin_log_content_type_id_c4bce8eb_fk_django_co` FOREIGN KEY (`content_type_id`) REFERENCES `django_content_type` (`id`),
  CONSTRAINT `django_admin_log_user_id_c564eba6_fk_accounts_member_id` FOREIGN KEY (`user_id`) REFERENCES `accounts_member` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `django_content_type` (
  `id` int(11) NOT NULL AUTO_INCREMENT,
  `app_label` varchar(100) NOT NULL,
  `model` varchar(100) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `django_content_type_app_label_model_76bd3d3b_uniq` (`app_label`,`model`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `django_migrations` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `app` varchar(255) NOT NULL,
  `name` varchar(255) NOT NULL,
  `applied` datetime(6) NOT NULL,
  PRIMARY KEY (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `django_session` (
  `session_key` varchar(40) NOT NULL,
  `session_data` longtext NOT NULL,
  `expire_date` datetime(6) NOT NULL,
  PRIMARY KEY (`session_key`),
  KEY `django_session_expire_date_a5c62663` (`expire_date`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_audiobook` (
  `book_ptr_id` char(32) NOT NULL,
  `length` bigint(20) NOT NULL,
  `starts` time(6) DEFAULT NULL,
  PRIMARY KEY (`book_ptr_id`),
  CONSTRAINT `library_audiobook_book_ptr_id_27af0270_fk_library_book_id` FOREIGN KEY (`book_ptr_id`) REFERENCES `library_book` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_author` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `created` datetime(6) NOT NULL,
  `changed` datetime(6) NOT NULL,
  `fullName` varchar(80) NOT NULL,
  `born` date DEFAULT NULL,
  `country_id` varchar(2) NOT NULL,
  `home` smallint(5) unsigned NOT NULL,
  PRIMARY KEY (`id`),
  KEY `library_author_country_id_224fd7f3_fk_countries_code` (`country_id`),
  KEY `library_author_home_29e8d3fe_fk_countries_number` (`home`),
  KEY `library_author_created_37e75c2d` (`created`),
  KEY `library_author_fullName_61b3dca0` (`fullName`),
  CONSTRAINT `library_author_country_id_224fd7f3_fk_countries_code` FOREIGN KEY (`country_id`) REFERENCES `countries` (`code`),
  CONSTRAINT `library_author_home_29e8d3fe_fk_countries_number` FOREIGN KEY (`home`) REFERENCES `countries` (`number`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_book` (
  `created` datetime(6) NOT NULL,
  `changed` datetime(6) NOT NULL,
  `id` char(32) NOT NULL,
  `slug` varchar(50) NOT NULL,
  `title` varchar(200) NOT NULL,
  `price` decimal(7,2) NOT NULL,
  `rating` double DEFAULT NULL,
  `in_print` tinyint(1) NOT NULL,
  `replaces_id` char(32) DEFAULT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `library_book_slug_created_a9bf92d6_uniq` (`slug`,`created`),
  KEY `library_book_replaces_id_e933fcf1_fk_library_book_id` (`replaces_id`),
  KEY `book_price` (`price` DESC,`title`),
  KEY `book_rating` (`rating`),
  KEY `library_book_created_1deeb1b9` (`created`),
  KEY `library_book_slug_c4f98edd` (`slug`),
  CONSTRAINT `library_book_replaces_id_e933fcf1_fk_library_book_id` FOREIGN KEY (`replaces_id`) REFERENCES `library_book` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_book_authors` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `book_id` char(32) NOT NULL,
  `author_id` bigint(20) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `library_book_authors_book_id_author_id_5a77f71a_uniq` (`book_id`,`author_id`),
  KEY `library_book_authors_author_id_93ee7ed3_fk_library_author_id` (`author_id`),
  CONSTRAINT `library_book_authors_author_id_93ee7ed3_fk_library_author_id` FOREIGN KEY (`author_id`) REFERENCES `library_author` (`id`),
  CONSTRAINT `library_book_authors_book_id_14d130f6_fk_library_book_id` FOREIGN KEY (`book_id`) REFERENCES `library_book` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_book_countries_in_which_this_book_has_been_translateed33` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `book_id` char(32) NOT NULL,
  `country_id` varchar(2) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `library_book_countries_i_book_id_country_id_da569372_uniq` (`book_id`,`country_id`),
  KEY `library_book_countri_country_id_7ac10fda_fk_countries` (`country_id`),
  CONSTRAINT `library_book_countri_book_id_ff9b27ec_fk_library_b` FOREIGN KEY (`book_id`) REFERENCES `library_book` (`id`),
  CONSTRAINT `library_book_countri_country_id_7ac10fda_fk_countries` FOREIGN KEY (`country_id`) REFERENCES `countries` (`code`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_chapter` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `book_id` char(32) NOT NULL,
  `recording_id` char(32) DEFAULT NULL,
  `_order` int(11) NOT NULL,
  PRIMARY KEY (`id`),
  KEY `library_chapter_book_id_9ac342bc_fk_library_book_id` (`book_id`),
  KEY `library_chapter_recording_id_a6983799_fk_library_a` (`recording_id`),
  CONSTRAINT `library_chapter_book_id_9ac342bc_fk_library_book_id` FOREIGN KEY (`book_id`) REFERENCES `library_book` (`id`),
  CONSTRAINT `library_chapter_recording_id_a6983799_fk_library_a` FOREIGN KEY (`recording_id`) REFERENCES `library_audiobook` (`book_ptr_id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_loan` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `due` date NOT NULL,
  `renewals` int(10) unsigned NOT NULL CHECK (`renewals` >= 0),
  `book_id` char(32) NOT NULL,
  `member_id` bigint(20) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `library_loan_member_id_due_8df5b236_uniq` (`member_id`,`due`),
  UNIQUE KEY `library_loan_book_id_member_id_f1d118e7_uniq` (`book_id`,`member_id`),
  CONSTRAINT `library_loan_book_id_2771127e_fk_library_book_id` FOREIGN KEY (`book_id`) REFERENCES `library_book` (`id`),
  CONSTRAINT `library_loan_member_id_23dad6a9_fk_accounts_member_id` FOREIGN KEY (`member_id`) REFERENCES `accounts_member` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_magazine` (
  `created` datetime(6) NOT NULL,
  `id` char(32) NOT NULL,
  `slug` varchar(50) NOT NULL,
  `replaces_id` char(32) DEFAULT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `library_magazine_slug_created_a267cc7f_uniq` (`slug`,`created`),
  KEY `library_magazine_replaces_id_be3608e1_fk_library_magazine_id` (`replaces_id`),
  KEY `library_magazine_created_16d0ee96` (`created`),
  KEY `library_magazine_slug_43b181e4` (`slug`),
  CONSTRAINT `library_magazine_replaces_id_be3608e1_fk_library_magazine_id` FOREIGN KEY (`replaces_id`) REFERENCES `library_magazine` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_overdue` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `object_id` bigint(20) unsigned NOT NULL CHECK (`object_id` >= 0),
  `group_id` int(11) NOT NULL,
  `kind_id` int(11) NOT NULL,
  `loan_id` bigint(20) NOT NULL,
  PRIMARY KEY (`id`),
  KEY `library_overdue_group_id_52feb90e_fk_auth_group_id` (`group_id`),
  KEY `library_overdue_kind_id_47b5886c_fk_django_content_type_id` (`kind_id`),
  KEY `library_overdue_loan_id_53f0acfe` (`loan_id`),
  CONSTRAINT `library_overdue_group_id_52feb90e_fk_auth_group_id` FOREIGN KEY (`group_id`) REFERENCES `auth_group` (`id`),
  CONSTRAINT `library_overdue_kind_id_47b5886c_fk_django_content_type_id` FOREIGN KEY (`kind_id`) REFERENCES `django_content_type` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `library_shelf` (
  `id` smallint(6) NOT NULL AUTO_INCREMENT,
  `plan` varchar(200) NOT NULL,
  PRIMARY KEY (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `markets` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `book_id` char(32) NOT NULL,
  `country_id` varchar(2) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `markets_book_id_country_id_82ba6e12_uniq` (`book_id`,`country_id`),
  KEY `markets_country_id_67425ba0_fk_countries_code` (`country_id`),
  CONSTRAINT `markets_book_id_ddc2e7a2_fk_library_book_id` FOREIGN KEY (`book_id`) REFERENCES `library_book` (`id`),
  CONSTRAINT `markets_country_id_67425ba0_fk_countries_code` FOREIGN KEY (`country_id`) REFERENCES `countries` (`code`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `pay_invoice` (
  `id` int(11) NOT NULL AUTO_INCREMENT,
  `amount` bigint(20) NOT NULL,
  `note` longtext NOT NULL,
  `loan_id` bigint(20) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `loan_id` (`loan_id`),
  CONSTRAINT `pay_invoice_loan_id_c92e064f_fk_library_loan_id` FOREIGN KEY (`loan_id`) REFERENCES `library_loan` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `pay_reminder` (
  `invoice_id` int(11) NOT NULL,
  `level` smallint(6) NOT NULL,
  PRIMARY KEY (`invoice_id`),
  CONSTRAINT `pay_reminder_invoice_id_7b90b552_fk_pay_invoice_id` FOREIGN KEY (`invoice_id`) REFERENCES `pay_invoice` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
