import { BaseEntity as Record, CreateDateColumn, Index, PrimaryGeneratedColumn, UpdateDateColumn } from 'typeorm'

export abstract class BaseEntity extends Record {
    @PrimaryGeneratedColumn() id!: number

    @Index()
    @CreateDateColumn({ name: 'created_at' })
    createdAt!: Date

    @UpdateDateColumn()
    updatedAt!: Date
}

export abstract class Content extends BaseEntity {}
