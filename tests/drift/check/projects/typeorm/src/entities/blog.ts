import { Column, Entity, Index, JoinColumn, JoinTable, ManyToMany, ManyToOne, PrimaryColumn } from 'typeorm'
import { BaseEntity, Content } from '../base'
import { Legacy, User } from './accounts'

@Entity()
export class Tag extends BaseEntity {
    @Column() label!: string
    @ManyToOne((type) => Tag) parent?: Tag
}

@Index(['written_by', 'title'], { unique: true })
@Entity()
@Index('by_rank', (post: BlogPost) => [post.rank, post.createdAt])
@Index('made_by_hand', { synchronize: false })
export class BlogPost extends Content {
    @Column({ length: 120 })
    title!: string

    @Column('text', { nullable: true })
    body!:
        | string
        | null

    @Column({ default: -1 })
    rank!: number

    @Column('float', { default: '1.5' })
    score!: number

    @Column('simple-array')
    keywords!: string[]

    @Column('simple-json', { nullable: true })
    layout?: { columns: number }

    @Column({ default: () => 'CURRENT_TIMESTAMP' })
    shownAt!: Date

    @Index()
    @ManyToOne(() => User, (user) => user.posts, { nullable: false })
    written_by!: User

    @Column({ nullable: true })
    reviewerId?: string

    @ManyToOne(() => User)
    reviewer?: User

    @ManyToOne(() => Legacy, { createForeignKeyConstraints: false })
    origin?: Legacy

    @ManyToMany(() => Tag)
    @JoinTable()
    tags!: Tag[]
}

@Entity()
export class Vote {
    @PrimaryColumn() postId!: number
    @PrimaryColumn() voterEmail!: string

    @ManyToOne(() => BlogPost)
    post!: BlogPost

    @ManyToOne(() => User)
    @JoinColumn({ referencedColumnName: 'email' })
    voter!: User
}
