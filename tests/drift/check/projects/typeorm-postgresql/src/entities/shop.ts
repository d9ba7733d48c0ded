import { Column, CreateDateColumn, Entity, Generated, Index, JoinTable, ManyToMany, ManyToOne, PrimaryGeneratedColumn } from 'typeorm';
import { Money } from '../money';

@Entity()
@Index(['sku'], { unique: true, where: '"soldAt" IS NULL' })
export class Item {
    @PrimaryGeneratedColumn({ type: 'bigint' }) id!: string;
    @Column('character varying', { length: 20 }) sku!: string;
    @Column({ type: 'enum', enum: ['new', 'used'], default: 'new' }) condition!: string;
    @Column({ type: 'enum', enum: ['red', 'blue'], array: true, default: [] }) colours!: string[];
    @Column('int', { array: true, default: '{1,2}' }) sizes!: number[];
    @Column('varchar', { array: true, length: 10, nullable: true }) labels!: string[];
    @Column('jsonb', { default: () => "'{}'::jsonb" }) details!: object;
    @Column('jsonb', { default: { shown: true } }) display!: object;
    @Column({ type: 'uuid', generated: 'uuid' }) token!: string;
    @Column({ type: 'timestamptz', precision: 3, nullable: true }) soldAt!: Date;
    @Column('timetz') opens!: string;
    @CreateDateColumn({ type: 'timestamp with time zone' }) madeAt!: Date;
}

@Entity()
export class Price {
    @PrimaryGeneratedColumn() id!: number;
    @Money() amount!: string;
    @Column({ type: 'timestamp' }) @CreateDateColumn() setAt!: Date;
}

@Entity()
export class Offer {
    @PrimaryGeneratedColumn() id!: number;
    @Column() @Generated('uuid') code!: string;
    @Column('timestamptz', { default: () => 'CURRENT_TIMESTAMP(6)' }) starts!: Date;
    @Column('timestamptz', { default: () => "now() + interval '24 hours'" }) ends!: Date;
    @Column('timestamptz', { default: () => "now() + INTERVAL '10 minutes'" }) held!: Date;
    @Column('timestamptz', { default: () => "now() + interval '1 month'" }) kept!: Date;
    @Column('timestamp', { default: () => "timezone('utc', now())" }) sent!: Date;
    @Column('timestamp', { default: () => 'LOCALTIMESTAMP' }) seen!: Date;
    @Column('date', { default: () => 'CURRENT_DATE' }) day!: string;
    @Column('timetz', { default: () => 'CURRENT_TIME' }) opens!: string;
    @Column('time', { default: () => 'LOCALTIME' }) closes!: string;
}

@Entity({ schema: 'billing', name: 'item' })
export class InvoiceItem {
    @PrimaryGeneratedColumn('identity') number!: number;
    @ManyToOne(() => Item) item!: Item;
    @ManyToMany(() => Item) @JoinTable() gifts!: Item[];
}
