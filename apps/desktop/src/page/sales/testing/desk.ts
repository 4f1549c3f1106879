import type { CounterLists, PendingRetailCheckout, TillState } from '@marwinto/shared/bridge';
import { isRetailBlockingErrorMessage } from '@marwinto/shared/retail';
import { onAccountEvent } from '../../account.ts';
import { fromAdminProduct } from '../../bills/index.ts';
import { findProduct } from '../../bills/testing/goods.ts';
import { Store, type Till } from '../../state/index.ts';
import type { FakeDesktop } from '../../testing/fake-desktop.ts';
import type { Answers } from '../../testing/scene.ts';
import { connectScene } from '../../testing/show-scene.tsx';
import { TILL_STATE } from '../../testing/till.ts';
import { createSalesModels, type SalesModels } from '../sales-models.ts';
import { LISTS, TILL } from './till.ts';

export interface TestDesk extends SalesModels {
  readonly desktop: FakeDesktop;
  /** Takes products onto the bill and waits for their prices. */
  take(...productIds: readonly string[]): Promise<void>;
  /** How often each of some operations was asked for, with its arguments. */
  calls(name: string): readonly (readonly unknown[])[];
}

/** The counter's models over a till that answers, without a window around them. */
export function openDesk(
  answers: Answers = {},
  state: Partial<TillState> = {},
  lists: Partial<CounterLists> = {},
): TestDesk {
  const till = new Store({ ...TILL_STATE, ...state });
  const desktop = connectScene({ render: () => null, answers: { ...TILL, ...listPending(answers, till) } });
  onAccountEvent('till-updated', (news) => till.replace(news));
  const models = createSalesModels(till, () => ['*']);
  models.desk.counter.set({ ...LISTS, ...lists });
  return {
    ...models,
    desktop,
    async take(...productIds) {
      for (const id of productIds)
        await models.checkout.handleAddPosProduct(fromAdminProduct(findProduct(id)));
      await settled();
    },
    calls: (name) => desktop.calls.filter((call) => call.name === name).map((call) => call.args),
  };
}

/** Lists the trades whose outcome the till doesn't know. */
function listPending(answers: Answers, till: Till): Answers {
  const pending = new Map<string, PendingRetailCheckout>();
  const noting =
    <Input extends { readonly requestId?: string; readonly clientRequestId?: string }, Booked>(
      book: (input: Input) => Promise<Booked>,
    ) =>
    async (input: Input): Promise<Booked> => {
      const id = input.requestId ?? input.clientRequestId ?? '';
      pending.delete(id);
      try {
        return await book(input);
      } catch (cause) {
        const isPending = cause instanceof Error && isRetailBlockingErrorMessage(cause.message);
        if (isPending) pending.set(id, { operationId: id, table: '', clientRequestId: id, confirmed: false });
        throw cause;
      }
    };
  const { submit, createSalesExchange } = answers;
  return {
    readTill: async () => ({ ...till.get(), pendingRetailList: [...pending.values()] }),
    ...answers,
    ...(submit && { submit: noting(submit) }),
    ...(createSalesExchange && { createSalesExchange: noting(createSalesExchange) }),
  };
}

/** Waits until all immediate answers have been taken in. */
export function settled(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve));
}

/** An answer that comes when the test says so. */
export function later<Value>(): {
  readonly promise: Promise<Value>;
  readonly resolve: (value: Value) => void;
  readonly reject: (cause: Error) => void;
} {
  return Promise.withResolvers<Value>();
}
