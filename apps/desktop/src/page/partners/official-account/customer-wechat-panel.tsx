import type { WechatBinding, WechatBindingInput } from '@marwinto/shared/bridge';
import { useState } from 'react';
import { account } from '../../account.ts';
import { Button, FormPart, Notice, Toolbar } from '../../controls/index.ts';
import { Desk, useOnce, useStore } from '../../state/index.ts';

const FAILURE = '公众号绑定操作失败';

export interface CustomerWechatPanelProps {
  /** Also used as the key of the panel, because a scanned code binds to the customer that it was made for. */
  readonly customerId: string;
  /** Whether the user may bind and unbind. */
  readonly canEdit: boolean;
}

/** Binds a customer's WeChat account to the shop's official account. Nothing of it is kept on this computer. */
export function CustomerWechatPanel({ customerId, canEdit }: CustomerWechatPanelProps) {
  const [binding, setBinding] = useState<WechatBinding>();
  const desk = useOnce(() => new Desk(FAILURE));
  const { isBusy, error } = useStore(desk.store);

  async function run(action: WechatBindingInput['action']): Promise<void> {
    if (desk.isBusy) return;
    await desk.run(FAILURE, async () =>
      setBinding(await account.customerWechatBinding({ customerId, action })),
    );
  }

  return (
    <FormPart
      title="客户微信公众号"
      action={
        <Toolbar>
          <Button size="sm" disabled={isBusy} onClick={() => void run('read')}>
            查看绑定码
          </Button>
          {binding && canEdit && (
            <Button
              size="sm"
              variant={binding.bindBlocked ? 'secondary' : 'danger'}
              disabled={isBusy}
              onClick={() => void run(binding.bindBlocked ? 'reopen' : 'revoke')}
            >
              {binding.bindBlocked ? '允许重新绑定' : '解绑并停用绑定'}
            </Button>
          )}
        </Toolbar>
      }
    >
      <Notice tone="error">{error}</Notice>
      {binding && (
        <p>
          {binding.status === 'active' ? '已绑定' : '未绑定'}
          {binding.bindBlocked && ' · 已禁止重新绑定'}
        </p>
      )}
      {binding?.qrImageUrl && (
        <img src={binding.qrImageUrl} width={180} height={180} alt="客户公众号绑定二维码" />
      )}
    </FormPart>
  );
}
