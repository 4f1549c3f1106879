/*
 * Tests how feature and retail settings are read when the stored values are right, malformed or
 * absent. Both suites share NO_SETTINGS, a list of inputs that hold no settings at all, and expect
 * defaults from them instead of errors. Further cases cover rules that join several entries: the
 * schema floor, the points switch, the pair of axis labels and the two capture features. The suite
 * titles read on into the test names.
 */
import { describe, expect, it } from 'vitest';
import { DEFAULT_SPEC_AXIS_LABELS } from '../sku/spec-axis-labels.ts';
import {
  aiAssistantEnabledFromSettings,
  assertCanDeleteProductUnitConversion,
  barcodeEnabledFromSettings,
  mergeCaptureFeatureToggle,
  newArrivalsHomeEnabledFromSettings,
  packUnitEnabledFromSettings,
  resolveCaptureFeatureFlags,
  specAxisLabelsFromSettings,
  voiceCloudAsrEnabledFromSettings,
} from './feature-settings.ts';
import {
  DEFAULT_RETAIL_POINTS_RULES,
  effectiveRetailMinimumSchemaVersion,
  effectiveRetailPointsEnabledFromSettings,
  retailMinimumSchemaVersion,
  retailPointsEverEnabledFromSettings,
  retailPointsRulesFromSettings,
  retailSettlementEnabledFromSettings,
} from './retail-settings.ts';

/**
 * The text 'retailPoints' equals a settings key, to show that a string is not taken for an entry
 * of that name.
 */
const NO_SETTINGS = [undefined, null, 7, 'retailPoints', true, []];

describe('retail settings', () => {
  // Each row holds the settings, the floor as stored and the floor demanded. A stored 26 already
  // counts as retail use, so the demand is the larger of 26 and 27. A stored -3 is returned as it
  // is but is not above 0, so by itself it demands nothing.
  it.each([
    [{}, 0, 0],
    [{ retailSettlementEnabled: true }, 0, 27],
    [{ retailSettlementEnabled: 'true' }, 0, 0],
    [{ retailMinSchemaVersion: 26 }, 26, 27],
    [{ retailMinSchemaVersion: 26.5 }, 0, 0],
    [{ retailMinSchemaVersion: '30' }, 0, 0],
    [{ retailMinSchemaVersion: -3 }, -3, 0],
    [{ retailMinSchemaVersion: -3, retailSettlementEnabled: true }, -3, 27],
    [{ retailMinSchemaVersion: 30, retailSettlementEnabled: true }, 30, 30],
    [{ retailPoints: { enabled: true } }, 0, 27],
    [{ retailPoints: { everEnabled: true, enabled: false } }, 0, 27],
  ])('%j store the floor %d and demand %d', (settings, stored, effective) => {
    expect(retailMinimumSchemaVersion(settings)).toBe(stored);
    expect(effectiveRetailMinimumSchemaVersion(settings)).toBe(effective);
  });

  it('put points in force only while retail settlement is on', () => {
    const settings = { retailPoints: { enabled: true } };
    expect(effectiveRetailPointsEnabledFromSettings(settings)).toBe(false);
    // The history looks at the points switch alone, so it holds even while settlement is off.
    expect(retailPointsEverEnabledFromSettings(settings)).toBe(true);
    expect(effectiveRetailPointsEnabledFromSettings({ ...settings, retailSettlementEnabled: true })).toBe(
      true,
    );
  });

  it('read each points rule by itself', () => {
    // Zero, a fraction, a negative number and a share above 99 each break a rule and fall back,
    // while redeemYuan keeps its 2: one bad field does not discard a good one.
    const retailPoints = {
      earnYuan: 0,
      earnPoints: 1.5,
      redeemPoints: -100,
      redeemYuan: 2,
      maxRedeemPercent: 100,
    };
    expect(retailPointsRulesFromSettings({ retailPoints })).toEqual({
      ...DEFAULT_RETAIL_POINTS_RULES,
      redeemYuan: 2,
    });
    // 99 is the highest share that is kept; the 100 above went back to the default.
    expect(retailPointsRulesFromSettings({ retailPoints: { maxRedeemPercent: 99 } }).maxRedeemPercent).toBe(
      99,
    );
  });

  it.each(NO_SETTINGS)('are off in %j', (settings) => {
    expect(retailSettlementEnabledFromSettings(settings)).toBe(false);
    expect(effectiveRetailMinimumSchemaVersion(settings)).toBe(0);
    expect(retailPointsRulesFromSettings(settings)).toEqual(DEFAULT_RETAIL_POINTS_RULES);
    // Equal but not the same object, so a caller that alters the result leaves the shared defaults
    // alone.
    expect(retailPointsRulesFromSettings(settings)).not.toBe(DEFAULT_RETAIL_POINTS_RULES);
  });
});

describe('feature settings', () => {
  it('move from their defaults only by an exact truth value', () => {
    // The last entry of a row is the default. The const assertion keeps the rows as tuples, so
    // key, reader and default have their own types when taken apart below.
    const flags = [
      ['packUnitEnabled', packUnitEnabledFromSettings, false],
      ['newArrivalsHomeEnabled', newArrivalsHomeEnabledFromSettings, false],
      ['barcodeEnabled', barcodeEnabledFromSettings, true],
      ['aiAssistantEnabled', aiAssistantEnabledFromSettings, false],
      ['voiceCloudAsrEnabled', voiceCloudAsrEnabledFromSettings, false],
    ] as const;
    for (const [key, read, byDefault] of flags) {
      expect(read({ [key]: !byDefault })).toBe(!byDefault);
      // For a default of false this stores false, 'true', 1 and null; for barcodeEnabled, whose
      // default is true, it stores true, 'false', 0 and null. None of them may move the flag.
      for (const stored of [byDefault, String(!byDefault), Number(!byDefault), null]) {
        expect(read({ [key]: stored })).toBe(byDefault);
      }
      for (const settings of NO_SETTINGS) expect(read(settings)).toBe(byDefault);
    }
  });

  // The two labels stand or fall together: if they are equal after trimming, or one is empty or 13
  // characters long, both defaults come back, even where the other label was good.
  it.each([
    [
      { color: ' 材质 ', size: '尺寸' },
      { color: '材质', size: '尺寸' },
    ],
    [{ color: '规格', size: ' 规格 ' }, DEFAULT_SPEC_AXIS_LABELS],
    [{ color: '材质', size: '' }, DEFAULT_SPEC_AXIS_LABELS],
    [{ color: '材质', size: '一二三四五六七八九十一二三' }, DEFAULT_SPEC_AXIS_LABELS],
    [['材质', '尺寸'], DEFAULT_SPEC_AXIS_LABELS],
    [undefined, DEFAULT_SPEC_AXIS_LABELS],
  ])('read the spec-axis labels %j', (specAxisLabels, expected) => {
    expect(specAxisLabelsFromSettings({ specAxisLabels })).toEqual(expected);
  });

  it('never have both capture features on', () => {
    const off = { hangtagCaptureEnabled: false, salesOrderOcrEnabled: false };
    const ocr = { hangtagCaptureEnabled: false, salesOrderOcrEnabled: true };
    const hangtag = { hangtagCaptureEnabled: true, salesOrderOcrEnabled: false };
    // Without settings hangtag capture is on; when both are stored as on, order OCR wins.
    expect(resolveCaptureFeatureFlags(undefined)).toEqual(hangtag);
    expect(resolveCaptureFeatureFlags({ hangtagCaptureEnabled: true, salesOrderOcrEnabled: true })).toEqual(
      ocr,
    );

    const stored = { barcodeEnabled: false };
    // Turning one feature on also writes the other as off. Turning OCR off again leaves both off
    // and does not bring hangtag capture back. Unrelated entries such as barcodeEnabled are
    // carried along.
    const ocrOn = mergeCaptureFeatureToggle(stored, 'salesOrderOcr', true);
    const ocrOff = mergeCaptureFeatureToggle(ocrOn, 'salesOrderOcr', false);
    const hangtagOn = mergeCaptureFeatureToggle(ocrOn, 'hangtagCapture', true);
    expect([ocrOn, ocrOff, hangtagOn]).toEqual([ocr, off, hangtag].map((flags) => ({ ...stored, ...flags })));
    // The merge builds a new object, so the settings passed in stay as they were.
    expect(stored).toEqual({ barcodeEnabled: false });
  });

  it('keep the pack conversion of a product priced by the pack', () => {
    expect(() => assertCanDeleteProductUnitConversion(true)).toThrow('该商品当前按盒计价');
    // An undefined pricing flag counts as not priced by the pack, so deletion is allowed.
    expect(() => assertCanDeleteProductUnitConversion(undefined)).not.toThrow();
  });
});
