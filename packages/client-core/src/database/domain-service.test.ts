import { eq } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { BaseDomainService } from './domain-service.ts';
import { Color } from './schema/catalogue.ts';
import { storeRows } from './schema/testing/memory-database.ts';
import { TENANT } from './testing/shop.ts';
import { openTestDatabase } from './testing/test-database.ts';

class ColorService extends BaseDomainService {
  namesLike(tenantId: string, hexCode: string): string[] {
    return this.createTenantQuery(Color, tenantId, eq('hex_code', hexCode))
      .rows()
      .map(({ name }) => name);
  }

  assertMayEdit(permissions: readonly string[]): void {
    this.assertPermission(permissions, 'goods.spec_master.edit');
  }
}

describe('a domain service', () => {
  it('a service sees the live rows of its tenant', async () => {
    const database = openTestDatabase();
    const red = { name: '红', tenant_id: TENANT, hex_code: '#f00' };
    await storeRows(database, Color, [
      red,
      { ...red, name: '大红', is_deleted: true },
      { ...red, name: '朱红', tenant_id: 'other' },
      { ...red, name: '蓝', hex_code: '#00f' },
    ]);
    const service = new ColorService(database);
    expect(service.namesLike(TENANT, '#f00')).toEqual(['红']);
    service.assertMayEdit(['goods.spec_master.edit']);
    expect(() => service.assertMayEdit(['sales.create'])).toThrow(
      '权限不足：需要 goods.spec_master.edit 权限',
    );
  });
});
