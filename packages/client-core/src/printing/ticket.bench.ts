import { measure, report } from '@marwinto/tools/bench';
import { encodeForConfig } from './encoders/index.ts';
import { SalesOrderFormatter } from './formatters/index.ts';
import { renderPrintCommandsToText } from './plain-text.ts';

const items = Array.from({ length: 20 }, (_, index) => ({
  code: `A${index} 韩版连帽加绒卫衣`,
  colorSize: '浅灰 XL',
  quantity: index + 1,
  unitPrice: 128.5,
  amount: 128.5 * (index + 1),
  isPackPrice: false,
  barcode: `690123456${index}`,
}));
const total = items.reduce((sum, { amount }) => sum + amount, 0);
const sale = {
  billNo: 'SO-20260101-120000-abc',
  billDate: new Date(),
  customerName: '张三',
  items,
  subtotal: total,
  discount: 0,
  total,
  paidAmount: total,
};

for (const [name, medium, deviceKind] of [
  ['thermal', 'print-80', 'escpos'],
  ['dot-matrix', 'print-dm', 'escp2'],
] as const) {
  const encoded = measure(() => {
    const context = { shopName: '一号店', printerName: 'Desktop', printTime: new Date(), medium };
    const commands = new SalesOrderFormatter().format(context, sale, { paperSize: '80mm' });
    return [renderPrintCommandsToText(commands, 48), encodeForConfig(commands, { deviceKind }, '80mm')];
  });
  report(`a ${name} ticket of ${items.length} lines`, encoded, { maxMs: 5 });
}
