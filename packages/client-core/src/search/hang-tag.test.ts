import { describe, expect, it } from 'vitest';
import { TENANT } from '../database/testing/shop.ts';
import { lookupBarcodeScanCandidates, resolveLiveBarcodeIdentity } from './hang-tag.ts';
import { SearchableShop } from './testing/catalogue.ts';

describe('a scanned barcode', () => {
  it.each([
    ['ab-1', { kind: 'hit', hit: { productBusinessId: 'A1', identity: 'AB-1' } }],
    ['AB－1 ', { kind: 'hit', hit: { productBusinessId: 'A1', identity: 'AB-1' } }],
    ['SAME', { kind: 'ambiguous', candidates: [{ productBusinessId: 'A2' }, { productBusinessId: 'A3' }] }],
    ['GONE', { kind: 'miss' }],
    [' ', { kind: 'miss' }],
  ])('%j is looked up among the live products', async (scanned, expected) => {
    const { database } = await SearchableShop.with(
      { code: 'A1', barcode: 'AB-1' },
      { code: 'A2', barcode: 'SAME' },
      { code: 'A3', barcode: 'SAME' },
      { code: 'A4', barcode: 'GONE', is_deleted: true },
    );
    const candidates = lookupBarcodeScanCandidates(database, TENANT, [scanned]);
    expect(resolveLiveBarcodeIdentity(scanned, candidates)).toMatchObject(expected);
  });
});
