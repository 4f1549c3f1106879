import { expect, it } from 'vitest';
import { findSceneMaterialization, sceneMaterialization } from './materialisation-policy.ts';

it('finds the policy of a known scene only', () => {
  expect(findSceneMaterialization('inventoryCheck')).toEqual({
    minQuantity: 0,
    allowSingleSpecRefinement: false,
    allowUnallocatedCatalogEntries: true,
    requiresPricedSubmitLines: false,
    newSkuCostSource: 'lineUnitPriceIfPositive',
  });
  expect(['retail', '', 'constructor', 'toString'].map(findSceneMaterialization)).toEqual(
    Array(4).fill(undefined),
  );
});

it('lets sales alone split a line of a single specification', () => {
  const scenes = Object.entries(sceneMaterialization).filter(
    ([, policy]) => policy.allowSingleSpecRefinement,
  );
  expect(scenes.map(([scene]) => scene)).toEqual(['sales']);
});
