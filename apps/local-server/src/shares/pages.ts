import { safeAdd, safeSubtract, yuanText } from '@marwinto/shared/money';
import { resolveDetailBillingDisplay } from '@marwinto/shared/pricing';
import type { CustomerStatementSnapshot } from '@marwinto/shared/server-api';
import { formatVisibleSkuSpecText } from '@marwinto/shared/sku';
import { type StatementDocument, worthOf } from './documents.ts';

type StatementLine = NonNullable<StatementDocument['lines']>[number];

const STYLE = `
  body { font: 16px/1.5 system-ui, sans-serif; margin: 0 auto; max-width: 42rem; padding: 1rem; color: #222 }
  h1 { font-size: 1.25rem } h2 { font-size: 1rem; margin: 1.5rem 0 .25rem }
  table { border-collapse: collapse; width: 100% } td, th { padding: .25rem; text-align: left }
  td:last-child, th:last-child { text-align: right; white-space: nowrap } tr { border-bottom: 1px solid #ddd }
`;

export function statementPage(statement: CustomerStatementSnapshot): string {
  const { meta, balances, storedValueSummary: stored, documents } = statement;
  const hasStoredValue = stored && Object.values(stored).some((amount) => amount !== 0);
  const rows: readonly (readonly [label: string, amount: number])[] = [
    ['期初欠款', balances.openingBalance],
    ['本期增加', balances.periodIncrease],
    ['本期减少', balances.periodDecrease],
    ['期末欠款', balances.closingBalance],
    ...(hasStoredValue
      ? ([
          ['期初储值余额', stored.openingBalance],
          ['储值增加', stored.periodIncrease],
          ['储值减少', stored.periodDecrease],
          ['期末储值余额', stored.closingBalance],
        ] as const)
      : []),
  ];
  return page(`${meta.customerName} 对账单`, [
    `<p>${escapeHtml(meta.shopName)}，${meta.periodStart} 至 ${meta.periodEnd}</p>`,
    table(rows.map(([label, amount]) => [label, money(amount)])),
    ...documents.map(describe),
  ]);
}

export function documentPage(document: StatementDocument): string {
  return page(document.title, [describe(document)]);
}

export function missingPage(message: string): string {
  return page(message, []);
}

function describe(document: StatementDocument): string {
  const { eventType, title, eventDate, lines = [], accountImpact, moneyImpact } = document;
  const { storedValueDelta = 0 } = document;
  const impacts = [accountImpact, moneyImpact].filter((impact) => impact !== undefined);
  const discount = discountOf(document);
  const isRefund = storedValueDelta > 0 && eventType === 'sales_exchange';
  return [
    `<h2>${escapeHtml(title)} ${eventDate}</h2>`,
    table([
      ...lines.map(describeLine),
      ...(discount > 0 ? [['优惠', '', money(-discount)]] : []),
      ...impacts.map(({ label, amount }) => [label, '', money(amount)]),
      ...(storedValueDelta < 0 ? [['储值支付', '', money(-storedValueDelta)]] : []),
      ...(isRefund ? [['储值退款', '', money(storedValueDelta)]] : []),
    ]),
  ].join('');
}

function describeLine(line: StatementLine): readonly string[] {
  const spec = formatVisibleSkuSpecText(line, { fallbackWhenAllSkip: false });
  const { quantityText, unitPriceText } = resolveDetailBillingDisplay({
    ...line,
    isPackPrice: line.isPackPrice === true,
  });
  return [
    spec ? `${line.productCode} ${spec}` : line.productCode,
    line.lineText ?? `${line.side === 'return' ? '退 ' : ''}${quantityText} × ${unitPriceText}`,
    money(worthOf(line)),
  ];
}

/** Older versions have shared no more lines than these, and left out the others. */
const CUT_OFF_LINES = 200;

/** The discount of a document: its goods, less what was asked for them. */
function discountOf({ lines = [], accountImpact, storedValueDelta = 0 }: StatementDocument): number {
  if (lines.length === 0 || lines.length === CUT_OFF_LINES) return 0;
  const { amount, direction } = accountImpact ?? { amount: -storedValueDelta, direction: 'increase' };
  return safeSubtract(safeAdd(...lines.map(worthOf)), direction === 'decrease' ? -amount : amount);
}

function page(title: string, parts: readonly string[]): string {
  const head = `<meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${escapeHtml(title)}</title>`;
  return `<!doctype html><html lang="zh-CN"><head>${head}<style>${STYLE}</style></head><body><h1>${escapeHtml(title)}</h1>${parts.join('')}</body></html>`;
}

function table(rows: readonly (readonly string[])[]): string {
  const cells = (row: readonly string[]) => row.map((cell) => `<td>${escapeHtml(cell)}</td>`).join('');
  return `<table>${rows.map((row) => `<tr>${cells(row)}</tr>`).join('')}</table>`;
}

function money(amount: number): string {
  return (amount < 0 ? '-' : '') + yuanText(Math.abs(amount));
}

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => ENTITIES[sign] ?? sign);
}
