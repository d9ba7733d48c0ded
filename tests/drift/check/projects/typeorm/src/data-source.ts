import { DataSource } from 'typeorm'

export default new DataSource({
    ...JSON.parse(process.env.CONNECTION!),
    // namingStrategy: new SnakeNamingStrategy(),
    entities: [__dirname + '/entities/*.ts'],
})
