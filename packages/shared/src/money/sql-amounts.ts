import { asCents, centsToYuan, MONEY_CENTS_SCALE } from './amount.ts';
import { sqlRoundToUnits, sqlUnitsToDecimal } from './sql-rounding.ts';

/** `valueExpr` goes into the query as it stands: only ever a fixed expression, never a value from outside. */
export function sqlRoundHalfUpCents(valueExpr: string, dialect: 'sqlite' | 'postgres' = 'sqlite'): string {
  if (dialect === 'postgres') return `ROUND((${valueExpr})::numeric * ${MONEY_CENTS_SCALE})::bigint`;
  return sqlRoundToUnits(valueExpr, MONEY_CENTS_SCALE);
}

/** `centsSumExpr` goes into the query as it stands: only ever a fixed expression, never a value from outside. */
export function sqlSumUnitsFromCents(centsSumExpr: string): string {
  return sqlUnitsToDecimal(centsSumExpr, MONEY_CENTS_SCALE);
}

/** Yuan from the cents that a query summed. */
export function centsToUnit(cents: number): number {
  return centsToYuan(asCents(cents));
}
