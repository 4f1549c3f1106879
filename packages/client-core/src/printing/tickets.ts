import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type RowOf,
} from '@marwinto/object-store';
import type { DocKind, DocumentTicket, TicketPrintContext } from '@marwinto/shared/bridge';
import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import type { PrintTemplateType } from '@marwinto/shared/vocabulary';
import {
  Expense,
  findLatestHeaderByBillNo,
  InventoryCheck,
  InventoryTransfer,
  listLatestDetailsByBillNo,
  Payment,
  PurchaseOrder,
  PurchaseReturn,
  Receipt,
  SalesExchange,
  SalesOrder,
  SalesOrderDetail,
  ValidationError,
} from '../database/index.ts';
import { readDefaultBaseUnit } from '../reads/index.ts';
import { confirmedRetailMode } from '../tenant-settings/index.ts';
import type { PrintCommand } from './commands.ts';
import { buildFormatterContext, paperSizeOf, resolveLineWidth } from './desktop-context.ts';
import {
  type DocumentPrintOptions,
  ExpenseFormatter,
  InventoryCheckFormatter,
  PaymentFormatter,
  PurchaseOrderFormatter,
  PurchaseReturnFormatter,
  ReceiptFormatter,
  SalesExchangeFormatter,
  StockMovementTransferFormatter,
} from './formatters/index.ts';
import { type RenderedTicket, renderOpeningSaleTicket } from './opening-sale-ticket.ts';
import { renderPrintCommandsToText } from './plain-text.ts';
import {
  isFinanceDocumentVoided,
  prepareExpensePrint,
  preparePaymentPrint,
  prepareReceiptPrint,
} from './prepare/finance.ts';
import { prepareInventoryCheckPrint, prepareInventoryTransferPrint } from './prepare/inventory.ts';
import { preparePurchaseOrderPrint, preparePurchaseReturnPrint } from './prepare/purchase.ts';
import { prepareSalesExchangePrint } from './prepare/sales-exchange.ts';
import { loadSyncedPrintTemplateContent } from './prepare/templates.ts';

export interface DocumentTicketRequest {
  readonly kind: DocKind;
  readonly billNo: string;
  readonly printContext?: TicketPrintContext | undefined;
  /** True for a user who may not see stock. */
  readonly hidesStock?: boolean | undefined;
}

interface TicketScope {
  readonly tenantId: string;
  readonly shopId: string;
}

/** A document that is being looked for, with all that its ticket takes from the settings. */
interface Wanted extends TicketScope {
  readonly database: Database;
  readonly billNo: string;
  readonly printContext: TicketPrintContext;
  readonly retailMode: boolean;
  readonly hidesStock: boolean;
}

interface TicketKind {
  readonly title: string;
  /** The name of the document in the message that there is none. */
  readonly name: string;
  readonly render: (wanted: Wanted) => RenderedTicket | undefined;
}

const KINDS: Readonly<Record<DocKind, TicketKind>> = {
  salesOrder: { title: '销售单', name: '销售单', render: renderSale },
  salesExchange: {
    title: '销售退换货单',
    name: '退换货单',
    render: formatted('sales_exchanges', SalesExchangeFormatter, (wanted) => {
      const exchange = findHeader(wanted, SalesExchange);
      const { database, retailMode, printContext } = wanted;
      const { specAxisLabels } = printContext;
      return exchange && prepareSalesExchangePrint(database, exchange, { retailMode, specAxisLabels });
    }),
  },
  purchaseOrder: {
    title: '采购进货单',
    name: '进货单',
    render: formatted('purchase_orders', PurchaseOrderFormatter, (wanted) => {
      const order = findHeader(wanted, PurchaseOrder);
      return order && preparePurchaseOrderPrint(wanted.database, order, stockTexts(wanted));
    }),
  },
  purchaseReturn: {
    title: '采购退货单',
    name: '采购退货单',
    render: formatted('purchase_returns', PurchaseReturnFormatter, (wanted) => {
      const purchaseReturn = findHeader(wanted, PurchaseReturn);
      const { specAxisLabels } = wanted.printContext;
      return (
        purchaseReturn && preparePurchaseReturnPrint(wanted.database, purchaseReturn, { specAxisLabels })
      );
    }),
  },
  receipt: {
    title: '收款单',
    name: '收款单',
    render: formatted('receipts', ReceiptFormatter, (wanted) => {
      const { database, retailMode } = wanted;
      const receipt = findFlow(wanted, Receipt);
      if (!receipt) return undefined;
      const isVoided = isFinanceDocumentVoided(database, 'receipts', receipt);
      return prepareReceiptPrint(database, receipt, { retailMode, isVoided });
    }),
  },
  payment: {
    title: '付款单',
    name: '付款单',
    render: formatted('payments', PaymentFormatter, (wanted) => {
      const payment = findFlow(wanted, Payment);
      if (!payment) return undefined;
      const isVoided = isFinanceDocumentVoided(wanted.database, 'payments', payment);
      return preparePaymentPrint(wanted.database, payment, { isVoided });
    }),
  },
  expense: {
    title: '费用单',
    name: '费用单',
    render: formatted('expenses', ExpenseFormatter, (wanted) => {
      const expense = findFlow(wanted, Expense);
      if (!expense) return undefined;
      const isVoided = isFinanceDocumentVoided(wanted.database, 'expenses', expense);
      return prepareExpensePrint(expense, { isVoided });
    }),
  },
  inventoryCheck: {
    title: '库存盘点单',
    name: '盘点单',
    render: formatted(
      'inventory_checks',
      InventoryCheckFormatter,
      (wanted) => {
        const check = findHeader(wanted, InventoryCheck);
        return (
          check && prepareInventoryCheckPrint(wanted.database, check, stockTexts(wanted), wanted.hidesStock)
        );
      },
      // All lines are printed without a template, since nobody has asked to leave any out.
      { inventoryCheck: { diffOnly: false } },
    ),
  },
  inventoryTransfer: {
    title: '库存调拨单',
    name: '调拨单',
    render: formatted('inventory_transfers', StockMovementTransferFormatter, (wanted) => {
      const { database, shopId } = wanted;
      const transfer = findLatestHeaderByBillNo(database, InventoryTransfer, wanted);
      const shops = [transfer?.shop_id, transfer?.source_shop_id, transfer?.target_shop_id];
      return transfer && shops.includes(shopId)
        ? prepareInventoryTransferPrint(database, transfer, shopId, stockTexts(wanted))
        : undefined;
    }),
  },
};

/** Any document as it is printed. One of another shop is not found. */
export function renderDocumentTicketByBillNo(
  database: Database,
  { tenantId, shopId }: TicketScope,
  request: DocumentTicketRequest,
): Promise<DocumentTicket<PrintCommand>> {
  const { kind, printContext = {}, hidesStock = false } = request;
  const billNo = request.billNo.trim();
  return database.read(() => {
    if (!billNo) throw new ValidationError('单据编号不能为空');
    if (!Object.hasOwn(KINDS, kind)) throw new ValidationError(`不支持的单据打印类型: ${kind}`);
    const { title, name, render } = KINDS[kind];
    const retailMode = printContext.retailMode ?? confirmedRetailMode(tenantId);
    const rendered = render({ database, tenantId, shopId, billNo, printContext, retailMode, hidesStock });
    if (!rendered) throw new ValidationError(`未找到${name} ${billNo}`);
    const isReceipt = kind === 'salesOrder' && isNarrowThermal(printContext);
    return { kind, billNo, title: isReceipt ? '销售小票' : title, ...rendered };
  });
}

function isNarrowThermal({ paperWidthMm, deviceKind }: TicketPrintContext): boolean {
  return paperWidthMm === 58 && deviceKind !== 'escp2';
}

function renderSale(wanted: Wanted): RenderedTicket | undefined {
  const { database, printContext } = wanted;
  const order = findHeader(wanted, SalesOrder);
  if (!order) return undefined;
  const details = listLatestDetailsByBillNo(database, SalesOrderDetail, wanted);
  return renderOpeningSaleTicket(database, { order, details }, printContext);
}

interface Formatter<Options> {
  format(
    context: ReturnType<typeof buildFormatterContext>,
    options: Options,
    template: PrintTemplateContent,
  ): PrintCommand[];
}

function formatted<Options extends DocumentPrintOptions>(
  templateType: PrintTemplateType,
  DocumentFormatter: new () => Formatter<Options>,
  prepare: (wanted: Wanted) => Options | null | undefined,
  fallback: Partial<PrintTemplateContent> = {},
): TicketKind['render'] {
  return (wanted) => {
    const { database, tenantId, printContext } = wanted;
    const options = prepare(wanted);
    if (!options) return undefined;
    const template = loadSyncedPrintTemplateContent(database, tenantId, templateType, {
      ...fallback,
      paperSize: paperSizeOf(printContext.paperWidthMm),
    });
    const commands = new DocumentFormatter().format(buildFormatterContext(printContext), options, template);
    const lineWidth = resolveLineWidth(template, printContext.deviceKind);
    return { commands, ticket: renderPrintCommandsToText(commands, lineWidth) };
  };
}

function stockTexts({ tenantId, printContext: { specAxisLabels } }: Wanted) {
  return { specAxisLabels, defaultBaseUnit: readDefaultBaseUnit(tenantId) };
}

type DocumentRow = AnyRow & {
  readonly tenant_id: string;
  readonly shop_id: string;
  readonly bill_no: string;
  readonly is_deleted: boolean;
};

type VersionRow = DocumentRow & { readonly sequence: number; readonly is_latest: boolean };

function findHeader<M extends Model<VersionRow>>(wanted: Wanted, model: ModelClass<M>): RowOf<M> | undefined {
  const header = findLatestHeaderByBillNo(wanted.database, model, wanted);
  return header?.shop_id === wanted.shopId ? header : undefined;
}

function findFlow<M extends Model<DocumentRow>>(
  { database, tenantId, shopId, billNo }: Wanted,
  model: ModelClass<M>,
): RowOf<M> | null {
  return database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('shop_id', shopId), eq('bill_no', billNo), eq('is_deleted', false))
    .firstRow();
}
