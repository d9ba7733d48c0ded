import {
    BaseEntity, Column, DeleteDateColumn, Entity, Index, JoinColumn, JoinTable, ManyToMany, OneToMany, OneToOne,
    PrimaryColumn, PrimaryGeneratedColumn, Unique, VersionColumn,
} from 'typeorm';
import { BlogPost } from './blog';

export enum Status { Active = 'active', Gone = 'gone' }

@Entity()
export class APIRole extends BaseEntity {
    @PrimaryColumn({ name: 'role_code', length: 20 })
    code!: string;
}

@Entity('users', { orderBy: { email: 'ASC' } })
@Unique('full_name', ['firstName', 'lastName'])
export class User {
    @PrimaryGeneratedColumn('uuid')
    readonly id!: string;

    @Column({ unique: true, comment: "name: 'x', nullable: true :)" }) email!: string;
    @Column({ name: 'first_name', length: 50 }) firstName!: string;
    @Column('varchar', { nullable: true, default: null }) lastName?: string | null;

    // @Column() fax!: string;
    /** Shown as `@Column()` in the list. */
    @Column({ default: 'tea, milk' })
    public likes: string = 'tea, milk';

    @Column({ type: 'simple-enum', enum: Status, default: Status.Active })
    status!: Status;

    @Column({ default:false })
    isAdmin!: boolean;

    @DeleteDateColumn()
    deletedAt?: Date;

    @VersionColumn()
    version!: number;

    @OneToMany(() => BlogPost, (post) => post.written_by)
    posts!: BlogPost[];

    @OneToOne(() => Profile, (profile) => profile.user)
    profile!: unknown;

    @JoinTable()
    @ManyToMany(() => APIRole)
    grantedRoles!: APIRole[];

    get label(): string {
        return `${this.firstName} <${this.email.replace(/['(]/g, '')}>`;
    }
}

@Entity({ name: 'Profiles' })
export class Profile {
    @PrimaryGeneratedColumn('increment', { type: 'integer' })
    id!: number;

    @JoinColumn({ name: 'user_id' })
    @OneToOne(() => User, { nullable: false, onDelete: 'CASCADE' })
    user!: User;

    @Index({ unique: true })
    @Column({ type: 'decimal', precision: 10, scale: 2, default: 0 })
    balance!: string;

    @ManyToMany(() => APIRole)
    @JoinTable({ name: 'profile_wishes', joinColumn: { name: 'profile' } })
    wishes!: APIRole[];
}

@Entity('legacy', { synchronize: false })
export class Legacy {
    @PrimaryColumn() id!: number;
}
