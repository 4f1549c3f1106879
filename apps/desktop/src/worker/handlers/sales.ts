import {
  createCashReturnDesk,
  createSalesExchangeAdmin,
  listSalesExchangesPage,
  voidSalesExchangeAdmin,
} from '@marwinto/client-core/exchanges';
import { loadPartnerProductQuote, loadSaleProductQuoteBatch } from '@marwinto/client-core/partner-reports';
import { listPartnersPageForAdmin } from '@marwinto/client-core/partners';
import { listProductsForAdmin } from '@marwinto/client-core/products';
import { browseSales } from '@marwinto/client-core/reads';
import { finishAttempt, preparePreorderCheckoutInput, submitSale } from '@marwinto/client-core/sales';
import {
  executeSalesOrderDetailAction,
  type SalesOrderDetailCommand,
} from '@marwinto/client-core/sales/detail-actions';
import { executeCommandAttempt, findConfirmedRetailSettlement } from '@marwinto/client-core/trading';
import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, OriginalSale, SalesActions } from '@marwinto/shared/bridge';
import type { HandlerDeps, Handlers, ViewPatch } from './family.ts';
import { adjustCustomerPoints, readCustomerPoints } from './points.ts';
import { readPreorderProducts } from './preorder-products.ts';

export function createSalesHandlers(deps: HandlerDeps): {
  readonly handlers: Handlers<keyof SalesActions>;
  readonly refreshLists: (scope: CatalogScope) => Promise<ViewPatch>;
} {
  const { database, runtime, archiveSearch, syncAfterOnlineWrite } = deps;

  /** The lists beside the counter, each for those who may see it. */
  async function readLists(scope: CatalogScope): Promise<ViewPatch> {
    const may = (permission: string) => matchesPermission(scope.permissions, permission);
    return {
      ...(may('goods.product.view') && {
        adminProducts: await listProductsForAdmin(database, scope, archiveSearch, ''),
      }),
      ...(await readCustomers(scope)),
      ...(may('sales.view') && (await readExchanges(scope))),
    };
  }

  const readCustomers = async (scope: CatalogScope): Promise<ViewPatch> =>
    matchesPermission(scope.permissions, 'customer.view')
      ? toCustomers(await listPartnersPageForAdmin(database, scope, 'customer'))
      : {};

  /** They can't be told until the way of settling is known. The counter goes on without, and the list itself says why. */
  const readExchanges = (scope: CatalogScope): Promise<ViewPatch> =>
    listSalesExchangesPage(database, scope).then(toExchanges, () => ({}));

  /** What was written stands: a list that can't be read is left out. */
  async function afterWrite(scope: CatalogScope, patch: ViewPatch = {}): Promise<ViewPatch> {
    await syncAfterOnlineWrite();
    return { ...(await readLists(scope).catch(() => ({}))), ...patch };
  }

  async function changeSale(scope: CatalogScope, action: SalesOrderDetailCommand): Promise<OriginalSale> {
    const cashReturns = createCashReturnDesk(database, scope, runtime.exchanges);
    const afterCancelOrder = action.kind === 'void' ? syncAfterOnlineWrite : undefined;
    return await executeSalesOrderDetailAction(
      database,
      scope,
      action,
      { ...runtime, cashReturns },
      { afterCancelOrder },
    );
  }

  const readSale = async (scope: CatalogScope, action: SalesOrderDetailCommand): Promise<ViewPatch> => ({
    original: await changeSale(scope, action),
    ...(await readLists(scope)),
  });
  /** The server books returns where sales are settled at the counter. Unknown here, the same goods would come back twice. */
  async function learnOfReturns({ tenantId }: CatalogScope): Promise<void> {
    if (!findConfirmedRetailSettlement(tenantId)?.everEnabled || !deps.mayLackServerRows()) return;
    await syncAfterOnlineWrite();
    if (deps.mayLackServerRows()) throw new Error('原单的最新退货情况尚未取回，请联网同步后再办理');
  }

  async function writeSale(scope: CatalogScope, action: SalesOrderDetailCommand): Promise<ViewPatch> {
    if (action.kind === 'return' || action.kind === 'exchange') await learnOfReturns(scope);
    const written = await changeSale(scope, action);
    const lists = await afterWrite(scope);
    // What the server has booked itself is only here since the synchronisation.
    const { message } = written;
    const current = await changeSale(scope, { kind: 'lookup', billNo: action.billNo }).catch(() => written);
    return { ...lists, original: { ...current, ...(message && { message }) } };
  }

  const handlers: Handlers<keyof SalesActions> = {
    async submit(scope, { input }) {
      const isExternallyPending = deps.isRetailPendingForBill(scope);
      const receipt = await submitSale(database, scope, input, runtime, { isExternallyPending });
      await syncAfterOnlineWrite();
      // A queue is waiting. The other lists stay as they are until the page asks for them.
      return { receipt, ...(await readCustomers(scope).catch(() => ({}))) };
    },
    async next(scope, { requestId }) {
      await finishAttempt(database, scope, requestId, deps.isRetailPendingForBill(scope));
      return {};
    },
    browse: async (scope, { filter }) => ({
      ...(await readLists(scope)),
      salesPage: await browseSales(database, scope, filter),
    }),

    quote: async (scope, { customerId, productId, partnerType }) => ({
      quote: await loadPartnerProductQuote(database, scope, {
        partnerId: customerId,
        productId,
        partnerType,
      }),
    }),
    quoteBatch: async (scope, request) => ({
      quotes: await loadSaleProductQuoteBatch(database, scope, request),
    }),

    customerPoints: (scope, request) => readCustomerPoints(deps, scope, request),
    adjustCustomerPoints: (scope, request) => adjustCustomerPoints(deps, scope, request),

    lookup: (scope, fields) => readSale(scope, { ...fields, kind: 'lookup' }),
    ticket: (scope, fields) => readSale(scope, { ...fields, kind: 'ticket' }),
    previewReturn: (scope, fields) => readSale(scope, { ...fields, kind: 'previewReturn' }),
    previewExchange: (scope, fields) => readSale(scope, { ...fields, kind: 'previewExchange' }),
    collect: (scope, fields) => writeSale(scope, { ...fields, kind: 'collect' }),
    void: (scope, fields) => writeSale(scope, { ...fields, kind: 'void' }),
    voidReceipt: (scope, fields) => writeSale(scope, { ...fields, kind: 'voidReceipt' }),
    return: (scope, fields) => writeSale(scope, { ...fields, kind: 'return' }),
    exchange: (scope, fields) => writeSale(scope, { ...fields, kind: 'exchange' }),

    async createSalesExchange(scope, { input }) {
      await executeCommandAttempt(
        database,
        scope,
        'createSalesExchange',
        input,
        (billNo) => createSalesExchangeAdmin(database, scope, { ...input, billNo }, runtime),
        { isExternallyPending: deps.isRetailPendingForBill(scope) },
      );
      return afterWrite(scope);
    },
    async voidSalesExchange(scope, { billNo }) {
      await voidSalesExchangeAdmin(database, scope, billNo, runtime);
      return afterWrite(scope);
    },
    listSalesExchanges: async (scope, { keyword, options }) =>
      toExchanges(await listSalesExchangesPage(database, scope, keyword, options)),

    preorderCatalog: (scope, { ids }) => readPreorderProducts(deps, scope, ids),
    preparePreorderCheckout: async (scope, { input, preorderId }) => ({
      input: await preparePreorderCheckoutInput(database, scope, input, runtime, preorderId),
    }),
  };
  return { handlers, refreshLists: readLists };
}

function toCustomers({ items, ...page }: Awaited<ReturnType<typeof listPartnersPageForAdmin>>): ViewPatch {
  return { adminCustomers: items, adminCustomersPage: page };
}

function toExchanges({ items, ...page }: Awaited<ReturnType<typeof listSalesExchangesPage>>): ViewPatch {
  return { salesExchanges: items, salesExchangesPage: page };
}
