/**
 * The SQL text that turns a decimal column into whole units of 1/`factor`, rounded half away from zero: the cast
 * truncates toward zero. `valueExpr` goes into the query as it stands: only ever a fixed expression.
 */
export function sqlRoundToUnits(valueExpr: string, factor: number): string {
  const rounded = (magnitude: string) => `CAST((${magnitude} * ${factor} + 0.5) AS INTEGER)`;
  return `(CASE WHEN (${valueExpr}) < 0 THEN -${rounded(`-(${valueExpr})`)} ELSE ${rounded(`(${valueExpr})`)} END)`;
}

/** Divides by a real number, because SQLite would drop the fraction of an integer division. */
export function sqlUnitsToDecimal(unitsExpr: string, factor: number): string {
  return `(${unitsExpr} / ${factor}.0)`;
}
