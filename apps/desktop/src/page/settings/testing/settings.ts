import type {
  BusinessSettings,
  SessionSnapshot,
  SettingsView,
  SystemPrinterDetail,
} from '@marwinto/shared/bridge';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';

export const SESSION: SessionSnapshot = {
  userId: '林晓燕',
  name: '林晓燕',
  tenantId: 't1',
  isSuperAdmin: true,
  shop: '四季青一店',
  shopId: '四季青一店',
  permissions: ['*'],
  shops: ['四季青一店', '意法二店', '四季青仓库'].map((name, index) => ({
    id: name,
    name,
    isDefault: index === 0,
  })),
  pending: false,
  canReadCatalog: true,
  needsPasswordSetup: false,
};

const queue = (name: string, state: Partial<SystemPrinterDetail>): SystemPrinterDetail => ({
  name,
  driver: name,
  jobs: 0,
  offline: false,
  paused: false,
  virtual: false,
  ...state,
});

/** Printers as Windows lists them after the receipt printer was plugged in again, which adds a copy. */
export const PRINTERS: readonly SystemPrinterDetail[] = [
  queue('HP LaserJet P1106', { port: 'USB003', isDefault: true }),
  queue('XP-80C (副本 1)', { port: 'USB002', driver: 'XP-80C', deviceKind: 'escpos' }),
  queue('XP-80C', { port: 'USB001', offline: true, jobs: 3, deviceKind: 'escpos' }),
  queue('Microsoft Print to PDF', { port: 'PORTPROMPT:', virtual: true }),
];

export const BUSINESS: BusinessSettings = {
  online: true,
  tenantPrint: {
    salesReceiptFooterContact:
      '四季青服装市场一楼 1086 号\n拿货电话 0571-8690 1086（林晓燕）\n七天内凭单可换，特价款不退不换',
    showProductBarcode: true,
    showCumulativeDebt: true,
    showRepurchaseMark: true,
    showCustomerPhone: false,
    wechatQrPayload: '',
    paymentQrPayload: 'wxp://f2f0ZkQ7mB2lQ4dN',
  },
  tenantBaseUnit: { defaultUnit: '件', presets: ['件', '条', '套', '双'], isConfigured: true },
  tenantPackUnit: { enabled: true },
  shopPurchasePricing: { markupRatePercent: 50, tailDigit: 9, configured: true },
  retailSettlement: { enabled: true, everEnabled: true },
  retailPoints: { ...DEFAULT_RETAIL_POINTS_RULES, earnYuan: 10, enabled: true, everEnabled: true },
  tenantSpecAxisLabels: { color: '颜色', size: '尺码' },
  tenantMeasure: { enabledDimensions: ['weight', 'length'] },
  tenantBarcode: { enabled: true },
  permissions: { canEditMerchant: true, canEditPricing: true, isSuperAdmin: true },
};

export const VIEW: SettingsView = {
  device: {
    printer: { transport: 'system_queue', printerName: '', paperWidthMm: 80, silentPrint: false },
    scanner: { mode: 'keyboard_wedge', suffixKey: 'Enter', prefix: '' },
  },
  business: BUSINESS,
  systemPrinters: PRINTERS.map(({ name }) => name),
  systemPrinterDetails: PRINTERS,
  rawPrinterAutoTargets: {
    escpos: { ok: true, printerName: 'XP-80C (副本 1)', port: 'USB002' },
    escp2: { ok: false, error: '未检测到在线的针式打印机，请检查 USB 连接后重试' },
  },
};
