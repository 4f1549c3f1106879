import {
  INVALID_OPERATION,
  PAGE_OPERATIONS,
  presentArguments,
  type TillState,
} from '@marwinto/shared/bridge';
import { hasChineseCharacter } from '@marwinto/shared/text';
import type { ZodType } from 'zod';
import type { DesktopBridge } from '../desktop.ts';

/** Answers an operation of the account by its name. */
export type Answer = (name: string, args: readonly unknown[]) => Promise<unknown>;

export interface Call {
  readonly name: string;
  readonly args: readonly unknown[];
}

export interface FakeDesktop extends DesktopBridge {
  /** The page's requests and messages so far. */
  readonly calls: readonly Call[];
  /** Sends an event of the application to the page. */
  emit(event: string, payload: unknown): void;
}

/** The bridge without an application behind it. Like the real one it carries nothing but JSON, and only what the operation takes. */
export function createFakeDesktop(answer: Answer): FakeDesktop {
  const calls: Call[] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  return {
    calls,
    async request(channel, ...args) {
      const [name, ...rest] = channel === 'account' ? args : [channel, ...args];
      const call = { name: String(name), args: asJson(rest) as readonly unknown[] };
      calls.push(call);
      try {
        if (channel === 'account') checkForm(call);
        const answered = asJson(await answer(call.name, call.args));
        if (!isTold(answered)) return answered;
        this.emit('till-updated', answered.till);
        return answered.answer;
      } catch (error) {
        // Only the message of an error crosses the bridge.
        throw new Error(error instanceof Error ? error.message : String(error));
      }
    },
    send: (name, ...args) => calls.push({ name, args: asJson(args) as readonly unknown[] }),
    on(event, listener) {
      const heard = listeners.get(event) ?? new Set();
      listeners.set(event, heard.add(listener));
      return () => heard.delete(listener);
    },
    emit(event, payload) {
      for (const listener of listeners.get(event) ?? []) listener(asJson(payload));
    },
  };
}

/** Fails for input that the application refuses without a sentence for the user: that is a fault of the page. */
function checkForm({ name, args }: Call): void {
  const row = new Map<string, { readonly input: ZodType }>(Object.entries(PAGE_OPERATIONS)).get(name);
  const { error } = row?.input.safeParse(presentArguments(args)) ?? {};
  const [issue] = error?.issues ?? [];
  // The tests' goods and customers have shorter ids than a shop's. The application refuses those with a sentence.
  if (issue && !hasChineseCharacter(issue.message)) throw new Error(INVALID_OPERATION, { cause: error });
}

interface Told {
  readonly till: TillState;
  readonly answer: unknown;
}

/** An answer that comes after a new state of the till. */
export function telling<Answer>(till: TillState, answer: Answer): Answer {
  return { till, answer } satisfies Told as unknown as Answer;
}

function isTold(answer: unknown): answer is Told {
  return typeof answer === 'object' && answer !== null && 'till' in answer;
}

function asJson(value: unknown): unknown {
  const text = JSON.stringify(value);
  return text === undefined ? undefined : JSON.parse(text);
}
