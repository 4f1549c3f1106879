import type { DocKind, TicketPrintContext } from '@marwinto/shared/bridge';
import { beforeEach, describe, expect, it } from 'vitest';
import { PartnerArFlow, Payment, PrintTemplate } from '../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { registerDefaultBaseUnitReader } from '../reads/index.ts';
import { TestCounter, WALK_IN } from '../sales/testing/counter.ts';
import { storeDocuments } from './testing/documents.ts';
import { renderDocumentTicketByBillNo } from './tickets.ts';

const SALE = 'SO-20260101-120000-abc';
const NARROW: TicketPrintContext = { shopName: '一号店', paperWidthMm: 58 };

let counter: TestCounter;
beforeEach(async () => {
  counter = await TestCounter.open();
});

function render(kind: DocKind, billNo: string, printContext = NARROW, shopId = SHOP) {
  const { database } = counter.catalogue;
  return renderDocumentTicketByBillNo(database, { tenantId: TENANT, shopId }, { kind, billNo, printContext });
}

/** The lines between the date and the footer, without rules and alignment. */
async function body(kind: DocKind, billNo: string, printContext?: TicketPrintContext): Promise<string[]> {
  const { ticket } = await render(kind, billNo, printContext);
  const lines = ticket.split('\n').map((line) => line.trim().replace(/ +/g, ' '));
  const start = lines.findIndex((line) => line.includes('日期: ')) + 1;
  const end = lines.findIndex((line) => line.startsWith('打印时间'));
  return lines.slice(start, end).filter((line) => !/^[-=]+$/.test(line));
}

describe('the ticket of a sale', () => {
  const sell = async (sale: Parameters<TestCounter['sell']>[1] = {}) => {
    const shirt = await counter.stock('A1', 9, 10);
    return counter.sell([{ ...shirt, quantity: 2, unitPrice: 50 }], { customerName: '张三', ...sale });
  };
  const change = (sql: string) => counter.catalogue.database.storage.execute(sql);

  it('states what the customer owed before and owes now', async () => {
    await storeCurrentRows(counter.catalogue.database, PartnerArFlow, {
      partner_type: 'customer',
      partner_id: CUSTOMER,
      flow_type: 'receivable',
      amount: 50,
      occurred_at: 1,
    });
    await sell({ paidAmount: 30 });
    expect(await body('salesOrder', ` ${SALE} `)).toEqual([
      '客户: 张三',
      '联系方式: 13800000001',
      '商品 数量 单价 小计',
      'A1 2 50 ￥100',
      '小计: ￥100',
      '合计: ￥100',
      '实收: ￥30',
      '上次欠款: ￥50',
      '本次付款: ￥30',
      '累计欠款: ￥120',
    ]);
    expect(await body('receipt', `RCT-${SALE}`)).toEqual([
      '客户: 张三',
      `来源销售单: ${SALE}`,
      expect.stringContaining('开单日期: '),
      '开单前欠款: ￥50',
      '本单应收: ￥100',
      '随单实收: ￥30',
      '本单尚欠: ￥70',
      '收款后累计欠款: ￥120',
    ]);
  });

  it('carries the code by which the customer pays, until it is void', async () => {
    await sell();
    const codes = async () => {
      const { commands } = await render('salesOrder', SALE, { ...NARROW, paymentQrPayload: 'wxp://f2f0' });
      return commands.flatMap((command) => (command.type === 'qrcode' ? [command.data] : []));
    };
    expect(await codes()).toEqual(['wxp://f2f0']);
    change(`update sales_orders set status = 'cancelled' where is_latest`);
    expect(await codes()).toEqual([]);
  });

  it('marks what the customer had bought before', async () => {
    const shirt = { ...(await counter.stock('A1', 9, 10)), unitPrice: 50 };
    await counter.sell([shirt], { billNo: 'SO-1' });
    change(`update sales_orders set created_at = created_at - 1`);
    change(`update sales_order_details set created_at = created_at - 1`);
    await counter.sell([shirt, { ...(await counter.stock('B2', 9, 10)), unitPrice: 50 }]);
    const { ticket } = await render('salesOrder', SALE);
    expect(ticket).toContain('[补]A1 ');
    expect(ticket).toContain('\nB2 ');
    expect((await render('salesOrder', 'SO-1')).ticket).not.toContain('补');
  });

  it('shows the sale as it was made, and that it is void', async () => {
    await sell({ paidAmount: 30 });
    const made = await body('salesOrder', SALE);
    for (const table of ['sales_orders', 'sales_order_details']) {
      const columns = counter.catalogue.database.collectionNamed(table).query().rows()[0] ?? {};
      const values = Object.keys(columns).map(
        (column) =>
          ({ id: `'later'`, sequence: '2', event_type: `'modified'`, quantity: '7', final_amount: '350' })[
            column
          ] ?? column,
      );
      change(`insert into ${table} (${Object.keys(columns)}) select ${values} from ${table}`);
      change(`update ${table} set is_latest = sequence = 2`);
    }
    expect(await body('salesOrder', SALE)).toEqual(made);

    change(`update sales_orders set status = 'cancelled' where is_latest`);
    const { ticket } = await render('salesOrder', SALE);
    expect(ticket).toContain('销售小票（已作废）');
    expect(ticket).not.toContain('欠款');
  });

  it('counts what a pack holds in the unit of the shop', async () => {
    const shoe = await counter.stock('A1', 24, 10);
    await counter.sell([{ ...shoe, quantity: 12, unitPrice: 5 }]);
    change(`update sales_order_details set is_pack_price = 1, pack_ratio = 6, pack_unit_name = '箱'`);
    registerDefaultBaseUnitReader(() => '双');
    const { ticket } = await render('salesOrder', SALE, { ...NARROW, paperWidthMm: 80 });
    registerDefaultBaseUnitReader(() => '件');
    expect(ticket).toContain('(6双/箱)');
  });

  it('keeps silent about the walk-in customer', async () => {
    await sell({ customerId: WALK_IN, customerName: '散客', paidAmount: 100 });
    const { ticket } = await render('salesOrder', SALE, { ...NARROW, showCustomerPhone: true });
    expect(ticket).not.toMatch(/联系方式|欠款/);
  });

  it('shows no phone that nobody has given', async () => {
    await sell({ paidAmount: 30 });
    change(`update customers set phone = '10074100827', mobile = '10074100827'`);
    const { ticket } = await render('salesOrder', SALE, { ...NARROW, showCustomerPhone: true });
    expect(ticket).toContain('欠款');
    expect(ticket).not.toContain('联系方式');
  });

  it('follows the template of the tenant, if it can be read', async () => {
    await sell();
    const template = { template_type: 'sales_orders', paper_size: '80mm', is_default: true };
    const { database } = counter.catalogue;
    const [row] = await storeCurrentRows(database, PrintTemplate, { ...template, content: '{' });
    const widthOfRules = async () => /^-+$/m.exec((await render('salesOrder', SALE, {})).ticket)?.[0].length;
    expect(await widthOfRules()).toBe(48);
    change(`update print_templates set content = '{"paperSize":"110mm"}' where id = '${row?.id}'`);
    expect(await widthOfRules()).toBe(64);
  });

  it.each([
    [{ paperWidthMm: 58 }, '销售小票'],
    [{ paperWidthMm: 80 }, '销售单'],
    [{ paperWidthMm: 58, deviceKind: 'escp2' }, '销售单'],
  ] satisfies [TicketPrintContext, string][])('on %o is a %s', async (printContext, title) => {
    await sell();
    const answer = await render('salesOrder', SALE, printContext);
    expect(answer.title).toBe(title);
    expect(answer.ticket).toContain(title);
  });
});

describe('any other document', () => {
  it.each<[DocKind, string, string, string[]]>([
    [
      'purchaseOrder',
      'PO-1',
      '进货单',
      [
        '供应商: 杭州服装厂',
        '商品 数量 单价 小计',
        'A1 红 M 2 30 ￥60',
        '小计: ￥60',
        '折扣: -￥5',
        '合计: ￥55',
        '已付: ￥20',
        '欠款: ￥35',
      ],
    ],
    [
      'purchaseReturn',
      'PR-1',
      '采购退货单',
      ['供应商: 杭州服装厂', '商品 数量 单价 小计', 'A1 红 M 2 30 ￥60', '退货合计: ￥60'],
    ],
    [
      'salesExchange',
      'SE-1',
      '销售退换货单',
      [
        '客户: 张三',
        '退回商品',
        '商品 数量 单价 小计',
        'A1 红 M -2 30 ￥-60',
        '退货合计: ￥-60',
        '换出商品',
        '商品 数量 单价 小计',
        'A1 红 M 2 30 ￥100',
        '换货合计: ￥100',
        '优惠: -￥5',
        '应收差额: ￥35',
        '实收: ￥35',
      ],
    ],
    [
      'receipt',
      'RCT-1',
      '收款单',
      [
        '客户: 张三',
        '关联单号: SO-1, SO-2',
        '收款金额: ￥80',
        '上次欠款: ￥0',
        '本次收款: ￥80',
        '累计欠款: ￥-80',
      ],
    ],
    ['payment', 'PMT-1', '付款单', ['供应商: 杭州服装厂', '付款金额: ￥80']],
    [
      'expense',
      'EX-1',
      '费用单',
      ['类别 金额', '租金 ￥3000', '房东', '费用合计: ￥3000', '备注: 收款人: 房东'],
    ],
    [
      'inventoryCheck',
      'IC-1',
      '盘点单',
      ['商品 账面 实际 差异', 'A1 红 M 3 1 -2', 'A1 红 M 5 5 0', '合计 8 6 -2'],
    ],
    [
      'inventoryTransfer',
      'IT-1',
      '调拨单',
      ['类型: 调入', '调出方: 二号店', '调入方: 一号店', '商品 数量', 'A1 红 M 2', '合计数量: 2'],
    ],
  ])('%s is printed too', async (kind, billNo, title, lines) => {
    await storeDocuments(counter.catalogue.database);
    expect(await body(kind, billNo)).toEqual(lines);
    const { ticket } = await render(kind, billNo, { shopName: '一号店', deviceKind: 'escp2' });
    expect(ticket).toContain(`一号店 ${title}\n`);
  });

  it.each([
    ['PM-1', 'manual_payment', []],
    ['PO-1', 'purchase', ['关联单号: PO-1']],
  ])('the payment of %s names its purchase, never itself', async (source, type, related) => {
    await storeCurrentRows(counter.catalogue.database, Payment, {
      bill_no: `PMT-${source}`,
      payment_date: Date.now(),
      amount: 80,
      reference_type: type,
      reference_no: source,
    });
    const lines = await body('payment', `PMT-${source}`);
    expect(lines).toEqual(['供应商: 未知供应商', ...related, '付款金额: ￥80']);
  });

  it.each<[DocKind, string, string]>([
    ['salesOrder', '', '单据编号不能为空'],
    ['purchaseOrder', 'PO-1', '未找到进货单 PO-1'],
    ['payment', 'PMT-1', '未找到付款单 PMT-1'],
    ['expense', 'EX-9', '未找到费用单 EX-9'],
  ])('%s %s is not found from another shop', async (kind, billNo, message) => {
    await storeDocuments(counter.catalogue.database);
    await expect(render(kind, billNo, NARROW, OTHER_SHOP)).rejects.toThrow(message);
  });

  it.each([
    ['receipt', 'receipts', 'RCT-1', 'RCT-CAN-1'],
    ['payment', 'payments', 'PMT-1', 'PMT-CAN-1'],
    ['expense', 'expenses', 'EX-1', 'REV-EX-1'],
  ] as const)('%s is void once it is reversed', async (kind, table, billNo, reversal) => {
    const { database } = counter.catalogue;
    await storeDocuments(database);
    expect((await render(kind, billNo)).ticket).not.toContain('已作废');
    const columns = Object.keys(database.collectionNamed(table).query().rows()[0] ?? {});
    const values: Record<string, string> = { id: `'reversal'`, bill_no: `'${reversal}'`, amount: '-amount' };
    database.storage.execute(
      `insert into ${table} (${columns}) select ${columns.map((name) => values[name] ?? name)} from ${table}`,
    );
    const { ticket } = await render(kind, billNo);
    expect(ticket).toContain('（已作废）');
    expect(ticket).not.toContain('累计欠款');
  });
});
