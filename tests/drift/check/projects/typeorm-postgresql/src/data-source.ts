import { DataSource } from 'typeorm'

export default new DataSource({
    ...JSON.parse(process.env.CONNECTION!),
    schema: 'shop',
    entities: [__dirname + '/entities/*.ts'],
})
