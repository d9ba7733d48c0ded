#pragma once

/// The demo shop. SQLite keeps the CREATE statements as they stand here, and the user reads them.
inline constexpr auto demoDatabaseSeed = R"sql(
CREATE TABLE brindle_meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
);
INSERT INTO brindle_meta VALUES ('schema_version', '1');

CREATE TABLE customers (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    email TEXT NOT NULL UNIQUE,
    country TEXT NOT NULL,
    created_at TEXT NOT NULL
);
INSERT INTO customers VALUES
    (1, 'Amara Okafor', 'amara@example.com', 'Nigeria', '2025-11-03'),
    (2, 'Lukas Brandt', 'lukas@example.com', 'Germany', '2025-11-18'),
    (3, 'Sofia Marchetti', 'sofia@example.com', 'Italy', '2025-12-02'),
    (4, 'Kenji Watanabe', 'kenji@example.com', 'Japan', '2025-12-17'),
    (5, 'Isabela Duarte', 'isabela@example.com', 'Brazil', '2026-01-02'),
    (6, 'Owen Gallagher', 'owen@example.com', 'Ireland', '2026-01-16'),
    (7, 'Priya Raman', 'priya@example.com', 'India', '2026-01-29'),
    (8, 'Claire Tremblay', 'claire@example.com', 'Canada', '2026-02-14');

CREATE TABLE products (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    category TEXT NOT NULL,
    price REAL NOT NULL CHECK (price >= 0)
);
INSERT INTO products VALUES
    (1, 'Metric Board', 'Analytics', 89.00),
    (2, 'Funnel Lens', 'Analytics', 119.00),
    (3, 'Build Runner', 'Developer Tools', 59.00),
    (4, 'Log Viewer', 'Developer Tools', 39.00),
    (5, 'Focus Planner', 'Productivity', 29.00),
    (6, 'Team Notes', 'Productivity', 49.00),
    (7, 'Key Locker', 'Security', 99.00),
    (8, 'Audit Trail', 'Security', 149.00);

CREATE TABLE orders (
    id INTEGER PRIMARY KEY,
    customer_id INTEGER NOT NULL REFERENCES customers(id),
    status TEXT NOT NULL CHECK (status IN ('paid', 'pending', 'refunded')),
    ordered_at TEXT NOT NULL,
    total REAL NOT NULL CHECK (total >= 0)
);
INSERT INTO orders VALUES
    (1, 1, 'paid', '2026-01-06', 148.00),
    (2, 2, 'paid', '2026-01-15', 68.00),
    (3, 3, 'paid', '2026-01-27', 218.00),
    (4, 4, 'paid', '2026-02-04', 78.00),
    (5, 5, 'refunded', '2026-02-12', 98.00),
    (6, 6, 'paid', '2026-02-24', 238.00),
    (7, 7, 'paid', '2026-03-03', 148.00),
    (8, 8, 'paid', '2026-03-14', 178.00),
    (9, 1, 'paid', '2026-03-26', 248.00),
    (10, 2, 'paid', '2026-04-02', 138.00),
    (11, 3, 'refunded', '2026-04-13', 138.00),
    (12, 4, 'paid', '2026-04-25', 148.00),
    (13, 5, 'paid', '2026-05-07', 208.00),
    (14, 6, 'pending', '2026-05-21', 88.00),
    (15, 7, 'paid', '2026-06-04', 208.00),
    (16, 8, 'pending', '2026-06-17', 178.00);

CREATE TABLE order_items (
    order_id INTEGER NOT NULL REFERENCES orders(id),
    product_id INTEGER NOT NULL REFERENCES products(id),
    quantity INTEGER NOT NULL CHECK (quantity > 0),
    unit_price REAL NOT NULL CHECK (unit_price >= 0),
    PRIMARY KEY (order_id, product_id)
);
INSERT INTO order_items VALUES
    (1, 1, 1, 89.00), (1, 3, 1, 59.00),
    (2, 4, 1, 39.00), (2, 5, 1, 29.00),
    (3, 2, 1, 119.00), (3, 7, 1, 99.00),
    (4, 5, 1, 29.00), (4, 6, 1, 49.00),
    (5, 3, 1, 59.00), (5, 4, 1, 39.00),
    (6, 1, 1, 89.00), (6, 8, 1, 149.00),
    (7, 6, 1, 49.00), (7, 7, 1, 99.00),
    (8, 2, 1, 119.00), (8, 3, 1, 59.00),
    (9, 7, 1, 99.00), (9, 8, 1, 149.00),
    (10, 1, 1, 89.00), (10, 6, 1, 49.00),
    (11, 4, 1, 39.00), (11, 7, 1, 99.00),
    (12, 2, 1, 119.00), (12, 5, 1, 29.00),
    (13, 3, 1, 59.00), (13, 8, 1, 149.00),
    (14, 4, 1, 39.00), (14, 6, 1, 49.00),
    (15, 1, 1, 89.00), (15, 2, 1, 119.00),
    (16, 5, 1, 29.00), (16, 8, 1, 149.00);

CREATE VIEW monthly_revenue AS
SELECT
    substr(ordered_at, 1, 7) AS month,
    ROUND(SUM(CASE WHEN status = 'paid' THEN total ELSE 0 END), 2) AS revenue,
    COUNT(*) AS orders
FROM orders
GROUP BY substr(ordered_at, 1, 7)
ORDER BY month;
)sql";
