import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { use, useState } from 'react';
import { account } from '../account.ts';
import {
  Button,
  ConfirmationContext,
  Field,
  Fields,
  FormPart,
  PanelBody,
  PanelHeader,
} from '../controls/index.ts';
import { type Desk, useStore } from '../state/index.ts';
import { mayLeaveShop } from '../workspaces/index.ts';

export interface AccountSectionProps {
  readonly session: SessionSnapshot;
  readonly desk: Desk;
  readonly onAccountUpdated: (session: SessionSnapshot, notice?: string) => void;
}

/** Shows who is signed in and in which shop, and switches to another shop. */
export function AccountSection({ session, desk, onAccountUpdated }: AccountSectionProps) {
  const confirm = use(ConfirmationContext);
  const { isBusy } = useStore(desk.store);
  const { name, isSuperAdmin, shop, shopId, shops } = session;
  const [target, setTarget] = useState(shopId);

  async function switchShop(): Promise<void> {
    if (!target || target === shopId || desk.isBusy) return;
    await desk.run('切换门店失败', async () => {
      if (!(await mayLeaveShop(confirm, { title: '切换门店？', confirmLabel: '仍要切换' }))) return;
      const next = await account.switchShop(target);
      onAccountUpdated(next, `已切换当前门店为 ${next.shop ?? ''}`);
    });
  }

  return (
    <>
      <PanelHeader title="账号与门店" />
      <PanelBody>
        <FormPart title="账号">
          <p>
            <b>{name}</b>
          </p>
          {isSuperAdmin && <p>超级管理员</p>}
        </FormPart>
        <FormPart
          title="门店"
          onSubmit={() => void switchShop()}
          action={
            <Button
              type="submit"
              size="sm"
              variant={target === shopId ? 'secondary' : 'primary'}
              disabled={isBusy || target === shopId}
            >
              切换门店
            </Button>
          }
        >
          <p>
            当前在<b>{shop}</b>
          </p>
          <Fields>
            <Field size="m" label="切换到">
              <select disabled={isBusy} value={target} onChange={(event) => setTarget(event.target.value)}>
                {shops.map(({ id, name: shopName }) => (
                  <option key={id} value={id}>
                    {shopName}
                  </option>
                ))}
              </select>
            </Field>
          </Fields>
        </FormPart>
      </PanelBody>
    </>
  );
}
