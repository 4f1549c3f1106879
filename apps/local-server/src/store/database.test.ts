import { expect, it } from 'vitest';
import { ServerDatabase } from './database.ts';

it('says that the disk is full, keeps what was there and goes on when there is room', () => {
  const database = new ServerDatabase(':memory:');
  const put = (value: string) =>
    database.transaction(() => database.run('insert into settings values (?, ?)', value.slice(0, 9), value));
  put('{}');
  const limit = (pages: number) => database.get(`pragma max_page_count = ${pages}`);
  limit(1);
  expect(() => put('x'.repeat(1_000_000))).toThrow('disk is full');
  limit(1_000_000);
  put('[]');
  expect(database.all('select value from settings')).toEqual([{ value: '[]' }, { value: '{}' }]);
  database.close();
});
