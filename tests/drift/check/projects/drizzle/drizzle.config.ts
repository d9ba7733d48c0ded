export default {
    migrations: { schema: 'bookkeeping' },
    // schema: './src/old.ts',
    schema: './src/tables.ts',
    dialect: 'postgresql',
};
