import type { TillState } from '@marwinto/shared/bridge';
import { fromAdminProduct } from '../../bills/index.ts';
import { Store, type Till } from '../../state/index.ts';
import type { Answers } from '../../testing/scene.ts';
import { connectScene } from '../../testing/show-scene.tsx';
import { TILL_STATE } from '../../testing/till.ts';
import type { PurchaseKind } from '../purchase-desk.ts';
import { createPurchaseModels, type PurchaseModels } from '../purchase-models.ts';
import { ANSWERS, GOODS } from './purchases.ts';

export interface TestPurchases extends PurchaseModels {
  readonly till: Till;
  /** Takes goods onto the bill and waits for their prices. */
  take(kind: PurchaseKind, ...productIds: readonly string[]): Promise<void>;
  /** The arguments of each call of an operation. */
  calls(name: string): readonly (readonly unknown[])[];
}

/** The models over an application that answers, without a window around them. */
export async function openPurchases(
  answers: Answers = {},
  state: Partial<TillState> = {},
): Promise<TestPurchases> {
  const desktop = connectScene({ render: () => null, answers: { ...ANSWERS, ...answers } });
  const till = new Store({ ...TILL_STATE, ...state });
  const models = createPurchaseModels(till, ['*']);
  await models.desk.readLists();
  return {
    ...models,
    till,
    async take(kind, ...productIds) {
      for (const id of productIds) {
        const product = GOODS.find(({ businessId }) => businessId === id);
        if (product) await models[kind].form.add(fromAdminProduct(product, 'cost'));
      }
      await settled();
    },
    calls: (name) => desktop.calls.filter((call) => call.name === name).map((call) => call.args),
  };
}

/** Waits until all immediate answers have been taken in. */
export function settled(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve));
}
