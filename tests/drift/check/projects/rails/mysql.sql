SET foreign_key_checks = 0;
CREATE TABLE `ar_internal_metadata` (
  `key` varchar(255) NOT NULL,
  `value` varchar(255) DEFAULT NULL,
  `created_at` datetime(6) NOT NULL,
  `updated_at` datetime(6) NOT NULL,
  PRIMARY KEY (`key`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `categories` (
  `id` int(11) NOT NULL AUTO_INCREMENT,
  `name` varchar(255) DEFAULT NULL,
  `about` mediumtext DEFAULT NULL,
  `parent_id` int(11) DEFAULT NULL,
  PRIMARY KEY (`id`),
  KEY `index_categories_on_parent_id` (`parent_id`),
  CONSTRAINT `fk_rails_82f48f7407` FOREIGN KEY (`parent_id`) REFERENCES `categories` (`id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `people` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `email` varchar(120) NOT NULL,
  `gender` varchar(255) DEFAULT 'pending',
  `colour` varchar(255) DEFAULT '#fff, "it''s" \\ end',
  `nick` varchar(255) DEFAULT '',
  `age` smallint(6) DEFAULT -1,
  `flags` tinyint(4) DEFAULT 0,
  `visits` bigint(20) DEFAULT 1,
  `admin` tinyint(1) NOT NULL DEFAULT 0,
  `born` date DEFAULT '2000-02-03',
  `wakes` time DEFAULT '07:30:00',
  `since` datetime(6) DEFAULT '2020-01-01 00:00:00.000000',
  `seen` datetime DEFAULT current_timestamp(),
  `avatar` blob DEFAULT NULL,
  `name` varchar(255) DEFAULT NULL,
  `created_at` datetime(6) NOT NULL,
  `updated_at` datetime(6) NOT NULL,
  PRIMARY KEY (`id`),
  UNIQUE KEY `index_people_on_email` (`email`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci COMMENT='Those who do # things';
CREATE TABLE `people_products` (
  `person_id` bigint(20) NOT NULL,
  `product_id` bigint(20) NOT NULL,
  UNIQUE KEY `index_people_products_on_person_id_and_product_id` (`person_id`,`product_id`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `products` (
  `id` bigint(20) NOT NULL AUTO_INCREMENT,
  `type` varchar(255) DEFAULT NULL,
  `title` varchar(255) NOT NULL,
  `price` decimal(10,2) DEFAULT 0.00,
  `details` longtext CHARACTER SET utf8mb4 COLLATE utf8mb4_bin DEFAULT NULL CHECK (json_valid(`details`)),
  `category_id` int(11) DEFAULT NULL,
  `person_id` bigint(20) DEFAULT NULL,
  `owner_type` varchar(255) DEFAULT NULL,
  `owner_id` bigint(20) DEFAULT NULL,
  `status_id` varchar(8) DEFAULT NULL,
  `shout` varchar(255) GENERATED ALWAYS AS (ucase(`title`)) VIRTUAL,
  `state` enum('new','old') DEFAULT 'new',
  `stock` int(10) unsigned DEFAULT NULL,
  `touched` timestamp NULL DEFAULT current_timestamp(),
  PRIMARY KEY (`id`),
  UNIQUE KEY `index_products_on_type_and_title` (`type`,`title`),
  KEY `index_products_on_category_id` (`category_id`),
  KEY `index_products_on_person_id` (`person_id`),
  KEY `index_products_on_owner` (`owner_type`,`owner_id`),
  KEY `index_products_on_title_and_price` (`title`,`price`),
  KEY `fk_rails_fed6d7ff96` (`status_id`),
  FULLTEXT KEY `words` (`title`),
  CONSTRAINT `fk_rails_326639b9fb` FOREIGN KEY (`person_id`) REFERENCES `people` (`id`) ON DELETE CASCADE,
  CONSTRAINT `fk_rails_fb915499a4` FOREIGN KEY (`category_id`) REFERENCES `categories` (`id`),
  CONSTRAINT `fk_rails_fed6d7ff96` FOREIGN KEY (`status_id`) REFERENCES `statuses` (`code`),
  CONSTRAINT `price_positive` CHECK (`price` >= 0)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `schema_migrations` (
  `version` varchar(255) NOT NULL,
  PRIMARY KEY (`version`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `statuses` (
  `code` varchar(8) NOT NULL,
  `weight` float DEFAULT 0.5,
  PRIMARY KEY (`code`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `stocks` (
  `shelf` int(11) NOT NULL,
  `slot` int(11) NOT NULL,
  `counted` datetime DEFAULT current_timestamp(),
  PRIMARY KEY (`shelf`,`slot`)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
CREATE TABLE `badges` (
  `id` serial PRIMARY KEY,
  `token` binary(16),
  `points` int(11) DEFAULT 1,
  `doubled` int(11) GENERATED ALWAYS AS ((`points` * 2)) STORED
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;
