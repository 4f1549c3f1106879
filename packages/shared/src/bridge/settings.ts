import type {
  PurchasePricingSettings,
  RetailPointsSettings,
  RetailSettlementSettings,
  SwitchSettings,
  SystemPrintSettings,
} from '../server-api/settings.ts';
import type { BaseUnitSettingsDto, MeasureSettings } from '../server-api/unit-settings.ts';
import type { SpecAxisLabels } from '../sku/spec-axis-labels.ts';
import type { RetailPointsRules } from '../tenant/retail-settings.ts';
import type { PaperWidthMm, PrinterDeviceKind } from './documents.ts';

export const PRINTER_TRANSPORTS = [
  'system_queue',
  'win_raw_escpos',
  'win_raw_escp2',
  'bluetooth_reserved',
  'tcp_escpos',
  'tcp_escp2',
] as const;
export type PrinterTransport = (typeof PRINTER_TRANSPORTS)[number];

export interface PrinterPreferences {
  readonly transport: PrinterTransport;
  /** The IPv4 address of a network printer. */
  readonly networkHost?: string;
  /** Empty: the system's default printer, or the automatic choice. */
  readonly printerName: string;
  readonly paperWidthMm: PaperWidthMm;
  readonly silentPrint: boolean;
}

export interface ScannerPreferences {
  readonly mode: 'keyboard_wedge' | 'disabled';
  readonly suffixKey: 'Enter' | 'Tab';
  readonly prefix: string;
}

/** The settings that belong to this computer alone. */
export interface DevicePreferences {
  readonly printer: PrinterPreferences;
  readonly scanner: ScannerPreferences;
}

export interface SystemPrinterDetail {
  readonly name: string;
  readonly isDefault?: true;
  readonly port?: string;
  readonly driver?: string;
  readonly offline?: boolean;
  readonly paused?: boolean;
  /** Known only where tickets can be sent to a printer as they are. */
  readonly jobs?: number;
  /** Prints to a file, not on paper. */
  readonly virtual: boolean;
  /** Recognised by the printer's name or driver. */
  readonly deviceKind?: PrinterDeviceKind;
  /** The queue of the same printer that would be used instead. */
  readonly onlineFallbackName?: string;
  readonly onlineFallbackPort?: string;
}

export type RawPrinterTargetSummary =
  | { readonly ok: true; readonly printerName: string; readonly port?: string }
  | { readonly ok: false; readonly error: string };

export interface PrinterCatalog {
  readonly systemPrinters: readonly string[];
  readonly systemPrinterDetails: readonly SystemPrinterDetail[];
  /** Absent without any printer. */
  readonly rawPrinterAutoTargets?: {
    readonly escpos: RawPrinterTargetSummary;
    readonly escp2: RawPrinterTargetSummary;
  };
}

/** The tenant's settings. Offline they are what was last known, or null. */
export interface BusinessSettings {
  readonly online: boolean;
  readonly tenantPrint: SystemPrintSettings | null;
  readonly tenantBaseUnit: BaseUnitSettingsDto | null;
  readonly tenantPackUnit: SwitchSettings | null;
  readonly shopPurchasePricing: PurchasePricingSettings | null;
  readonly retailSettlement: RetailSettlementSettings | null;
  readonly retailPoints: RetailPointsSettings | null;
  readonly tenantSpecAxisLabels: SpecAxisLabels | null;
  readonly tenantMeasure: MeasureSettings | null;
  readonly tenantBarcode: SwitchSettings | null;
  readonly permissions: {
    readonly canEditMerchant: boolean;
    readonly canEditPricing: boolean;
    readonly isSuperAdmin: boolean;
  };
}

export interface SettingsView extends PrinterCatalog {
  readonly device: DevicePreferences;
  readonly business: BusinessSettings;
}

export interface BaseUnitInput {
  readonly defaultUnit: string;
  readonly presets?: readonly string[];
}

export interface PurchasePricingInput {
  readonly markupRatePercent: number;
  readonly tailDigit: 8 | 9 | null;
}

export type BusinessOptionsInput =
  | { readonly kind: 'retail' | 'barcode'; readonly value: SwitchSettings }
  | { readonly kind: 'retailPoints'; readonly value: RetailPointsRules & SwitchSettings }
  | { readonly kind: 'measure'; readonly value: MeasureSettings };

export type { SwitchSettings, SystemPrintSettings };
