import type { COUNTER_OPERATIONS } from '@marwinto/shared/bridge';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import type { FamilyServices } from './family.ts';
import type { TicketPrinters } from './printing.ts';

/** Money that comes in or goes out in cash opens the drawer. */
export function isInCash({ paymentMethod }: { readonly paymentMethod?: string | undefined }): boolean {
  return (paymentMethod || DEFAULT_PAYMENT_METHOD) === 'cash';
}

export function counterServices(
  catalog: CatalogClient,
  { gate }: Pick<DesktopSession, 'gate'>,
  scheduleSync: () => void,
  { openDrawer }: Pick<TicketPrinters, 'openDrawer'>,
) {
  return {
    async readTill() {
      const isFirst = gate.isPending();
      const till = await catalog.run('readTill', []);
      // The page draws what is here, and hears at once what has happened since.
      // An earlier login may have left something to upload.
      if (!till.isFresh || (isFirst && till.pendingDocuments > 0)) scheduleSync();
      return till;
    },
    async submit(sale) {
      const attempt = await catalog.run('submit', [sale]);
      if (sale.cash > 0 && isInCash(sale)) openDrawer();
      return attempt;
    },
  } satisfies FamilyServices<typeof COUNTER_OPERATIONS>;
}
