import { BusinessValidationError } from '../errors/business-validation.ts';

export type DocumentPartnerRole = 'customer' | 'supplier';

export interface DocumentPartnerLink {
  readonly table: string;
  readonly partnerTable: 'customers' | 'suppliers';
  readonly partnerIdField: 'customerId' | 'supplierId';
  readonly partnerNameField: 'customerName' | 'supplierName';
  readonly role: DocumentPartnerRole;
}

const CUSTOMER_LINK = {
  partnerTable: 'customers',
  partnerIdField: 'customerId',
  partnerNameField: 'customerName',
  role: 'customer',
} as const;
const SUPPLIER_LINK = {
  partnerTable: 'suppliers',
  partnerIdField: 'supplierId',
  partnerNameField: 'supplierName',
  role: 'supplier',
} as const;

/** Where a document's header names its business partner. */
export const DOCUMENT_PARTNER_LINKS = {
  sales_orders: { table: 'sales_orders', ...CUSTOMER_LINK },
  purchase_orders: { table: 'purchase_orders', ...SUPPLIER_LINK },
  purchase_returns: { table: 'purchase_returns', ...SUPPLIER_LINK },
  sales_exchanges: { table: 'sales_exchanges', ...CUSTOMER_LINK },
  receipts: { table: 'receipts', ...CUSTOMER_LINK },
  payments: { table: 'payments', ...SUPPLIER_LINK },
} as const satisfies Readonly<Record<string, DocumentPartnerLink>>;

interface DeletableRecord {
  readonly isDeleted?: boolean | null | undefined;
}

const ROLE_LABELS: Readonly<Record<DocumentPartnerRole, string>> = { customer: '客户', supplier: '供应商' };

export function isActivePartnerRecord(record: DeletableRecord | null | undefined): boolean {
  return !!record && !record.isDeleted;
}
export const isActiveProductRecord = isActivePartnerRecord;
export const isActiveSkuRecord = isActivePartnerRecord;

export function buildPartnerUnavailableMessage(
  role: DocumentPartnerRole,
  partnerName?: string | null,
): string {
  const label = ROLE_LABELS[role];
  const name = partnerName?.trim();
  return `${label}${name ? `「${name}」` : ''}已删除，请重新选择${label}。`;
}

/** A document names a partner who has been deleted. */
export class PartnerUnavailableError extends BusinessValidationError {
  override readonly name = 'PartnerUnavailableError';
  readonly code = 'PARTNER_UNAVAILABLE';
  readonly userMessage: string;
  readonly role: DocumentPartnerRole;
  readonly partnerId: string;
  readonly partnerName: string | undefined;

  constructor({
    role,
    partnerId,
    partnerName,
  }: {
    readonly role: DocumentPartnerRole;
    readonly partnerId: string;
    readonly partnerName?: string | null | undefined;
  }) {
    const message = buildPartnerUnavailableMessage(role, partnerName);
    super(message);
    this.userMessage = message;
    this.role = role;
    this.partnerId = partnerId;
    this.partnerName = partnerName?.trim() || undefined;
  }
}

interface UnavailableGoods {
  /** "sku" when only the line's SKU was deleted; anything else stands for the product itself. */
  readonly kind: string;
  readonly productCode?: string | null | undefined;
}

export function buildCatalogUnavailableMessage({ kind, productCode }: UnavailableGoods): string {
  const code = productCode?.trim();
  return `商品${code ? `「${code}」` : ''}${kind === 'sku' ? '的规格' : ''}已删除，请移除该商品。`;
}

/** A document line names goods that have been deleted. */
export class CatalogUnavailableError extends BusinessValidationError {
  override readonly name = 'CatalogUnavailableError';
  readonly code = 'CATALOG_UNAVAILABLE';
  readonly userMessage: string;
  readonly kind: string;
  readonly productCode: string | undefined;
  readonly productBusinessId: string | undefined;
  readonly skuBusinessId: string | undefined;

  constructor(
    goods: UnavailableGoods & {
      readonly productBusinessId?: string | null | undefined;
      readonly skuBusinessId?: string | null | undefined;
    },
  ) {
    const message = buildCatalogUnavailableMessage(goods);
    super(message);
    this.userMessage = message;
    this.kind = goods.kind;
    this.productCode = goods.productCode?.trim() || undefined;
    this.productBusinessId = goods.productBusinessId || undefined;
    this.skuBusinessId = goods.skuBusinessId || undefined;
  }
}
