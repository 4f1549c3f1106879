/** Handed out for one quote request; it proves later that the answer still belongs to the bill. */
export interface CustomerQuoteTicket {
  readonly customerSeq: number;
  readonly customerId: string;
  readonly token: number;
}

/**
 * Keeps the answer of a late quote request away from a bill whose partner has changed meanwhile, and tells the
 * screen whether quotes are being fetched. On purchase screens the partner is the supplier.
 */
export class CustomerQuoteGate {
  private readonly onQuotingChange: ((quoting: boolean) => void) | undefined;
  private readonly activeTokens = new Set<number>();
  private customerSeq = 0;
  private customerId = '';
  private nextToken = 0;

  constructor(onQuotingChange?: (quoting: boolean) => void) {
    this.onQuotingChange = onQuotingChange;
  }

  /** Requests from before the switch stop counting as in flight. */
  switchCustomer(nextCustomerId: string, hasLines = true): CustomerQuoteTicket {
    this.customerId = nextCustomerId;
    this.customerSeq += 1;
    this.activeTokens.clear();
    return this.issueTicket(hasLines);
  }

  beginSingleQuote(customerId: string): CustomerQuoteTicket {
    this.customerId = customerId;
    return this.issueTicket(true);
  }

  canApply(ticket: CustomerQuoteTicket): boolean {
    return ticket.customerSeq === this.customerSeq && ticket.customerId === this.customerId;
  }

  finish(ticket: CustomerQuoteTicket): void {
    if (this.activeTokens.delete(ticket.token)) this.syncQuoting();
  }

  isQuoting(): boolean {
    return this.activeTokens.size > 0;
  }

  syncQuoting(): void {
    this.onQuotingChange?.(this.isQuoting());
  }

  private issueTicket(inFlight: boolean): CustomerQuoteTicket {
    this.nextToken += 1;
    if (inFlight) this.activeTokens.add(this.nextToken);
    const ticket = { customerSeq: this.customerSeq, customerId: this.customerId, token: this.nextToken };
    this.syncQuoting();
    return ticket;
  }
}
