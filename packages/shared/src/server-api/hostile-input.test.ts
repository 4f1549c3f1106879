import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { z } from 'zod';
import {
  codeSchema,
  createApiSuccessSchema,
  emailSchema,
  isoDateOnlySchema,
  phoneSchema,
  uuidSchema,
} from '../fields/fields.ts';
import { authLoginResponseDataSchema } from './accounts.ts';
import { v2BootstrapDataSchema } from './bootstrap.ts';
import { mediaAssetDtoSchema, parseProductImagesField } from './media.ts';
import {
  manualPreorderCreateSchema,
  preorderDetailSchema,
  validatePreorderSettlementAgainstTotal,
} from './preorders.ts';
import { API_V2_ENDPOINT_LIST } from './registry.ts';
import {
  readPurchasePricingFromTenantSettings,
  readRetailSettlementSettingsFromTenantSettings,
  readSpecAxisLabelsSettingsFromTenantSettings,
} from './settings.ts';
import { SETTINGS_SECTION_REGISTRY } from './settings-sections.ts';
import { customerStatementSnapshotSchema } from './statements.ts';
import {
  anythingNamed,
  expectHarmlessParsing,
  expectRefusal,
  PROTOTYPE_NAMES,
  wrongValue,
} from './testing/hostile-input.ts';
import * as samples from './testing/samples.ts';
import {
  readBaseUnitSettingsFromTenantSettings,
  readMeasureSettingsFromTenantSettings,
} from './unit-settings.ts';

const RECORDS: readonly (readonly [string, z.ZodType, object])[] = [
  ['login', authLoginResponseDataSchema, samples.login],
  ['bootstrap', v2BootstrapDataSchema, samples.bootstrap],
  ['media asset', mediaAssetDtoSchema, samples.mediaAsset],
  ['new preorder', manualPreorderCreateSchema, samples.newPreorder],
  ['preorder', preorderDetailSchema, samples.preorder],
  ['statement', customerStatementSnapshotSchema, samples.statement],
];

type Path = readonly string[];

function leavesOf(value: unknown, path: Path = []): readonly Path[] {
  if (typeof value !== 'object' || value === null) return [path];
  return Object.entries(value).flatMap(([key, member]) => leavesOf(member, [...path, key]));
}

function replaceAt(value: unknown, [key, ...rest]: Path, replacement: unknown): unknown {
  if (key === undefined || typeof value !== 'object' || value === null) return replacement;
  const members = Object.entries(value).map(([name, member]) =>
    name === key ? [name, replaceAt(member, rest, replacement)] : [name, member],
  );
  return Array.isArray(value) ? members.map(([, member]) => member) : Object.fromEntries(members);
}

describe.each(RECORDS)('a %s', (_, schema, sample) => {
  it('is accepted as it should be', () => {
    expect(schema.safeParse(sample).error).toBeUndefined();
  });

  it('is refused with an issue on the way to its one wrong field', async () => {
    await fc.assert(
      fc.property(fc.constantFrom(...leavesOf(sample)), wrongValue, (path, wrong) => {
        const issues = expectRefusal(schema, replaceAt(sample, path, wrong));
        const isOnTheWay = (issue: z.core.$ZodIssue) =>
          issue.path.every((key, at) => at >= path.length || String(key) === path[at]);
        expect(issues.every(isOnTheWay)).toBe(true);
      }),
    );
  });

  it('is refused as text, cut or whole, and when its members are only inherited', async () => {
    const text = JSON.stringify(sample);
    await fc.assert(
      fc.property(fc.nat(text.length), (end) => {
        expectRefusal(schema, text.slice(0, end));
        expect(parseProductImagesField(text.slice(0, end))).toEqual([]);
      }),
    );
    expectRefusal(schema, JSON.parse(`{"__proto__":${text}}`));
  });

  it('is what the last of two equal keys says', () => {
    const data = JSON.stringify(sample);
    const envelope = createApiSuccessSchema(schema);
    expectRefusal(envelope, JSON.parse(`{"success":true,"data":${data},"data":null}`));
    expectRefusal(envelope, JSON.parse(`{"success":true,"data":${data},"success":false}`));
  });
});

it('lets nothing but the validation error out of any contract, and changes nothing', async () => {
  const schemas = API_V2_ENDPOINT_LIST.flatMap(({ input, output }) => [input, output]);
  await expectHarmlessParsing(schemas, anythingNamed(['id', 'section', 'kind', 'limit', 'items']));
});

it('reads settings out of anything, and checks a settlement of any numbers', async () => {
  const keys = [
    'purchasePricing',
    'byShop',
    'baseUnit',
    'presets',
    'defaultUnit',
    'measureDimensions',
    'enabledDimensions',
  ];
  const stored = fc.anything({
    key: fc.constantFrom(...keys, 'specAxisLabels', 'retailPoints', '__proto__'),
    maxDepth: 4,
  });
  await fc.assert(
    fc.property(stored, fc.constantFrom(...keys, ...PROTOTYPE_NAMES), (settings, shopId) => {
      const sections = [
        ['purchase-pricing', readPurchasePricingFromTenantSettings(settings, shopId)],
        ['base-unit', readBaseUnitSettingsFromTenantSettings(settings)],
        ['measure', readMeasureSettingsFromTenantSettings(settings)],
        ['spec-axis-labels', readSpecAxisLabelsSettingsFromTenantSettings(settings)],
        ['retail-settlement', readRetailSettlementSettingsFromTenantSettings(settings)],
      ] as const;
      for (const [section, value] of sections) {
        expect(SETTINGS_SECTION_REGISTRY[section].readSchema.parse(value)).toEqual(value);
      }
    }),
  );
  await fc.assert(
    fc.property(fc.double(), fc.double(), fc.option(fc.double()), (totalAmount, discount, paidAmount) => {
      validatePreorderSettlementAgainstTotal({ totalAmount, discount, paidAmount });
    }),
  );
});

/** At this length one pass takes milliseconds, but a new pass from each character takes most of a minute. */
const HUGE = 300_000;

it('refuses huge texts without a second look', () => {
  for (const unit of ['a', '1', 'a@', 'a.', ' ', '2026-', '0b8f5f0e-']) {
    const text = unit.repeat(HUGE / unit.length);
    for (const schema of [uuidSchema, phoneSchema, isoDateOnlySchema, emailSchema, codeSchema]) {
      expect(schema.safeParse(text).success).toBe(false);
    }
  }
}, 10_000);
