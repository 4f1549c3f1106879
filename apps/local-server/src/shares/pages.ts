import { formatAmountFixed } from '@marwinto/shared/money';
import type { CustomerStatementSnapshot } from '@marwinto/shared/server-api';
import type { StatementDocument } from './documents.ts';

const STYLE = `
  body { font: 16px/1.5 system-ui, sans-serif; margin: 0 auto; max-width: 42rem; padding: 1rem; color: #222 }
  h1 { font-size: 1.25rem } h2 { font-size: 1rem; margin: 1.5rem 0 .25rem }
  table { border-collapse: collapse; width: 100% } td, th { padding: .25rem; text-align: left }
  td:last-child, th:last-child { text-align: right } tr { border-bottom: 1px solid #ddd }
`;

export function statementPage({ meta, balances, documents }: CustomerStatementSnapshot): string {
  const rows = [
    ['期初欠款', balances.openingBalance],
    ['本期增加', balances.periodIncrease],
    ['本期减少', balances.periodDecrease],
    ['期末欠款', balances.closingBalance],
  ] as const;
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

function describe({ title, eventDate, lines = [], accountImpact, moneyImpact }: StatementDocument) {
  const impacts = [accountImpact, moneyImpact].filter((impact) => impact !== undefined);
  return [
    `<h2>${escapeHtml(title)} ${eventDate}</h2>`,
    table([
      ...lines.map((line) => [
        [line.productCode, line.colorName, line.sizeName].filter(Boolean).join(' '),
        `${line.side === 'return' ? '退 ' : ''}${line.quantity} × ${line.unitPrice}`,
        money(line.amount),
      ]),
      ...impacts.map(({ label, amount }) => [label, '', money(amount)]),
    ]),
  ].join('');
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
  return `￥${formatAmountFixed(amount)}`;
}

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => ENTITIES[sign] ?? sign);
}
