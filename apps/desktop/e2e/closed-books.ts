/*
 * Reads the SQLite catalog that a till leaves on disk, so that a test can compare what was stored
 * with what was seen. The constructor finds the database below the till's home and opens it
 * read-only, each query goes through `rows`, and `close` ends the connection when the caller has
 * finished.
 */
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';

/** The totals of a shop's books. */
export interface Totals {
  /** The stock by the code of the goods. */
  readonly stock: Readonly<Record<string, number>>;
  readonly owed: number;
  readonly storedValue: number;
  readonly points: number;
}

export interface RecordedBill {
  readonly billNo: string;
  readonly remark: string;
  readonly due: number;
}

/** The books of a till whose application has ended. */
export class ClosedBooks {
  readonly name = 'The till';
  private readonly database: DatabaseSync;

  constructor(home: string) {
    // Just the first match is used, so a home is expected to hold one catalog.
    const [file = ''] = globSync('lanpu/catalog/*/*/catalog.db', { cwd: home });
    this.database = new DatabaseSync(join(home, file), { readOnly: true });
  }

  /**
   * `Row` is asserted and not checked, so the column aliases in the SQL must equal the property
   * names of the type.
   */
  readonly rows = <Row extends object>(sql: string, ...params: (string | number)[]): Row[] =>
    this.database.prepare(sql).all(...params) as Row[];

  /** The sales in the order of their remarks. */
  sales(): RecordedBill[] {
    return this.rows(
      'select bill_no as billNo, remark, final_amount as due from sales_orders order by remark',
    );
  }

  /** The sales whose goods came back, once for each time. */
  takenBack(): string[] {
    const sql = `select o.bill_no as billNo from sales_exchanges e
      join sales_orders o on o.id = e.original_order_id order by billNo`;
    return this.rows<{ billNo: string }>(sql).map(({ billNo }) => billNo);
  }

  totals(): Totals {
    // Goods and SKUs are kept in versions. Without `is_latest = 1` in both joins a movement would
    // be summed once for each version.
    const stock = this.rows<{ code: string; quantity: number }>(
      `select p.code, sum(m.quantity) as quantity from stock_movements m
        join product_skus s on s.business_id = m.sku_business_id and s.is_latest = 1
        join products p on p.business_id = s.product_business_id and p.is_latest = 1 group by p.code`,
    );
    // SQLite's `total` gives 0 for no rows where `sum` gives null, and rounding removes the drift
    // of binary fractions. Both arguments are pasted into the SQL, so pass constants alone.
    const sum = (amount: string, place: string): number =>
      this.rows<{ sum: number }>(`select round(total(${amount}), 2) as sum from ${place}`)[0]?.sum ?? 0;
    const flowsOf = (asset: string) => sum('delta', `customer_asset_flows where asset_type = '${asset}'`);
    return {
      stock: Object.fromEntries(stock.map(({ code, quantity }) => [code, quantity])),
      owed: sum('amount', 'partner_ar_flows'),
      storedValue: flowsOf('stored_value'),
      points: flowsOf('points'),
    };
  }

  close(): void {
    this.database.close();
  }
}
