/** What the window offers the page: the road into the application. */
interface DesktopBridge {
  request(channel: string, ...args: readonly unknown[]): Promise<unknown>;
}

declare global {
  var desktop: DesktopBridge;
}

/** The signed-in account, as the page knows it. */
export interface SessionSnapshot {
  readonly userId: string;
  readonly name: string;
  readonly tenantId: string;
  readonly isSuperAdmin: boolean;
  /** The current shop's name. */
  readonly shop?: string;
  readonly shopId: string;
  /** `*` stands for every permission. */
  readonly permissions: readonly string[];
  readonly shops: readonly { readonly id: string; readonly name: string; readonly isDefault: boolean }[];
  /** The first synchronisation after the login has not finished. */
  readonly pending: boolean;
  readonly canReadCatalog: boolean;
  readonly needsPasswordSetup: boolean;
}

export interface StatementShareInput {
  readonly customerId: string;
  readonly periodStart: string;
  readonly periodEnd: string;
}

/** The operations of the application for the page. One that it doesn't offer is absent. */
export interface AccountBridge {
  sendCode(phone: string): Promise<void>;
  login(phone: string, code: string): Promise<SessionSnapshot>;
  copyText?(text: string): Promise<boolean>;
  createCustomerStatementShareLink?(input: StatementShareInput): Promise<{ readonly shareUrl: string }>;
  createDocumentTicketShareLink?(input: {
    readonly table: string;
    readonly billNo: string;
  }): Promise<{ readonly path: string }>;
  printDocumentTicket(docKind: string, billNo: string): Promise<{ readonly title?: string }>;
}

export const account: AccountBridge = {
  sendCode: ask('sendCode'),
  login: ask('login'),
  copyText: ask('copyText'),
  printDocumentTicket: ask('printDocumentTicket'),
};

function ask<Answer>(action: string): (input?: unknown, code?: unknown) => Promise<Answer> {
  return async (input, code) => (await desktop.request('account', action, input, code)) as Answer;
}
