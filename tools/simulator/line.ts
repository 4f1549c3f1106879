import type { Answer, Fault, LocalServer, TrialRequest } from '@marwinto/local-server';
import type { Random } from '../shop/random.ts';
import { forgetBill } from './forgotten-bill.ts';
import { withClockError } from './take-over.ts';
import type { SimulatedTime } from './time.ts';

/** The faults of a line. Besides those of a trial, the server may have lost a bill. */
export type LineFault = Fault | { readonly kind: 'forget-bill' };
export type LineFaultPlan = (request: TrialRequest) => LineFault | undefined;

/** The way of one till to the server, with everything that can happen on it. */
export class Line {
  isOnline = true;
  bytesPerMs = Number.POSITIVE_INFINITY;
  /** Decides what goes wrong with a request. */
  faults: LineFaultPlan = () => undefined;
  onAnswer: (path: string, sent: string, answered: string) => void = () => undefined;
  private readonly server: Pick<LocalServer, 'answer'>;
  private readonly time: SimulatedTime;
  private readonly random: Random;
  private requests = 0;
  private breaks = 0;

  constructor(server: Pick<LocalServer, 'answer'>, time: SimulatedTime, random: Random) {
    this.server = server;
    this.time = time;
    this.random = random;
  }

  get isSlow(): boolean {
    return Number.isFinite(this.bytesPerMs);
  }

  /** Loses whatever is on its way. */
  breakOff(): void {
    this.breaks++;
  }

  /** Stands for the `fetch` of the till. */
  async send(url: URL, { method = 'GET', headers, body, signal }: RequestInit): Promise<Response> {
    const sent = Object.fromEntries(new Headers(headers));
    const fault = this.faults({ path: url.pathname, headers: sent, number: ++this.requests });
    await this.travel(Buffer.byteLength(String(body ?? '')), signal);
    switch (fault?.kind) {
      case 'lose-request':
        throw lost();
      case 'redirect':
        throw lost('unexpected redirect');
      case 'hang':
        return await never(signal);
      case 'status':
        return new Response('<html>', { status: fault.status });
      case 'rubbish':
        return new Response('<html>登录无线网络');
    }

    const act = () => this.act(url, { method, headers: sent, body: body as string }, fault);
    if (fault?.kind === 'twice') await act();
    const answer = await act();
    if (fault?.kind === 'late') await this.time.sleep(fault.ms);
    await this.travel(Buffer.byteLength(answer.body as string | Uint8Array), signal);
    if (fault?.kind === 'lose-answer') throw lost();
    if (fault?.kind === 'cut-off') throw lost('terminated');
    return new Response(answer.body as BodyInit, answer);
  }

  private async travel(bytes: number, signal: RequestInit['signal']): Promise<void> {
    if (!this.isOnline) throw lost();
    const { breaks } = this;
    const arrival = this.time.sleep(this.random.between(1, 80) + Math.ceil(bytes / this.bytesPerMs));
    await (this.isSlow ? Promise.race([arrival, never(signal)]) : arrival);
    if (!this.isOnline || breaks !== this.breaks) throw lost();
  }

  /** Lets the server answer, by a clock of its own. */
  private async act(
    { pathname, search }: URL,
    { body, ...message }: { method: string; headers: Record<string, string>; body: string },
    fault: LineFault | undefined,
  ): Promise<Answer> {
    const forgotten = fault?.kind === 'forget-bill' ? forgetBill(body) : undefined;
    const received = forgotten?.received ?? body;
    const sent = { ...message, url: pathname + search, [Symbol.asyncIterator]: () => bytesOf(received) };
    const trial = fault?.kind === 'forget-bill' ? undefined : fault;
    const answer = await withClockError(0, () => this.server.answer(sent, trial));
    const answered = (forgotten ? forgotten.answer(String(answer.body)) : answer.body) ?? '';
    this.onAnswer(pathname, received, String(answered));
    return { ...answer, body: answered };
  }
}

async function* bytesOf(text = ''): AsyncGenerator<Uint8Array> {
  yield Buffer.from(text);
}

function lost(cause?: string): TypeError {
  return new TypeError('fetch failed', { cause });
}

/** Waits until the client gives up. */
function never(signal: AbortSignal | null | undefined): Promise<never> {
  return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
}
