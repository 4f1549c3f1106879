import type { DocKind, TicketShareInput } from '@marwinto/shared/bridge';
import { formatDate, shiftIsoDay } from '@marwinto/shared/calendar';
import { account } from '../account.ts';
import { formatDesktopFriendlyError } from './messages/error-message.ts';

/** How a screen hears of work that it has asked for. */
export interface Reporters {
  setBusy(isBusy: boolean): void;
  setError(message: string): void;
  setStatus(message: string): void;
}

/** Answers whether the text has reached the clipboard. */
export async function copyDesktopText(text: string): Promise<boolean> {
  if (!text) return false;
  if (await account.copyText(text).catch(() => false)) return true;
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

export interface StatementLinkRequest extends Reporters {
  readonly customerId: string;
  readonly customerName: string;
  /** Day keys. Without a last day the period ends today; without a first one it has 30 days. */
  readonly startDay: string;
  readonly endDay: string;
}

export async function shareCustomerStatementLink(request: StatementLinkRequest): Promise<void> {
  const { customerId, customerName } = request;
  const periodEnd = request.endDay.trim() || formatDate(Date.now());
  const periodStart = request.startDay.trim() || shiftIsoDay(periodEnd, -29);
  await reporting(request, '生成对账单分享链接失败', async () => {
    const { shareUrl } = await account.createCustomerStatementShareLink({
      customerId,
      periodStart,
      periodEnd,
    });
    const isCopied = await copyDesktopText(shareUrl);
    return isCopied ? `${customerName}对账单链接已复制：${shareUrl}` : `对账单分享链接：${shareUrl}`;
  });
}

export interface TicketLinkRequest extends Reporters {
  readonly table: TicketShareInput['table'];
  readonly billNo: string;
}

export async function shareDocumentTicketLink(request: TicketLinkRequest): Promise<void> {
  await reporting(request, '生成电子小票链接失败', async () => {
    const { path } = await account.createDocumentTicketShareLink({
      table: request.table,
      billNo: request.billNo,
    });
    return (await copyDesktopText(path)) ? `电子小票链接已复制：${path}` : `电子小票路径：${path}`;
  });
}

export interface PrintRequest extends Reporters {
  readonly docKind: DocKind;
  readonly billNo: string;
}

export async function printDesktopDocument(request: PrintRequest): Promise<void> {
  const { docKind, billNo } = request;
  await reporting(request, '打印单据失败', async () => {
    const { title } = await account.printDocumentTicket(docKind, billNo);
    return `已提交打印 ${title || billNo}`;
  });
}

export async function printPackingList(preorderId: string, reporters: Reporters): Promise<void> {
  await reporting(reporters, '打印配货单失败', async () => {
    await account.printPreorder(preorderId);
    return '已提交配货单打印';
  });
}

async function reporting(
  { setBusy, setError, setStatus }: Reporters,
  fallback: string,
  work: () => Promise<string>,
): Promise<void> {
  setBusy(true);
  setError('');
  setStatus('');
  try {
    setStatus(await work());
  } catch (cause) {
    setError(formatDesktopFriendlyError(cause, fallback));
  } finally {
    setBusy(false);
  }
}
