import { createHash } from 'node:crypto';
import {
  buildDocumentTicketMiniProgramPath,
  type CustomerStatementSnapshot,
  DOCUMENT_TICKET_DEFAULT_EXPIRES_DAYS,
  DOCUMENT_TICKET_MINI_PROGRAM_PAGE,
  DOCUMENT_TICKET_QUERY_KEY,
} from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import type { Handlers } from '../http/call.ts';
import type { Answer, HttpRequest } from '../http/exchange.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import { findLatest } from '../trades/settlement.ts';
import type { StatementDocument } from './documents.ts';
import { documentPage, missingPage, statementPage } from './pages.ts';
import { writeStatement, writeTicket } from './statement.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const STATEMENT_EXPIRES_DAYS = 30;
const STATEMENT_PATH = '/s/';
const TICKET_PATH = `/${DOCUMENT_TICKET_MINI_PROGRAM_PAGE}`;

interface SharedContents {
  readonly statement: CustomerStatementSnapshot;
  readonly ticket: StatementDocument;
}

interface Shared<Kind extends keyof SharedContents> {
  readonly value: SharedContents[Kind];
  readonly expiresAt: string;
}

/** The pages that customers open without an account. They show everything as it was when it was shared. */
export class Shares {
  private readonly backend: Backend;
  private readonly baseUrl: () => string;

  constructor(backend: Backend, { baseUrl }: { readonly baseUrl: () => string }) {
    this.backend = backend;
    this.baseUrl = baseUrl;
  }

  isPage(pathname: string): boolean {
    return pathname.startsWith(STATEMENT_PATH) || pathname === TICKET_PATH;
  }

  answer({ url }: HttpRequest): Answer {
    const isTicket = url.pathname === TICKET_PATH;
    const token = isTicket
      ? (url.searchParams.get(DOCUMENT_TICKET_QUERY_KEY) ?? '')
      : url.pathname.slice(STATEMENT_PATH.length);
    try {
      const body = isTicket
        ? documentPage(this.open('ticket', token).value)
        : statementPage(this.open('statement', token).value);
      return { status: 200, headers: PAGE_HEADERS, body };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { status: error.status, headers: PAGE_HEADERS, body: missingPage(error.message) };
    }
  }

  handlers() {
    const { backend } = this;
    return {
      'share.createCustomerStatement': ({ customerId, shopId, expiresInDays, ...period }, { user, shop }) => {
        if (shopId !== shop.id) throw new Refusal(403, 'PERMISSION_DENIED', '只能分享当前门店的对账单');
        const holder = { tenantId: user.tenantId, shopId, customerId };
        const snapshot = writeStatement(backend, holder, {
          periodStart: period.periodStart,
          periodEnd: period.periodEnd,
        });
        const share = this.share('statement', snapshot, expiresInDays ?? STATEMENT_EXPIRES_DAYS);
        const shareUrl = this.baseUrl() + STATEMENT_PATH + share.token;
        return { id: backend.random.id(), shareUrl, ...share };
      },
      'share.createDocumentTicket': ({ table, billNo }, { user, shop }) => {
        const header = findLatest(backend.rows, user.tenantId, table, billNo);
        if (header?.shopId !== shop.id) throw notFound('本门店未找到该销售单');
        const share = this.share(
          'ticket',
          writeTicket(backend, header),
          DOCUMENT_TICKET_DEFAULT_EXPIRES_DAYS,
        );
        return { path: buildDocumentTicketMiniProgramPath(share.token), ...share };
      },
      'share.getPublicStatement': ({ token }) => {
        const { value: snapshot, expiresAt } = this.open('statement', token);
        return { snapshot, expiresAt };
      },
      'mini.getDocumentDetailByTicket': ({ [DOCUMENT_TICKET_QUERY_KEY]: token }) =>
        this.open('ticket', token).value,
    } satisfies Handlers;
  }

  private share<Kind extends keyof SharedContents>(kind: Kind, value: SharedContents[Kind], days: number) {
    const token = this.backend.random.token();
    const expiresAt = this.backend.now() + days * DAY_MS;
    this.backend.database.run(
      'insert into shares (digest, kind, value, expires_at) values (?, ?, ?, ?)',
      digestOf(token),
      kind,
      JSON.stringify(value),
      expiresAt,
    );
    return { token, expiresAt: new Date(expiresAt).toISOString() };
  }

  private open<Kind extends keyof SharedContents>(kind: Kind, token: string): Shared<Kind> {
    const row = this.backend.database.get(
      'select value, expires_at from shares where digest = ? and kind = ?',
      digestOf(token),
      kind,
    );
    if (!row || Number(row.expires_at) <= this.backend.now()) throw notFound('该分享链接不存在或已过期');
    return {
      value: JSON.parse(String(row.value)),
      expiresAt: new Date(Number(row.expires_at)).toISOString(),
    };
  }
}

const PAGE_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
  'referrer-policy': 'no-referrer',
};

function digestOf(token: string): string {
  return createHash('sha256').update(token).digest('hex');
}
