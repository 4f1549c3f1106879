import { fromAdminProduct } from '../../bills/index.ts';
import { findProduct } from '../../bills/testing/goods.ts';
import { Store } from '../../state/index.ts';
import type { Answers } from '../../testing/scene.ts';
import { connectScene } from '../../testing/show-scene.tsx';
import { TILL_STATE } from '../../testing/till.ts';
import { createInventoryModels, type InventoryModels } from '../inventory-models.ts';
import { ANSWERS } from './inventory.ts';

export interface TestInventory extends InventoryModels {
  /** Takes goods onto a form. */
  take(kind: 'check' | 'transfer', ...productIds: readonly string[]): Promise<void>;
  /** The first argument of each call of an operation. */
  calls<Input>(name: string): readonly Input[];
}

/** The models over an application that answers, without a window around them. */
export async function openInventory(
  answers: Answers = {},
  permissions: readonly string[] = ['*'],
): Promise<TestInventory> {
  const desktop = connectScene({ render: () => null, answers: { ...ANSWERS, ...answers } });
  const models = createInventoryModels(new Store(TILL_STATE), permissions);
  await models.desk.readLists();
  return Object.assign(models, {
    async take(kind: 'check' | 'transfer', ...productIds: readonly string[]) {
      for (const id of productIds) await models[kind].form.add(fromAdminProduct(findProduct(id)));
    },
    calls: <Input>(name: string) =>
      desktop.calls.filter((call) => call.name === name).map((call) => call.args[0] as Input),
  });
}
