/*
 * Reads and changes named sections of settings through the command client. The getters and
 * updaters for single sections fix the section name and pass through readSection or patchSection,
 * so options and idempotency keys are handled in those two places. The print update goes one step
 * further and compares the answer with what was asked. The WeChat availability is no section: it
 * is picked out of the bootstrap data. The class holds nothing but the client, so its calls may
 * come in whatever order suits the caller.
 */
import {
  type AppPlatform,
  defaultGenerateRequestId,
  type SettingsPatch,
  type SettingsSection,
  type SettingsValue,
  type V2BootstrapData,
} from '@marwinto/shared/server-api';
import type { V2Client, V2CommandOptions } from './command-client.ts';

export type ReadSectionOptions = Pick<V2CommandOptions, 'shopId' | 'signal'>;
/**
 * A read has no idempotency key, because repeating it changes nothing. A patch can take one from
 * the caller.
 */
export type PatchSectionOptions = Pick<V2CommandOptions, 'shopId' | 'signal' | 'idempotencyKey'>;
/**
 * Derived from the bootstrap data, so a change to that contract reaches the callers as a type
 * error and not as a silent mismatch.
 */
export type WechatMpAvailability = V2BootstrapData['capabilities']['wechatMp'];

interface AvailabilityOptions {
  readonly platform?: AppPlatform | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** The flags that an older server drops, although it says that the change is saved. */
const ECHOED_PRINT_FLAGS = [
  ['showCumulativeDebt', '服务器未保存累计欠款打印设置'],
  ['showRepurchaseMark', '服务器未保存补货标记打印设置'],
  ['showCustomerPhone', '服务器未保存客户手机号打印设置'],
] as const;

/** The settings that the server keeps for a tenant and its shops, in named sections. */
export class AppSystemSettingsApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  /**
   * The section name fixes the type of the answer: 'print' gives the print settings, with no cast
   * at the call. Without options both shopId and signal are passed on as undefined.
   */
  readSection<Section extends SettingsSection>(
    section: Section,
    { shopId, signal }: ReadSectionOptions = {},
  ): Promise<SettingsValue<Section>> {
    return this.client.getSettingsSection(section, { shopId, signal });
  }

  /**
   * The default key is drawn anew for each call that brings none, so two equal calls count as two
   * changes. A caller that repeats a change after a lost answer must pass the key of its first
   * attempt, or the repeat goes out as a new change.
   */
  patchSection<Section extends SettingsSection>(
    section: Section,
    patch: SettingsPatch<Section>,
    { shopId, signal, idempotencyKey = defaultGenerateRequestId() }: PatchSectionOptions = {},
  ): Promise<SettingsValue<Section>> {
    return this.client.patchSettings({ section, patch }, { shopId, signal, idempotencyKey });
  }

  getPrintSettings(signal?: AbortSignal) {
    return this.readSection('print', { signal });
  }

  /**
   * Resolves with the settings as the server returned them, not with the body. A rejection does
   * not prove that nothing was stored: the comparison runs after the patch has been answered, so
   * other fields of the same body may have been saved.
   */
  async updatePrintSettings(
    body: SettingsPatch<'print'>,
    signal?: AbortSignal,
  ): Promise<SettingsValue<'print'>> {
    const saved = await this.patchSection('print', body, { signal });
    // The list is walked in order and the first mismatch throws, so one message is reported even
    // if several switches differ.
    for (const [flag, message] of ECHOED_PRINT_FLAGS) {
      // A switch that the body leaves out is not compared. With showCumulativeDebt false in the
      // body and true in the answer this throws; with the switch absent from the body, either
      // answer passes. An answer that lacks the switch gives undefined, which differs from both
      // true and false, and so throws too.
      if (body[flag] !== undefined && saved[flag] !== body[flag]) throw new Error(message);
    }
    return saved;
  }

  getBaseUnitSettings(signal?: AbortSignal) {
    return this.readSection('base-unit', { signal });
  }

  updateBaseUnitSettings(body: SettingsPatch<'base-unit'>, signal?: AbortSignal) {
    return this.patchSection('base-unit', body, { signal });
  }

  getPackUnitSettings(signal?: AbortSignal) {
    return this.readSection('pack-unit', { signal });
  }

  updatePackUnitSettings(body: SettingsPatch<'pack-unit'>, signal?: AbortSignal) {
    return this.patchSection('pack-unit', body, { signal });
  }

  /**
   * The shop comes before the signal here, unlike the getters that take a signal alone. To pass a
   * signal without a shop, give undefined first.
   */
  getPurchasePricingSettings(shopId?: string, signal?: AbortSignal) {
    return this.readSection('purchase-pricing', { shopId, signal });
  }

  updatePurchasePricingSettings(
    body: SettingsPatch<'purchase-pricing'>,
    shopId?: string,
    signal?: AbortSignal,
  ) {
    // The shop goes along as an option and not in the patch, so it names where the change applies
    // without becoming one of the changed values.
    return this.patchSection('purchase-pricing', body, { shopId, signal });
  }

  getRetailSettlementSettings(signal?: AbortSignal) {
    return this.readSection('retail-settlement', { signal });
  }

  updateRetailSettlementSettings(body: SettingsPatch<'retail-settlement'>, signal?: AbortSignal) {
    return this.patchSection('retail-settlement', body, { signal });
  }

  getRetailPointsSettings(signal?: AbortSignal) {
    return this.readSection('retail-points', { signal });
  }

  updateRetailPointsSettings(body: SettingsPatch<'retail-points'>, signal?: AbortSignal) {
    return this.patchSection('retail-points', body, { signal });
  }

  getSpecAxisLabelsSettings(signal?: AbortSignal) {
    return this.readSection('spec-axis-labels', { signal });
  }

  updateSpecAxisLabelsSettings(body: SettingsPatch<'spec-axis-labels'>, signal?: AbortSignal) {
    return this.patchSection('spec-axis-labels', body, { signal });
  }

  getMeasureSettings(signal?: AbortSignal) {
    return this.readSection('measure', { signal });
  }

  updateMeasureSettings(body: SettingsPatch<'measure'>, signal?: AbortSignal) {
    return this.patchSection('measure', body, { signal });
  }

  getBarcodeSettings(signal?: AbortSignal) {
    return this.readSection('barcode', { signal });
  }

  updateBarcodeSettings(body: SettingsPatch<'barcode'>, signal?: AbortSignal) {
    return this.patchSection('barcode', body, { signal });
  }

  getHangtagCaptureSettings(signal?: AbortSignal) {
    return this.readSection('hangtag-capture', { signal });
  }

  updateHangtagCaptureSettings(body: SettingsPatch<'hangtag-capture'>, signal?: AbortSignal) {
    return this.patchSection('hangtag-capture', body, { signal });
  }

  getSalesOrderOcrSettings(signal?: AbortSignal) {
    return this.readSection('sales-order-ocr', { signal });
  }

  updateSalesOrderOcrSettings(body: SettingsPatch<'sales-order-ocr'>, signal?: AbortSignal) {
    return this.patchSection('sales-order-ocr', body, { signal });
  }

  getNewArrivalsHomeSettings(signal?: AbortSignal) {
    return this.readSection('new-arrivals-home', { signal });
  }

  updateNewArrivalsHomeSettings(body: SettingsPatch<'new-arrivals-home'>, signal?: AbortSignal) {
    return this.patchSection('new-arrivals-home', body, { signal });
  }

  /** Whether the tenant's WeChat official account can be used. */
  async getWechatMpAvailability(
    options: AbortSignal | AvailabilityOptions = {},
  ): Promise<WechatMpAvailability> {
    // A bare signal is told from an options object by its 'aborted' property, which the in
    // operator also finds on the prototype. The default empty object has no such property, so it
    // is taken as options without platform or signal. An 'aborted' field added to the options type
    // would break this test.
    const { platform, signal }: AvailabilityOptions = 'aborted' in options ? { signal: options } : options;
    // The bootstrap is asked for as a whole and one capability is taken from it. The answer is not
    // kept here, so a caller that needs it often should hold on to it.
    const { data } = await this.client.bootstrap({ platform, signal });
    return data.capabilities.wechatMp;
  }
}
