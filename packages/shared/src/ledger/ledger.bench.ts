/*
 * Measures how long compiling a large sale and its cancellation takes, each against a limit of 5
 * ms. The sale is compiled once beforehand, because its totals and details feed the cancellation.
 */
import { measure, report } from '@marwinto/tools/bench';
import { compileCancelSaleLedger, compileSaleLedger } from './sale.ts';
import { line, sale } from './testing/documents.ts';

/**
 * Only 150 SKUs for 200 lines, so the last 50 repeat earlier ones; every third line is weighed
 * with a fractional quantity.
 */
const items = Array.from({ length: 200 }, (_, index) =>
  line({
    productCode: `A${index}`,
    skuBusinessId: `s${index % 150}`,
    quantity: index % 3 ? 1 + (index % 40) : 1.2345 + index,
    measureUnit: index % 3 ? null : 'kg',
    unitPrice: (1999 + index * 37) / 300,
    preciseCost: { inventoryValue: 12_345.67 + index, inventoryQty: 777 },
  }),
);
const input = sale({ items, discountAmount: 5, paidAmount: 100 });
const ledger = compileSaleLedger(input);

report(
  'compile a sale of 200 lines',
  measure(() => compileSaleLedger(input)),
  { maxMs: 5 },
);

/**
 * Prepared outside the measurement, so that just the cancelling itself is timed.
 */
const cancellation = {
  ...input,
  ...ledger.totals,
  embeddedPaidAmount: 100,
  details: ledger.details,
  cancelledBy: 'u2',
  cancelledAt: input.billDate,
};
report(
  'compile its cancellation',
  measure(() => compileCancelSaleLedger(cancellation)),
  { maxMs: 5 },
);
