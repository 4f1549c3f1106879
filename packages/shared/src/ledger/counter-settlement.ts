import { assertRetailSettlement, STORED_VALUE_METHOD } from '../retail/settlement.ts';

export interface CounterSettlement {
  readonly retailEnabled: boolean;
  readonly paymentMethod?: string | null | undefined;
  readonly walkIn: boolean;
  readonly storedValueBalance: number;
}

/** Refuses what the tenant's retail rules don't allow. A wholesale document may stay unpaid. */
export function assertCounterSettlement(settlement: CounterSettlement, amount: number, paid: number): void {
  const { retailEnabled, paymentMethod: method, walkIn, storedValueBalance } = settlement;
  if (retailEnabled) assertRetailSettlement({ amount, paid, method, walkIn, storedValueBalance });
  else if (method === STORED_VALUE_METHOD) throw new Error('当前已关闭储值消费');
}
