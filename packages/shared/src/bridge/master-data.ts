import type { SpecAxisLabels } from '../sku/spec-axis-labels.ts';

export const DICTIONARY_TYPES = ['category', 'color', 'size', 'customer_tag'] as const;
export type DictionaryType = (typeof DICTIONARY_TYPES)[number];

/** An entry of the shop's dictionaries; the optional fields are those of its type. */
export interface MasterDataEntry {
  readonly id: string;
  readonly type: DictionaryType;
  readonly name: string;
  readonly sortOrder: number;
  /** Comes with the system and can't be changed. */
  readonly isSystemSeed: boolean;
  /** Present for categories. */
  readonly parentId?: string | null;
  /** Present for colours. */
  readonly hexCode?: string | null;
  /** Present for customer tags. */
  readonly color?: string | null;
  readonly description?: string | null;
}

export interface MasterDataInput {
  readonly type: DictionaryType;
  readonly name: string;
  readonly sortOrder?: number;
  readonly hexCode?: string | null;
  readonly color?: string | null;
  readonly description?: string | null;
  /** How the tenant calls colours and sizes, for the messages. */
  readonly specAxisLabels?: SpecAxisLabels;
}

export interface MasterDataUpdate extends MasterDataInput {
  readonly id: string;
}
