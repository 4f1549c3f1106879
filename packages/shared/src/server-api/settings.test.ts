/*
 * Pins down how stored tenant settings are read, merged and validated for the sections that do
 * more than flip one switch. Readers get incomplete or broken records and must still return usable
 * values. Merges must change their own part and keep foreign keys. Update schemas are checked for
 * what they refuse, and in several cases for the path and message that a form would show.
 */
import { describe, expect, it } from 'vitest';
import {
  mergePurchasePricingIntoTenantSettings,
  readPurchasePricingFromTenantSettings,
  readRetailPointsSettingsFromTenantSettings,
  readRetailSettlementSettingsFromTenantSettings,
  readSpecAxisLabelsSettingsFromTenantSettings,
  specAxisLabelsDtoSchema,
  systemPrintSettingsDtoSchema,
  updatePurchasePricingSettingsSchema,
  updateSystemPrintSettingsSchema,
} from './settings.ts';
import {
  DEFAULT_BASE_UNIT_SETTINGS,
  isMeasureUnitEnabled,
  measureSettingsSchema,
  mergeBaseUnitSettingsIntoTenantSettings,
  mergeMeasureSettingsIntoTenantSettings,
  parseBaseUnitSettings,
  readBaseUnitSettingsFromTenantSettings,
  readMeasureSettingsFromTenantSettings,
  updateBaseUnitSettingsBodySchema,
} from './unit-settings.ts';

describe('spec axis labels', () => {
  // Trimming comes first, and the comparison of the two labels works on the trimmed texts.
  it('lose the blanks around them, and must differ without them', () => {
    expect(specAxisLabelsDtoSchema.parse({ color: ' 花色 ', size: '规格' })).toEqual({
      color: '花色',
      size: '规格',
    });
    // The raw texts differ, but both become `花色` once trimmed, and the error is placed at `size`.
    const { error } = specAxisLabelsDtoSchema.safeParse({ color: '花色 ', size: ' 花色' });
    expect(error?.issues).toMatchObject([{ path: ['size'], message: '两个规格名称不能相同' }]);
    // The size is valid, so the 13 characters of the colour are what fails.
    expect(specAxisLabelsDtoSchema.safeParse({ color: 'x'.repeat(13), size: '规格' }).success).toBe(false);
    expect(readSpecAxisLabelsSettingsFromTenantSettings(null)).toEqual({ color: '颜色', size: '尺码' });
  });
});

describe('print settings', () => {
  it('keep the switches that an update leaves out, and clear the texts', () => {
    // `toEqual` treats an undefined key like a missing one, so the two switches not listed here
    // have no value after parsing. `showProductBarcode` does have a default and comes out as true.
    expect(updateSystemPrintSettingsSchema.parse({ showCumulativeDebt: false })).toEqual({
      salesReceiptFooterContact: '',
      showProductBarcode: true,
      showCumulativeDebt: false,
      wechatQrPayload: '',
      paymentQrPayload: '',
    });
  });

  it('refuse texts that no ticket holds', () => {
    // One character above the limit of 500; the other fields may be missing because they have
    // defaults.
    const footer = systemPrintSettingsDtoSchema.safeParse({ salesReceiptFooterContact: 'x'.repeat(501) });
    expect(footer.error?.issues[0]?.message).toBe('销售单底部信息最多 500 个字符');
    expect(systemPrintSettingsDtoSchema.safeParse({ wechatQrPayload: 'x'.repeat(2049) }).success).toBe(false);
  });
});

describe('purchase pricing', () => {
  // The defaults, with `configured` false to tell them from the same values saved on purpose.
  const unset = { markupRatePercent: 50, tailDigit: null, configured: false };

  // One bad field discards the whole entry: tail digit 7 isn't allowed, so the markup falls back
  // as well. An empty object is valid, though, and counts as configured with the defaults.
  it.each([
    [undefined, unset],
    [{ tailDigit: 7 }, unset],
    ['80', unset],
    [{ markupRatePercent: 80 }, { markupRatePercent: 80, tailDigit: null, configured: true }],
    [{}, { ...unset, configured: true }],
  ])('reads %j', (stored, expected) => {
    const settings = { purchasePricing: { byShop: { s1: stored } } };
    expect(readPurchasePricingFromTenantSettings(settings, 's1')).toEqual(expected);
  });

  it('takes no inherited member for the setting of a shop', () => {
    // Both names exist on any plain object by inheritance, so a lookup without an own-key check
    // would find something for a shop that has stored nothing.
    for (const shopId of ['__proto__', 'constructor']) {
      expect(readPurchasePricingFromTenantSettings({}, shopId)).toEqual(unset);
      const settings = mergePurchasePricingIntoTenantSettings({}, shopId, {
        markupRatePercent: 1,
        tailDigit: 8,
      });
      // Reading the value back shows that even `__proto__` was stored as an own key and didn't set
      // the prototype.
      expect(readPurchasePricingFromTenantSettings(settings, shopId).markupRatePercent).toBe(1);
    }
  });

  it('is merged for one shop and leaves all else as it was', () => {
    const settings = {
      barcodeEnabled: true,
      purchasePricing: { note: 'x', byShop: { s2: { tailDigit: 8 } } },
    };
    // A deep copy, because the check at the end must also notice a change inside `byShop`.
    const before = structuredClone(settings);
    const config = { markupRatePercent: 12.5, tailDigit: 9 } as const;
    expect(mergePurchasePricingIntoTenantSettings(settings, 's1', config)).toEqual({
      barcodeEnabled: true,
      purchasePricing: { note: 'x', byShop: { s2: { tailDigit: 8 }, s1: config } },
    });
    expect(settings).toEqual(before);
  });

  it('takes no default in an update', () => {
    // The tail digit is missing. Filling it in would silently overwrite the stored one.
    expect(updatePurchasePricingSettingsSchema.safeParse({ markupRatePercent: 50 }).success).toBe(false);
  });
});

describe('retail settings', () => {
  it('count points only while settlement is on, and remember that both were', () => {
    // Points are switched on but settlement isn't, while the schema version above 0 shows that it
    // once was.
    const settings = { retailMinSchemaVersion: 5, retailPoints: { enabled: true, earnYuan: 10 } };
    // Only `earnYuan` is stored; the other rules come from the defaults.
    expect(readRetailPointsSettingsFromTenantSettings(settings)).toEqual({
      earnYuan: 10,
      earnPoints: 1,
      redeemPoints: 100,
      redeemYuan: 1,
      maxRedeemPercent: 20,
      enabled: false,
      everEnabled: true,
    });
    expect(readRetailSettlementSettingsFromTenantSettings(settings)).toEqual({
      enabled: false,
      everEnabled: true,
    });
  });
});

describe('base units', () => {
  // The last case has a default unit, but `kg` isn't accepted as a base unit.
  it.each([null, {}, { baseUnit: [] }, { baseUnit: { defaultUnit: 'kg' } }])(
    'reads %j as the default',
    (settings) => {
      expect(readBaseUnitSettingsFromTenantSettings(settings)).toEqual(DEFAULT_BASE_UNIT_SETTINGS);
    },
  );

  it('completes presets that are no list', () => {
    const settings = readBaseUnitSettingsFromTenantSettings({
      baseUnit: { defaultUnit: '双', presets: '件' },
    });
    // The stored text `件` isn't taken as a list; the standard presets follow the default unit
    // instead.
    expect(settings.presets.slice(0, 4)).toEqual(['双', '件', '个', '条']);
    expect(settings.presets).toHaveLength(13);
  });

  it('puts the default first and keeps 24 presets', () => {
    // With `盒` put in front there would be 25 names, so the last one, `单位23`, drops out.
    const presets = Array.from({ length: 24 }, (_, index) => `单位${index}`);
    const settings = mergeBaseUnitSettingsIntoTenantSettings({ other: 1 }, { defaultUnit: ' 盒 ', presets });
    expect(settings).toEqual({
      other: 1,
      baseUnit: { defaultUnit: '盒', presets: ['盒', ...presets.slice(0, 23)] },
    });
    // A reset removes the `baseUnit` key altogether and keeps the rest.
    expect(mergeBaseUnitSettingsIntoTenantSettings(settings, { reset: true })).toEqual({ other: 1 });
    // When units come along with the reset, they are stored and the reset has no effect.
    expect(
      mergeBaseUnitSettingsIntoTenantSettings({}, { reset: true, defaultUnit: '盒', presets: ['盒'] }),
    ).toEqual({ baseUnit: { defaultUnit: '盒', presets: ['盒'] } });
  });

  it('refuses an update with the reason at the name', () => {
    const issuesOf = (body: unknown) => updateBaseUnitSettingsBodySchema.safeParse(body).error?.issues;
    // The path holds the index of the bad preset, so a form can mark that very entry.
    expect(issuesOf({ defaultUnit: '件', presets: ['盒', 'kg'] })).toMatchObject([
      { path: ['presets', 1], message: expect.stringContaining('称重商品') },
    ]);
    // The limit applies to the list as sent: 25 equal names are too many, though they'd make a
    // single preset.
    expect(issuesOf({ defaultUnit: '件', presets: Array(25).fill('盒') })).toMatchObject([
      { path: ['presets'], message: '预设单位最多可填 24 项' },
    ]);
    // In turn: a reset that isn't true, a reset with an unknown key, and presets without a default
    // unit.
    for (const body of [{ reset: false }, { reset: true, more: 1 }, { presets: ['盒'] }]) {
      expect(() => mergeBaseUnitSettingsIntoTenantSettings({}, body)).toThrow();
    }
  });

  it('names the fault of a name in an answer', () => {
    // Three characters fit the length, so the blank between them is what gets refused.
    const data = { defaultUnit: '件 件', presets: ['件'], isConfigured: true };
    expect(() => parseBaseUnitSettings({ success: true, data })).toThrow('基本单位需为 1-6 个字符');
  });
});

describe('measure dimensions', () => {
  it('keeps what a later version has stored', () => {
    const settings = { measureDimensions: { enabledDimensions: ['weight', 'volume', 7, 'weight'] } };
    // Reading drops the unknown `volume`, the number and the duplicate.
    expect(readMeasureSettingsFromTenantSettings(settings)).toEqual({ enabledDimensions: ['weight'] });
    // Merging replaces the known dimension `weight` by `area` and keeps the unknown text `volume`;
    // the 7 is lost.
    expect(mergeMeasureSettingsIntoTenantSettings(settings, { enabledDimensions: ['area', 'area'] })).toEqual(
      {
        measureDimensions: { enabledDimensions: ['area', 'volume'] },
      },
    );
  });

  it('knows units by their id alone', () => {
    const settings = measureSettingsSchema.parse({ enabledDimensions: ['weight', 'weight'] });
    expect(settings.enabledDimensions).toEqual(['weight']);
    // Only `jin` is the id of a weight unit. `m` doesn't belong to weight, `公斤` is no id, and `KG`
    // fails because case counts.
    expect(['jin', 'm', '公斤', 'KG'].map((unit) => isMeasureUnitEnabled(settings, unit))).toEqual([
      true,
      false,
      false,
      false,
    ]);
  });
});
