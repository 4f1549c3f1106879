/*
 * Books a sales exchange in the catalog and then opens the cash drawer if cash was part of it.
 */
import type { EXCHANGE_OPERATIONS } from '@marwinto/shared/bridge';
import type { CatalogClient } from './catalog-client.ts';
import { isInCash } from './counter.ts';
import type { FamilyServices } from './family.ts';
import type { TicketPrinters } from './printing.ts';

export function exchangeServices(catalog: CatalogClient, { openDrawer }: Pick<TicketPrinters, 'openDrawer'>) {
  return {
    async createSalesExchange(exchange) {
      const booked = await catalog.run('createSalesExchange', [exchange]);
      // This stays after the booking: if that fails, the drawer remains shut. A missing amount or
      // 0 doesn't open it either.
      if (exchange.paidAmount && isInCash(exchange)) openDrawer();
      return booked;
    },
  } satisfies FamilyServices<typeof EXCHANGE_OPERATIONS>;
}
