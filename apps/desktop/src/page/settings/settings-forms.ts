import type { BusinessSettings, SettingsView } from '@marwinto/shared/bridge';
import { hasDuplicateSpecAxisLabels, SPEC_AXIS_LABELS_DUPLICATE_ERROR } from '@marwinto/shared/sku';
import type { MeasureDimension } from '@marwinto/shared/units';
import { account } from '../account.ts';
import {
  type DraftSection,
  POINTS_RULES,
  type PointsRule,
  type SettingsDrafts,
  type SettingsValues,
} from './settings-values.ts';

/** Everything but this computer's own settings is kept by the server. */
export type ServerSection = Exclude<DraftSection, 'device'>;

/** The answer to a save: all settings, or those of the business alone. */
type Saved = SettingsView | BusinessSettings;

export interface SettingsForm {
  readonly success: string;
  /** Said when the server can't be asked what the others have set meanwhile. */
  readonly offline: string;
  /** Whether the server has told what is saved. */
  readonly isKnown: (business: BusinessSettings) => boolean;
  /** Sends the values that the server has told just now, and over them what the user has changed. */
  readonly save: (
    values: SettingsValues,
    business: BusinessSettings,
    drafts: SettingsDrafts,
  ) => Promise<Saved>;
}

const OPTIONS = { success: '设置已保存到所有门店', offline: '保存设置需要联网' };
const numberOf = (text: string): number => Number(text.normalize('NFKC'));

export const SETTINGS_FORMS: Readonly<Record<ServerSection, SettingsForm>> = {
  retail: {
    ...OPTIONS,
    isKnown: ({ retailSettlement }) => retailSettlement !== null,
    save: ({ retail }) => account.updateBusinessOptions({ kind: 'retail', value: retail }),
  },
  retailPoints: {
    ...OPTIONS,
    isKnown: ({ retailPoints }) => retailPoints !== null,
    async save({ retailPoints }, { retailSettlement }) {
      if (!retailSettlement?.enabled) throw new Error('零售模式已关闭，积分设置没有保存');
      const rules = POINTS_RULES.map((rule) => [rule, numberOf(retailPoints[rule])]);
      const value = {
        ...(Object.fromEntries(rules) as Record<PointsRule, number>),
        enabled: retailPoints.enabled,
      };
      return await account.updateBusinessOptions({ kind: 'retailPoints', value });
    },
  },
  measure: {
    ...OPTIONS,
    isKnown: ({ tenantMeasure }) => tenantMeasure !== null,
    save(_, { tenantMeasure }, { measure = {} }) {
      const kept = (tenantMeasure?.enabledDimensions ?? []).filter(
        (dimension) => measure[dimension] !== false,
      );
      const added = Object.keys(measure) as MeasureDimension[];
      const enabledDimensions = [...new Set([...kept, ...added.filter((dimension) => measure[dimension])])];
      return account.updateBusinessOptions({ kind: 'measure', value: { enabledDimensions } });
    },
  },
  barcode: {
    ...OPTIONS,
    isKnown: ({ tenantBarcode }) => tenantBarcode !== null,
    save: ({ barcode }) => account.updateBusinessOptions({ kind: 'barcode', value: barcode }),
  },
  pricing: {
    success: '门店进货加价设置已保存',
    offline: '保存门店售价设置需要联网',
    isKnown: ({ shopPurchasePricing }) => shopPurchasePricing !== null,
    save: ({ pricing: { markupRatePercent, tailDigit } }) =>
      account.updateShopPurchasePricingSettings({
        markupRatePercent: numberOf(markupRatePercent),
        tailDigit: tailDigit === 'none' ? null : tailDigit === '8' ? 8 : 9,
      }),
  },
  tenantPrint: {
    success: '小票设置已保存到所有门店',
    offline: '保存租户小票设置需要联网',
    isKnown: ({ tenantPrint }) => tenantPrint !== null,
    save({ tenantPrint: { footerContact, ...switches } }, { tenantPrint }) {
      return account.updateTenantPrintSettings({
        ...switches,
        salesReceiptFooterContact: footerContact,
        wechatQrPayload: tenantPrint?.wechatQrPayload ?? '',
        paymentQrPayload: tenantPrint?.paymentQrPayload ?? '',
      });
    },
  },
  baseUnit: {
    success: '基本单位已保存到所有门店',
    offline: '保存基本单位设置需要联网',
    isKnown: ({ tenantBaseUnit }) => tenantBaseUnit !== null,
    save({ baseUnit }) {
      const defaultUnit = baseUnit.defaultBaseUnit.trim();
      const presets = baseUnit.presetBaseUnits.split(/[、,，]/).flatMap((name) => name.trim() || []);
      return account.updateTenantBaseUnitSettings({
        defaultUnit,
        presets: presets.length > 0 ? presets : [defaultUnit],
      });
    },
  },
  packUnit: {
    success: '包装单位已保存到所有门店',
    offline: '保存包装单位设置需要联网',
    isKnown: ({ tenantPackUnit }) => tenantPackUnit !== null,
    save: ({ packUnit }) => account.updateTenantPackUnitSettings({ enabled: packUnit.packUnitEnabled }),
  },
  specAxisLabels: {
    success: '规格名称设置已保存到所有门店',
    offline: '保存规格名称设置需要联网',
    isKnown: ({ tenantSpecAxisLabels }) => tenantSpecAxisLabels !== null,
    save: ({ specAxisLabels: { specAxisColor, specAxisSize } }) =>
      account.updateTenantSpecAxisLabelsSettings({ color: specAxisColor.trim(), size: specAxisSize.trim() }),
  },
};

export const POINTS_RULE_LABELS: Readonly<Record<PointsRule, string>> = {
  earnYuan: '消费元',
  earnPoints: '积分数',
  redeemPoints: '抵扣积分',
  redeemYuan: '抵扣元',
  maxRedeemPercent: '上限%',
};

const MOST_OF_A_RULE: Readonly<Record<PointsRule, number>> = {
  earnYuan: 100_000,
  earnPoints: 100_000,
  redeemPoints: 1_000_000,
  redeemYuan: 100_000,
  maxRedeemPercent: 99,
};

const HIGHEST_MARKUP = 1000;

/** Tells by field why a section can't be sent. */
export function findProblems(
  values: SettingsValues,
  section: ServerSection,
): Readonly<Record<string, string>> {
  switch (section) {
    case 'pricing': {
      const markup = numberOf(values.pricing.markupRatePercent);
      const isMarkup = markup >= 0 && markup <= HIGHEST_MARKUP;
      return isMarkup ? {} : { markupRatePercent: `加价比例须为 0 到 ${HIGHEST_MARKUP} 的数字` };
    }
    case 'retailPoints': {
      const problems = POINTS_RULES.flatMap((rule) => {
        const value = numberOf(values.retailPoints[rule]);
        const most = MOST_OF_A_RULE[rule];
        const isRule = Number.isInteger(value) && value >= 1 && value <= most;
        return isRule ? [] : [[rule, `${POINTS_RULE_LABELS[rule]}须为 1 到 ${most} 的整数`]];
      });
      return Object.fromEntries(problems);
    }
    case 'specAxisLabels': {
      const { specAxisColor: color, specAxisSize: size } = values.specAxisLabels;
      if (!color.trim()) return { specAxisColor: '请输入规格名称' };
      if (!size.trim()) return { specAxisSize: '请输入规格名称' };
      return hasDuplicateSpecAxisLabels({ color, size })
        ? { specAxisSize: SPEC_AXIS_LABELS_DUPLICATE_ERROR }
        : {};
    }
    default:
      return {};
  }
}
