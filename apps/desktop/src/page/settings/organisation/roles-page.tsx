import { use } from 'react';
import {
  Button,
  Check,
  Choice,
  ConfirmationContext,
  classNames,
  EmptyState,
  Gauge,
  GaugeReading,
  Messages,
  Notice,
  PanelBody,
  PanelHeader,
  PanelTabs,
  Pill,
  Place,
  Settle,
  Tag,
  Total,
} from '../../controls/index.ts';
import { DeskMessages, useStore } from '../../state/index.ts';
import {
  countRoleChanges,
  EMPTY_ROLE,
  NEW_ROLE,
  NO_ROLE_DRAFT,
  type Role,
  resolvePermissions,
} from './drafts.ts';
import type { Organisation } from './organisation.ts';
import { isRoleDraftChanged } from './organisation-state.ts';
import { flattenPermissionTree, groupByRoot, tickPermission } from './permission-groups.ts';
import styles from './rights.module.css';
import { useServerNote } from './use-server-note.ts';

const SELLING = 'sales.create';
const PRINTING = 'settings.print.view';

/** The rights of each role. A role of the system can't be changed. */
export function RolesPage({ organisation }: { readonly organisation: Organisation }) {
  organisation.confirm = use(ConfirmationContext);
  const state = useStore(organisation.store);
  const { record, roleId } = state;
  const { isBusy } = useStore(organisation.desk.store);
  const { roles = [], online = false, permissions } = record ?? {};
  const note = useServerNote(organisation, '联网后才能查看和修改角色');
  const shown = roleId === NEW_ROLE ? EMPTY_ROLE : (roles.find(({ id }) => id === roleId) ?? roles[0]);
  const holders = shown ? organisation.listHolders(shown.id).map(({ name }) => name) : [];
  const isNew = shown?.id === NEW_ROLE;
  const mayChange = isNew ? permissions?.canCreateRole : permissions?.canEditRole;
  const showsNew = isNew || isRoleDraftChanged(state, NEW_ROLE);
  const tabs = showsNew ? [...roles, { ...EMPTY_ROLE, name: '新角色' }] : roles;
  const isOpen = online && mayChange === true && shown?.isSystem === false;
  return (
    <>
      <Place label="角色与权限" surface="workspace">
        <PanelHeader
          title="角色与权限"
          note={note}
          actions={
            <>
              {isOpen && shown && (
                <Button
                  variant="ghost"
                  size="sm"
                  disabled={isBusy || !(isNew || isRoleDraftChanged(state, shown.id))}
                  onClick={() =>
                    isNew ? organisation.leaveRole(NEW_ROLE) : organisation.dropRoleDraft(shown.id)
                  }
                >
                  {isNew ? '取消新建' : '放弃修改'}
                </Button>
              )}
              {online && permissions?.canDeleteRole && shown && !isNew && !shown.isSystem && (
                <Button
                  variant="danger"
                  size="sm"
                  disabled={isBusy || holders.length > 0}
                  title={holders.length > 0 ? `还有员工是${shown.name}` : undefined}
                  onClick={() => void organisation.deleteRole(shown)}
                >
                  删除角色
                </Button>
              )}
              {online && permissions?.canCreateRole && (
                <Button
                  variant="ghost"
                  size="sm"
                  disabled={isBusy || isNew}
                  onClick={() => organisation.openRole(NEW_ROLE)}
                >
                  新建角色
                </Button>
              )}
            </>
          }
        />
        {shown ? (
          <>
            <PanelTabs>
              <Choice
                look="tabs"
                label="角色"
                options={tabs.map(({ id, name }) => ({
                  value: id,
                  label: (
                    <span>
                      {name} {isRoleDraftChanged(state, id) && <Tag tone="warning">未保存</Tag>}
                    </span>
                  ),
                }))}
                value={shown.id}
                onChange={(id) => organisation.openRole(id)}
              />
              <Pill>
                {[shown.isSystem && '系统角色，不能修改', holders.length > 0 && `${holders.length} 人在用`]
                  .filter(Boolean)
                  .join(' · ')}
              </Pill>
            </PanelTabs>
            <Rights organisation={organisation} role={shown} disabled={!isOpen || isBusy} />
          </>
        ) : (
          <PanelBody>
            {permissions?.canViewRoles === false && <EmptyState title="当前账号无权查看角色" />}
          </PanelBody>
        )}
        <Messages>
          {isOpen && shown && <PrintingHint organisation={organisation} role={shown} />}
          <DeskMessages desk={organisation.desk} status="passes" />
        </Messages>
      </Place>
      {isOpen && shown && <RoleFoot key={shown.id} organisation={organisation} role={shown} />}
    </>
  );
}

interface RoleProps {
  readonly organisation: Organisation;
  readonly role: Role;
}

function Rights({ organisation, role, disabled }: RoleProps & { readonly disabled: boolean }) {
  const { record, roleDrafts } = useStore(organisation.store);
  const draft = roleDrafts[role.id] ?? NO_ROLE_DRAFT;
  const granted = new Set(resolvePermissions(role, draft));
  return (
    <PanelBody className={classNames(styles.rights)}>
      {groupByRoot(record?.permissionTree ?? {}).map(({ title, groups }) => (
        <section key={title} aria-label={title}>
          <h3>{title}</h3>
          <div>
            {groups.map(({ groupKey, entries }) => (
              <ul key={groupKey}>
                {entries.map(({ code: ownCode, label }) => {
                  const code = `${groupKey}.${ownCode}`;
                  const isGranted = granted.has(code);
                  const isChanged = isGranted !== role.permissions.includes(code);
                  return (
                    <li key={code}>
                      <Check
                        tone={isChanged && role.id !== NEW_ROLE ? 'pending' : undefined}
                        checked={isGranted}
                        disabled={disabled}
                        onChange={(isTicked) =>
                          organisation.changeRole(role.id, {
                            rights: { ...draft.rights, ...tickPermission(code, isTicked) },
                          })
                        }
                      >
                        {label}
                      </Check>
                    </li>
                  );
                })}
              </ul>
            ))}
          </div>
        </section>
      ))}
    </PanelBody>
  );
}

/** The right to print stands far from the right to sell, and nobody misses it before the first customer waits. */
function PrintingHint({ organisation, role }: RoleProps) {
  const { roleDrafts } = useStore(organisation.store);
  const draft = roleDrafts[role.id] ?? NO_ROLE_DRAFT;
  const isMissed = draft.rights[SELLING] && !resolvePermissions(role, draft).includes(PRINTING);
  if (!isMissed) return null;
  return (
    <Notice tone="warning">
      <p>能开单，但不能打印小票</p>
      <Button
        size="xs"
        onClick={() => organisation.changeRole(role.id, { rights: { ...draft.rights, [PRINTING]: true } })}
      >
        勾上「打印单据」
      </Button>
    </Notice>
  );
}

function RoleFoot({ organisation, role }: RoleProps) {
  const { record, roleDrafts } = useStore(organisation.store);
  const { isBusy } = useStore(organisation.desk.store);
  const draft = roleDrafts[role.id] ?? NO_ROLE_DRAFT;
  const { name = role.name, description = role.description ?? '' } = draft;
  const isNew = role.id === NEW_ROLE;
  const changes = countRoleChanges(role, draft);
  const granted = resolvePermissions(role, draft).length;
  const all = flattenPermissionTree(record?.permissionTree ?? {}).flatMap(({ entries }) => entries).length;
  const isComplete = name.trim() !== '' && granted > 0;
  return (
    <Settle
      rows={1}
      label="保存"
      total={
        <Total
          size="s"
          label={
            isComplete
              ? isNew
                ? `${granted} 项权限`
                : `${changes} 项修改未保存`
              : '填好名称，至少勾一项权限'
          }
          action={isNew ? '新建角色' : '保存角色权限'}
          disabled={isBusy || changes === 0 || !isComplete}
          onClick={() => void organisation.saveRole(role.id)}
        />
      }
    >
      <Gauge label="角色名称">
        <input
          data-kind="text"
          // biome-ignore lint/a11y/noAutofocus: the button that was pressed asks for the name.
          autoFocus={isNew}
          autoComplete="off"
          value={name}
          onChange={(event) => organisation.changeRole(role.id, { name: event.target.value })}
        />
      </Gauge>
      <Gauge label="说明" span="wide">
        <input
          data-kind="text"
          autoComplete="off"
          value={description}
          onChange={(event) => organisation.changeRole(role.id, { description: event.target.value })}
        />
      </Gauge>
      <GaugeReading label="权限">
        {granted}
        <small> / {all}</small>
      </GaugeReading>
    </Settle>
  );
}
