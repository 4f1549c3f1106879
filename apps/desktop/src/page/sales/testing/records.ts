import type {
  OriginalSale,
  PreorderDetail,
  PreorderListPage,
  SalesBrowsePage,
  SalesBrowseRow,
  SalesExchangeListItem,
} from '@marwinto/shared/bridge';
import { toVoidedMoney } from '@marwinto/shared/finance';
import { momentOf } from '../../testing/moment-of.ts';
import { PREFILL } from './documents.ts';

const sale = (billNo: string, customer: string, amount: number, unpaid = 0): SalesBrowseRow => ({
  billNo: `SO-20261223-${billNo}`,
  billDate: momentOf(`20261223-${billNo}`),
  customer,
  amount,
  paid: amount - unpaid,
  settled: amount - unpaid,
  cashSettled: 0,
  balanceSettled: 0,
  unpaid,
  returnCredit: 0,
  paymentMethod: 'wechat',
  cancelled: false,
});

export const SALES_PAGE: SalesBrowsePage = {
  hasMore: true,
  nextOffset: 50,
  rows: [
    sale('112604-w3d', '温州锦绣阁 王海燕', 8732, 3732),
    sale('111847-2hq', '散客', 168),
    sale('094215-k7m', '杭州丽人坊 陈秀兰', 31_770),
    { ...sale('093120-p0x', '绍兴柯桥布衣坊 沈丽华', 12_480), cancelled: true },
    sale('091533-c8t', '宁波衣品汇 周建国', 5316.5),
  ],
};

export const DAY_CLOSE: SalesBrowsePage = {
  ...SALES_PAGE,
  hasMore: false,
  summary: {
    count: 47,
    quantity: 902.5,
    amount: 128_560.5,
    unpaid: 19_952.5,
    stock: -902.5,
    cash: 21_386,
    otherMethods: [{ paymentMethod: 'wechat', amount: 87_222 }],
  },
};

export const ORIGINAL: OriginalSale = {
  billNo: 'SO-20261223-112604-w3d',
  customerName: '温州锦绣阁 王海燕',
  lines: PREFILL.lines.slice(3, 22).map((line) => ({ ...line, code: line.productCode })),
  paid: 0,
  settled: 5000,
  returnCredit: 0,
  settlementTarget: {
    orderTable: 'sales_orders',
    orderId: 'o1',
    billNo: 'SO-20261223-112604-w3d',
    expectedUnpaid: 3732,
    customerId: 'wang',
  },
  voidLinkedReceipts: [
    {
      sourceBillNo: 'SO-20261223-112604-w3d',
      receiptBillNo: 'RC-20261223-112731-a4v',
      receiptAmount: 5000,
      allocatedToOrderAmount: 5000,
      prepaymentRemainder: 0,
      scope: 'single',
      linkedBillNos: [],
      paymentMethod: 'wechat',
      isAlreadyVoided: false,
    },
  ],
  voidedMoney: {
    partnerType: 'customer',
    atOnce: { amount: 0, paymentMethod: 'wechat' },
    later: [{ billNo: 'RC-20261223-112731-a4v', amount: 5000, paymentMethod: 'wechat', fate: 'voided' }],
  },
  returnQuantity: 90,
};

const PREORDER_ID = '11111111-1111-4111-8111-111111111111';

export const PREORDERS: PreorderListPage = {
  nextCursor: null,
  list: [
    {
      requestId: PREORDER_ID,
      customerName: '绍兴柯桥布衣坊 沈丽华',
      status: 'submitted',
      source: 'miniprogram',
      itemCount: 2,
      totalAmount: 1940,
      submittedAt: '2026-12-22T21:08:33+08:00',
      remark: '周五上午来拿',
    },
    {
      requestId: '22222222-2222-4222-8222-222222222222',
      customerName: '金华美衣汇 方志强',
      status: 'finish',
      source: 'manual',
      itemCount: 3,
      totalAmount: 1908,
      submittedAt: '2026-12-22T20:08:33+08:00',
    },
  ],
};

const ordered = PREFILL.lines.filter(({ productBusinessId }) => ['D905', 'W66'].includes(productBusinessId));

export const PREORDER: PreorderDetail = {
  requestId: PREORDER_ID,
  source: 'miniprogram',
  submittedAt: '2026-12-22T21:08:33+08:00',
  detail: {
    status: 'submitted',
    customerId: 'shen',
    customerName: '绍兴柯桥布衣坊 沈丽华',
    remark: '周五上午来拿',
    summary: { itemCount: 2, totalQuantity: 70, totalAmount: 3945 },
    items: ordered.map((line) => ({
      ...line,
      specMode: line.colorName ? 'multi' : 'single',
      specLabel: [line.colorName, line.sizeName].filter(Boolean).join(' / '),
      amount: line.quantity * line.unitPrice,
      quantityText: `${line.quantity} 件`,
    })),
  },
  settlement: { discount: 0, paidAmount: null, paymentMethod: 'wechat' },
};

export function exchangeRow(different: Partial<SalesExchangeListItem>): SalesExchangeListItem {
  return {
    billNo: 'EX-20261223-114210-b2r',
    customerId: 'wang',
    customerName: '温州锦绣阁 王海燕',
    billDate: 0,
    returnTotalAmount: 340,
    outTotalAmount: 436,
    netAmount: 96,
    returnCredit: 0,
    voidedMoney: toVoidedMoney('customer', 0, 0, 'cash'),
    totalQuantity: 9,
    discountAmount: 0,
    paidAmount: 0,
    unpaidAmount: 96,
    settlementTarget: {
      orderTable: 'sales_exchanges',
      orderId: 'e1',
      billNo: 'EX-20261223-114210-b2r',
      expectedUnpaid: 96,
    },
    paymentMethod: 'cash',
    eventType: 'created',
    cancelled: false,
    synced: true,
    canVoid: true,
    pointsRefunded: 0,
    pointsClawedBack: 0,
    pointsEarned: 0,
    remark: '',
    returnLines: [],
    exchangeLines: [],
    ...different,
  };
}
