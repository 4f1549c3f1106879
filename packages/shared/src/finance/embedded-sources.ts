import {
  type BusinessEffectSource,
  businessEffectSources,
  REFERENCE_FAMILY_ALIASES,
  referenceFamilyOf,
} from '../documents/effect-rules.ts';
import { DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES } from '../tables/manifest.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';

export type FinancialTable = 'receipts' | 'payments';

/** Which receipts or payments were written as part of a document: those that its cancellation voids. */
export interface EmbeddedFinancialSourceRule {
  readonly financialTable: FinancialTable;
  readonly sourceTable: string;
  readonly referenceTypes: readonly string[];
}

export const EMBEDDED_FINANCIAL_SOURCE_RULES: readonly EmbeddedFinancialSourceRule[] = Object.freeze(
  (['receipts', 'payments'] as const).flatMap((financialTable) =>
    businessEffectSources(financialTable).map((source) =>
      Object.freeze({
        financialTable,
        sourceTable: source.table,
        referenceTypes: Object.freeze(referenceTypesOf(source, financialTable)),
      }),
    ),
  ),
);

/** Every spelling, new or old, of the families that belong to the source. */
function referenceTypesOf(
  { table, families }: BusinessEffectSource,
  financialTable: FinancialTable,
): string[] {
  const known = new Set([
    ...families,
    ...Object.values(REFERENCE_TYPES),
    ...REFERENCE_FAMILY_ALIASES.keys(),
    ...(DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES[table]?.[financialTable] ?? []),
  ]);
  return [...known].filter((type) => families.includes(referenceFamilyOf(type)));
}

/** The table of the document that such a receipt or payment was written with. */
export function embeddedFinancialSourceTable(
  table: string,
  referenceType: string | null | undefined,
): string | null {
  const rule = EMBEDDED_FINANCIAL_SOURCE_RULES.find(
    ({ financialTable, referenceTypes }) =>
      financialTable === table && referenceTypes.includes(referenceType ?? ''),
  );
  return rule?.sourceTable ?? null;
}
