import { describe, expect, it } from 'vitest';
import {
  assembleProductSearchRecallCandidates,
  buildProductSearchRecallPlan,
  flattenProductSearchRecallPlan,
  type ProductSearchRecallOptions,
  shouldExpandProductHomophoneRecall,
  shouldStopProductSearchRecallAfterH,
} from './recall-plan.ts';
import { buildProductSearchIntent } from './search-intent.ts';

const planOf = (keyword: string, options?: ProductSearchRecallOptions) =>
  buildProductSearchRecallPlan(buildProductSearchIntent(keyword), options);

describe('plan', () => {
  it.each([
    ['a123', { h: ['A123'] }],
    ['A123 红色', { h: ['A123'], full: ['A123 红色'], n: ['红色'] }],
    ['xy', { full: ['xy', 'XY'] }],
    ['红色 长袖 外套', { full: ['红色 长袖 外套'], n: ['红色', '长袖', '外套', '红色长袖外套'] }],
    ['', {}],
  ])('%j looks for %j', (keyword, probes) => {
    const { groups } = planOf(keyword);
    expect(Object.fromEntries(groups.map((group) => [group.kind, group.probes]))).toEqual(probes);
  });

  it.each([
    [undefined, [64, 32, 32], 80],
    [{ limit: 50 }, [80, 80, 80], 80],
    [{ limit: 100 }, [100, 100, 100], 100],
    [{ limit: 0 }, [32, 1, 1], 80],
    [{ limit: -3 }, [32, 1, 1], 80],
    [{ maxTotalCandidates: 0 }, [1, 1, 1], 0],
  ])('with %j each group may bring %j', (options, caps, maxTotalCandidates) => {
    const plan = planOf('A123 红色', options);
    expect(plan.groups.map((group) => group.maxCandidates)).toEqual(caps);
    expect(plan).toMatchObject({ maxTotalCandidates, statusFilter: 'active' });
  });

  it('lists every probe once', () => {
    expect(flattenProductSearchRecallPlan(planOf('红色'))).toEqual(['红色']);
  });
});

it('stops after the item number only when it found something and no name was asked for', () => {
  expect(shouldStopProductSearchRecallAfterH(true, 'full', 1)).toBe(true);
  expect(shouldStopProductSearchRecallAfterH(true, 'h', 1)).toBe(false);
  expect(shouldStopProductSearchRecallAfterH(true, 'full', 0)).toBe(false);
  expect(shouldStopProductSearchRecallAfterH(true, 'full', 1, 1)).toBe(false);
  expect(shouldStopProductSearchRecallAfterH(false, 'full', 1)).toBe(false);
});

describe('candidates', () => {
  const broad = Array.from({ length: 100 }, (_, index) => ({ code: `A12-${index}`, barcode: undefined }));

  it('keeps the exact hits first and the rest in order', () => {
    const exact = [{ code: 'a12' }, { code: 'X', barcode: 'A12' }];
    const candidates = [...broad, ...exact, { code: 'Ａ12' }, { barcode: 'A12' }];
    const assembled = assembleProductSearchRecallCandidates({
      candidates,
      maxTotalCandidates: 80,
      hProbe: ' A12 ',
    });
    expect(assembled).toEqual([...exact, ...broad.slice(0, 78)]);
    expect(
      assembleProductSearchRecallCandidates({ candidates, maxTotalCandidates: 1, hProbe: 'A12' }),
    ).toEqual([exact[0]]);
  });

  it('come back in their order without an item number, at least one', () => {
    expect(
      assembleProductSearchRecallCandidates({ candidates: broad, maxTotalCandidates: 0, hProbe: ' ' }),
    ).toEqual([broad[0]]);
  });
});

it.each([
  ['红色', false, 'keyboard', true],
  ['红色', true, 'keyboard', false],
  ['红色', true, 'voice', true],
  ['A123', false, 'voice', false],
] as const)(
  '%s, literal hit %s, by %s: widens to homophones %s',
  (keyword, hasNLiteralHit, inputSource, widens) => {
    const { nTerms } = buildProductSearchIntent(keyword);
    expect(shouldExpandProductHomophoneRecall({ nTerms, hasNLiteralHit, inputSource })).toBe(widens);
  },
);
