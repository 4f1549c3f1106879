import type { Invitation } from '@marwinto/shared/bridge';
import { formatMoment } from '@marwinto/shared/calendar';
import { useEffect } from 'react';
import {
  Button,
  Field,
  Fields,
  FormPart,
  PanelBody,
  PanelHeader,
  Sheet,
  Toolbar,
} from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { AccountServicesModel } from './account-services.ts';
import { describeOperation, LOG_MODULES } from './log-texts.ts';

export interface AccountServicesPanelProps {
  readonly model: AccountServicesModel;
  /** Only a super admin may read the log of changes. */
  readonly isSuperAdmin: boolean;
}

/** The invitations for the account, and the log of changes. */
export function AccountServicesPanel({ model, isSuperAdmin }: AccountServicesPanelProps) {
  const { services } = useStore(model.store);
  const { isBusy } = useStore(model.desk.store);

  useEffect(() => {
    void model.read();
    if (isSuperAdmin) void model.readOperators();
  }, [model, isSuperAdmin]);

  return (
    <>
      <PanelHeader
        title="账号服务与团队邀请"
        actions={
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void model.read()}>
            刷新
          </Button>
        }
        note={
          services &&
          `微信公众号：${services.wechat.available ? '可用' : '暂不可用'} · 待处理邀请 ${services.status.pendingInvitationsCount}`
        }
      />
      <PanelBody>
        {services && (
          <FormPart title="团队邀请">
            {services.invitations.length === 0 && <p>暂无待处理团队邀请</p>}
            {services.invitations.map((invitation) => (
              <InvitationBlock key={invitation.id} model={model} invitation={invitation} disabled={isBusy} />
            ))}
          </FormPart>
        )}
        {isSuperAdmin && <OperationLogs model={model} />}
      </PanelBody>
    </>
  );
}

interface InvitationBlockProps {
  readonly model: AccountServicesModel;
  readonly invitation: Invitation;
  readonly disabled: boolean;
}

function InvitationBlock({ model, invitation, disabled }: InvitationBlockProps) {
  const { tenantName, inviterName, shopRoles } = invitation;
  const posts = shopRoles.map(({ shopName, roleName }) => `${shopName}（${roleName}）`).join('、');
  return (
    <>
      <p>
        <b>{tenantName}</b>
      </p>
      <p>{`${inviterName} 邀请你加入 ${posts}`}</p>
      <p>接受后将退出当前账号，请重新登录加入商户。</p>
      <Toolbar>
        <Button size="sm" disabled={disabled} onClick={() => void model.respond(invitation, false)}>
          拒绝邀请
        </Button>
        <Button
          variant="danger"
          size="sm"
          disabled={disabled}
          confirmation={{
            title: `加入「${tenantName}」？`,
            description: '接受后将离开现在的店铺，其中的商品、单据和账款以后都无法打开。',
            confirmLabel: '确认离开并加入',
          }}
          onClick={() => void model.respond(invitation, true)}
        >
          接受邀请并重新登录
        </Button>
      </Toolbar>
    </>
  );
}

function OperationLogs({ model }: Pick<AccountServicesPanelProps, 'model'>) {
  const { operators, module, userId, entries } = useStore(model.store);
  const { isBusy } = useStore(model.desk.store);
  return (
    <FormPart title="操作审计日志" notes={<p>最近 100 条</p>} onSubmit={() => void model.queryLogs()}>
      <Fields>
        <Field label="业务模块">
          <select value={module} onChange={(event) => model.store.set({ module: event.target.value })}>
            <option value="">全部模块</option>
            {Object.entries(LOG_MODULES).map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </select>
        </Field>
        <Field label="操作人">
          <select value={userId} onChange={(event) => model.store.set({ userId: event.target.value })}>
            <option value="">全部员工</option>
            {operators.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </select>
        </Field>
        <Button type="submit" data-size="s" disabled={isBusy}>
          查询日志
        </Button>
      </Fields>
      {entries.length === 0 ? (
        <p>暂无日志，查询后展示最近 100 条记录</p>
      ) : (
        <Sheet label="操作日志">
          <thead>
            <tr>
              <th>操作</th>
              <th data-kind="text">对象</th>
              <th data-kind="text">操作人</th>
              <th>时间</th>
            </tr>
          </thead>
          <tbody>
            {entries.map((entry) => (
              <tr key={entry.id}>
                <th scope="row">{describeOperation(entry)}</th>
                <td data-kind="text">{entry.resourceName ?? `${entry.resourceType} ${entry.resourceId}`}</td>
                <td data-kind="text">{entry.userName ?? entry.userId}</td>
                <td>
                  <time dateTime={entry.operatedAt}>{formatMoment(entry.operatedAt)}</time>
                </td>
              </tr>
            ))}
          </tbody>
        </Sheet>
      )}
    </FormPart>
  );
}
