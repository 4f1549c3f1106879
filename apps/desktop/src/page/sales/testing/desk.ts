import type { CatalogView } from '@marwinto/shared/bridge';
import { connectPage } from '../../desktop.ts';
import { createFakeDesktop, type FakeDesktop } from '../../testing/fake-desktop.ts';
import type { Answers } from '../../testing/scene.ts';
import { fromAdminProduct } from '../bill-lines/index.ts';
import { createSalesModels, DEFAULT_SCANNER, type SalesModels } from '../counter/sales-models.ts';
import { findProduct } from './goods.ts';
import { TILL, VIEW } from './till.ts';

export interface TestDesk extends SalesModels {
  readonly desktop: FakeDesktop;
  /** Takes products onto the bill and waits for their prices. */
  take(...productIds: readonly string[]): Promise<void>;
  /** How often each of some operations was asked for, with its arguments. */
  calls(name: string): readonly (readonly unknown[])[];
}

/** The counter's models over a till that answers, without a window around them. */
export function openDesk(answers: Answers = {}, view: Partial<CatalogView> = {}): TestDesk {
  const all: Readonly<Record<string, unknown>> = { ...TILL, ...answers };
  const desktop = createFakeDesktop(async (name, args) => {
    const answer = all[name];
    if (typeof answer !== 'function') throw new Error(`Nothing answers "${name}"`);
    return await answer(...args);
  });
  connectPage(desktop);
  const models = createSalesModels({ ...VIEW, ...view }, ['*'], () => DEFAULT_SCANNER);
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

/** Lets everything that answers at once come through. */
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
