import { describe, expect, it } from 'vitest';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { BusinessReadContext } from './context.ts';

describe('a read context', () => {
  it('lets readers join one scope, as long as it is open', async () => {
    const database = openTestDatabase();
    const root = new BusinessReadContext(database);
    const order: string[] = [];
    let bound = root;
    const read = root.withConsistentRead(async (reads) => {
      bound = reads;
      const reader = reads.bind((_, given) => given);
      expect(await reader.withConsistentRead((nested) => nested)).toBe(reads);
      order.push('read');
    });
    await database.write(() => order.push('write'));
    await read;
    expect(order).toEqual(['read', 'write']);
    await expect(bound.withConsistentRead(() => 1)).rejects.toThrow('Business read context is closed');
  });

  it('is closed by a failure', async () => {
    const root = new BusinessReadContext(openTestDatabase());
    let bound = root;
    const work = root.withConsistentRead((reads) => {
      bound = reads;
      throw new Error('no such report');
    });
    await expect(work).rejects.toThrow('no such report');
    expect(() => bound.assertActive(root.database)).toThrow(
      'Business read context is not active or is closed',
    );
  });

  it('serves readers of its own database only', async () => {
    const root = new BusinessReadContext(openTestDatabase());
    expect(() => root.bind(() => 1)).toThrow('Business read context is not active or is closed');
    await root.withConsistentRead((reads) => {
      expect(() => reads.assertActive(openTestDatabase())).toThrow(
        'Business read belongs to another database',
      );
    });
  });
});
