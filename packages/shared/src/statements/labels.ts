/*
 * Holds the Chinese wording for statement items and the choices offered for filtering them. The
 * tables are keyed by the unions of event types, statuses, view modes and partner types, so a new
 * member fails type checking until it has an entry. The lookup functions read these tables, and
 * the option builders reuse the same words, so a filter and the items it selects are named alike.
 */
import type { PartnerType } from '../vocabulary/codes.ts';
import type { StatementViewMode } from './filters.ts';
import type { StatementEventType, StatementSettlementStatus } from './item.ts';

interface EventWords {
  readonly title: string;
  readonly label: string;
  /** The label on a supplier's statement, where it differs. */
  readonly supplierLabel?: string;
}

const EVENT_WORDS: Readonly<Record<StatementEventType, EventWords>> = {
  sales_order: { title: '销售单', label: '销售' },
  sales_exchange: { title: '销售退换货', label: '退换货', supplierLabel: '销售退换货' },
  receipt: { title: '收款单', label: '收款' },
  prepayment: { title: '预收预付', label: '预收', supplierLabel: '预付' },
  balance_adjustment: { title: '余额调整', label: '调整' },
  purchase_order: { title: '进货单', label: '进货' },
  purchase_return: { title: '采购退货', label: '采购退货' },
  payment: { title: '付款单', label: '付款' },
};

const STATUS_LABELS: Readonly<Record<StatementSettlementStatus, string>> = {
  unsettled: '未结',
  partial: '部分结',
  settled: '已结',
  not_involved: '无结算',
};

const VIEW_MODE_LABELS: Readonly<Record<StatementViewMode, string>> = {
  all: '全部',
  account: '看账',
  money: '看钱',
  goods: '看物',
};

/**
 * The order here is the order in which the options are returned.
 */
const FILTERED_EVENT_TYPES: Readonly<Record<PartnerType, readonly StatementEventType[]>> = {
  customer: ['sales_order', 'receipt', 'sales_exchange', 'prepayment', 'balance_adjustment'],
  supplier: ['purchase_order', 'payment', 'purchase_return', 'balance_adjustment'],
};

export interface StatementOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
}

export function getEventTypeLabel(partnerType: PartnerType, eventType: StatementEventType): string {
  // The default uses the label taken just before it, so an event without a supplierLabel reads the
  // same for both partners. A 'sales_exchange' is 退换货 for a customer and 销售退换货 for a supplier.
  const { label, supplierLabel = label } = EVENT_WORDS[eventType];
  return partnerType === 'supplier' ? supplierLabel : label;
}

export function getSettlementStatusLabel(status: StatementSettlementStatus): string {
  return STATUS_LABELS[status];
}

export function getStatementTitle(eventType: StatementEventType, eventNo: string): string {
  // The number always follows a space, so an event without a number needs a title of its own.
  return `${EVENT_WORDS[eventType].title} ${eventNo}`;
}

export function getPartnerStatementEventTypeOptions(
  partnerType: PartnerType,
): StatementOption<StatementEventType>[] {
  return FILTERED_EVENT_TYPES[partnerType].map((value) => ({
    value,
    label: getEventTypeLabel(partnerType, value),
  }));
}

export function getPartnerStatementStatusOptions(): StatementOption<StatementSettlementStatus>[] {
  // 'not_involved' has a label for display but is not offered as a choice.
  return (['unsettled', 'partial', 'settled'] as const).map((value) => ({
    value,
    label: STATUS_LABELS[value],
  }));
}

export function getPartnerStatementViewModeOptions(): StatementOption<StatementViewMode>[] {
  return (['all', 'account', 'money', 'goods'] as const).map((value) => ({
    value,
    label: VIEW_MODE_LABELS[value],
  }));
}
