/*
 * Fills a test database with products, their colours, sizes and SKUs, and with stock movements.
 * Names double as ids, so a test can refer to a row by the text it was made from. Products are
 * stored one after another, which gives them rising creation times.
 */
import type { Database } from '@marwinto/object-store';
import { deriveFullPinyin } from '@marwinto/shared/naming';
import { Color, Product, ProductSku, Size, StockMovement } from '../../database/index.ts';
import { TENANT } from '../../database/testing/shop.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';

export interface TestProduct extends Partial<Product['raw']> {
  readonly code: string;
  /** Colour and size: `红/M`. */
  readonly specs?: readonly string[];
}

/** A catalogue whose products, colours and sizes are known by their names. Each product is newer than the one before. */
export class SearchableShop {
  readonly database: Database = openTestDatabase();
  /**
   * Added to 1000 for created_at, so the first three products get 1000, 1001 and 1002 unless a
   * test sets its own.
   */
  private age = 0;

  static async with(...products: readonly (string | TestProduct)[]): Promise<SearchableShop> {
    const shop = new SearchableShop();
    for (const product of products) await shop.add(typeof product === 'string' ? { code: product } : product);
    return shop;
  }

  async add({ code, specs = ['均色/均码'], ...product }: TestProduct): Promise<void> {
    const { database } = this;
    await storeCurrentRows(database, Product, {
      business_id: code,
      code,
      pinyin: deriveFullPinyin(code),
      status: 'active',
      created_at: 1000 + this.age++,
      ...product,
    });
    for (const spec of specs) {
      // A part that is missing becomes an empty name: `红` alone gives the colour 红 and the size
      // ''.
      const [color = '', size = ''] = spec.split('/');
      await this.addName(Color, color);
      await this.addName(Size, size);
      // Code A with `红/M` gives the business id `A 红/M` and the SKU `A__红__M`. The SKU follows a
      // business_id set by the test, so it stays tied to its product.
      await storeCurrentRows(database, ProductSku, {
        business_id: `${code} ${spec}`,
        product_business_id: product.business_id ?? code,
        sku: `${code}__${color}__${size}`,
        color_id: color,
        size_id: size,
      });
    }
  }

  /**
   * Takes the business id of the SKU, such as `A 红/M`. The sign picks the type: -2 is a sale,
   * while 2 and also 0 are a purchase. Fields in movement are spread last and win, the type and
   * the time included.
   */
  async move(sku: string, quantity: number, movement: Partial<StockMovement['raw']> = {}): Promise<void> {
    const type = quantity < 0 ? 'sale' : 'purchase';
    await storeCurrentRows(this.database, StockMovement, {
      sku_business_id: sku,
      quantity,
      type,
      occurred_at: Date.now(),
      ...movement,
    });
  }

  private async addName(model: typeof Color | typeof Size, name: string): Promise<void> {
    const rows = this.database.collectionNamed(model.table.name);
    // Products share colours and sizes, so a name that already has its row is not created twice.
    if (name === '' || rows.findRow(name)) return;
    await this.database.write(() =>
      this.database.batch([rows.prepareCreateFromRaw({ id: name, tenant_id: TENANT, name })]),
    );
  }
}
