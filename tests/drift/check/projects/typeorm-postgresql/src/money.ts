import { Column } from 'typeorm';

export function Money(): PropertyDecorator {
    return Column('numeric', { precision: 12, scale: 2, default: 0 });
}
