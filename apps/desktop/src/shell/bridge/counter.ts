import type { ShellServices } from '@marwinto/shared/bridge';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import type { CatalogClient } from './catalog-client.ts';
import type { TicketPrinters } from './printing.ts';

export function isInCash({ paymentMethod }: { readonly paymentMethod?: string | undefined }): boolean {
  return (paymentMethod || DEFAULT_PAYMENT_METHOD) === 'cash';
}

/** Money that comes in or goes out in cash opens the drawer. */
export function counterServices(catalog: CatalogClient, { openDrawer }: Pick<TicketPrinters, 'openDrawer'>) {
  return {
    async submit(sale) {
      const attempt = await catalog.run('submit', [sale]);
      if (sale.cash > 0 && isInCash(sale)) openDrawer();
      return attempt;
    },
    async createSalesExchange(exchange) {
      const booked = await catalog.run('createSalesExchange', [exchange]);
      if (exchange.paidAmount && isInCash(exchange)) openDrawer();
      return booked;
    },
  } satisfies Partial<ShellServices>;
}
