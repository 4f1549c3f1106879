import type { WechatBinding, WechatBindingInput } from '@marwinto/shared/bridge';
import { useRef, useState } from 'react';
import { account } from '../../account.ts';
import { Button, FormPart, formatDesktopFriendlyError, Notice, Toolbar } from '../../controls/index.ts';

export interface CustomerWechatPanelProps {
  /** Also the key of the panel: whoever scans a code is bound to the customer that it was made for. */
  readonly customerId: string;
  /** The user may bind and unbind. */
  readonly canEdit: boolean;
}

/** How a customer's WeChat account is bound to the shop's official account. Nothing of it is kept on this computer. */
export function CustomerWechatPanel({ customerId, canEdit }: CustomerWechatPanelProps) {
  const [binding, setBinding] = useState<WechatBinding>();
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  const isPending = useRef(false);

  async function run(action: WechatBindingInput['action']): Promise<void> {
    if (isPending.current) return;
    isPending.current = true;
    setIsBusy(true);
    setError('');
    try {
      setBinding(await account.customerWechatBinding({ customerId, action }));
    } catch (cause) {
      setError(formatDesktopFriendlyError(cause, '公众号绑定操作失败'));
    } finally {
      isPending.current = false;
      setIsBusy(false);
    }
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
