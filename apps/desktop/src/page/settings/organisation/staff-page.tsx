import { use, useRef } from 'react';
import {
  Button,
  ConfirmationContext,
  Gauge,
  LongList,
  Messages,
  PanelHeader,
  Pill,
  Place,
  Settle,
  TableHead,
  Tag,
  Toolbar,
  Total,
} from '../../controls/index.ts';
import { DeskMessages, useStore } from '../../state/index.ts';
import { isStaffChanged, NO_STAFF_DRAFT, type Staff } from './drafts.ts';
import type { Organisation } from './organisation.ts';
import styles from './posts.module.css';
import { Posts } from './posts.tsx';
import { useServerNote } from './use-server-note.ts';

const LONGEST_NAME = 50;

export interface StaffPageProps {
  readonly organisation: Organisation;
  /** The signed-in user, who must not lock herself out. */
  readonly userId: string;
}

export function StaffPage({ organisation, userId }: StaffPageProps) {
  const { record, staffId, staffDrafts } = useStore(organisation.store);
  const { staff = [], permissions, online = false } = record ?? {};
  const note = useServerNote(organisation, '联网后才能查看和修改员工');
  const canEdit = online && permissions?.canEditStaff === true;
  const canDelete = online && permissions?.canDeleteStaff === true;
  const inHand = staff.find(({ id }) => id === staffId);
  return (
    <>
      <Place label="员工管理" surface="workspace">
        <PanelHeader title="员工管理" note={note}>
          {permissions?.canViewStaff === false ? (
            <Pill>当前账号无权查看员工</Pill>
          ) : (
            online && <Pill>{`${staff.length} 人`}</Pill>
          )}
        </PanelHeader>
        <LongList<Staff>
          look="table"
          label="员工列表"
          className={styles.staff}
          head={
            <TableHead>
              <span>姓名</span>
              <span>手机号</span>
              <span>角色和门店</span>
            </TableHead>
          }
          rows={staff}
          keyOf={({ id }) => id}
          chosen={staffId}
          onChoose={canEdit || canDelete ? ({ id }) => organisation.openStaff(id) : undefined}
          detailsOf={(row) =>
            row.id !== userId && (
              <StaffDetails organisation={organisation} staff={row} canEdit={canEdit} canDelete={canDelete} />
            )
          }
        >
          {(row) => (
            <>
              <b>
                {row.name} {row.id === userId && <Tag>本人</Tag>}
                {row.status === 'disabled' && <Tag>已停用</Tag>}
                {isStaffChanged(row, staffDrafts[row.id] ?? NO_STAFF_DRAFT) && (
                  <Tag tone="warning">未保存</Tag>
                )}
              </b>
              <span>{row.phone}</span>
              {(row.id !== staffId || row.id === userId) && <PostTexts staff={row} />}
            </>
          )}
        </LongList>
        <Messages>
          <DeskMessages desk={organisation.desk} status="passes" />
        </Messages>
      </Place>
      {inHand && canEdit ? (
        <StaffFoot organisation={organisation} staff={inHand} />
      ) : (
        online && permissions?.canCreateStaff && <NewStaffFoot organisation={organisation} />
      )}
    </>
  );
}

/** Names each role of a member once, with the shops in which she has it. */
function PostTexts({ staff: { shops } }: { readonly staff: Staff }) {
  const roles = new Map(shops.map(({ role }) => [role.id, role.name]));
  return (
    <span className={styles.post}>
      {[...roles].map(([id, name]) => (
        <span key={id}>
          <b>{name}</b>
          {shops
            .filter(({ role }) => role.id === id)
            .map((shop) => shop.name)
            .join('、')}
        </span>
      ))}
    </span>
  );
}

interface StaffProps {
  readonly organisation: Organisation;
  readonly staff: Staff;
}

interface StaffDetailsProps extends StaffProps {
  readonly canEdit: boolean;
  readonly canDelete: boolean;
}

function StaffDetails({ organisation, staff, canEdit, canDelete }: StaffDetailsProps) {
  const { isBusy } = useStore(organisation.desk.store);
  organisation.confirm = use(ConfirmationContext);
  return (
    <>
      <Posts organisation={organisation} staff={staff} disabled={isBusy || !canEdit} />
      {canDelete && (
        <Toolbar>
          <Button
            variant="danger"
            size="sm"
            disabled={isBusy}
            onClick={() => void organisation.deleteStaff(staff)}
          >
            删除员工
          </Button>
        </Toolbar>
      )}
    </>
  );
}

function StaffFoot({ organisation, staff }: StaffProps) {
  const { id, name } = staff;
  const { staffDrafts } = useStore(organisation.store);
  const { isBusy } = useStore(organisation.desk.store);
  const draft = staffDrafts[id] ?? NO_STAFF_DRAFT;
  const isChanged = isStaffChanged(staff, draft);
  return (
    <Settle
      rows={1}
      label="保存"
      total={
        <Total
          size="s"
          label={isChanged ? `${name} · 有修改未保存` : name}
          action="保存员工"
          disabled={isBusy || !isChanged}
          onClick={() => void organisation.saveStaff(id)}
        />
      }
    >
      <Gauge label="姓名" span="wide">
        <input
          data-kind="text"
          autoComplete="off"
          maxLength={LONGEST_NAME}
          value={draft.name ?? name}
          onChange={(event) => organisation.changeStaff(id, { name: event.target.value })}
        />
      </Gauge>
      <Toolbar>
        <Button data-back disabled={isBusy} onClick={() => organisation.leaveStaff(id)}>
          取消
        </Button>
      </Toolbar>
    </Settle>
  );
}

function NewStaffFoot({ organisation }: Pick<StaffProps, 'organisation'>) {
  const { record, newStaff } = useStore(organisation.store);
  const { isBusy } = useStore(organisation.desk.store);
  const { shop, role } = organisation.newPost();
  const { name, phone } = newStaff;
  const nameField = useRef<HTMLInputElement>(null);
  const change = (changes: Partial<typeof newStaff>) =>
    organisation.store.set({ newStaff: { ...newStaff, ...changes } });
  return (
    <Settle
      rows={1}
      label="添加员工"
      total={
        <Total
          size="s"
          label={role ? `${role.name} · ${role.permissions.length} 项权限` : '还没有角色'}
          action="添加员工"
          disabled={isBusy || !shop || !role || !name.trim() || !phone.trim()}
          onClick={() => {
            void organisation.addStaff();
            nameField.current?.focus();
          }}
        />
      }
    >
      <Gauge label="新员工姓名">
        <input
          ref={nameField}
          data-kind="text"
          autoComplete="off"
          maxLength={LONGEST_NAME}
          value={name}
          onChange={(event) => change({ name: event.target.value })}
        />
      </Gauge>
      <Gauge label="手机号">
        <input
          data-kind="text"
          inputMode="tel"
          autoComplete="off"
          value={phone}
          onChange={(event) => change({ phone: event.target.value })}
        />
      </Gauge>
      <Gauge label="门店">
        <select
          data-kind="text"
          value={shop?.id}
          onChange={(event) => change({ shopId: event.target.value })}
        >
          {record?.shops.map((each) => (
            <option key={each.id} value={each.id}>
              {each.name}
            </option>
          ))}
        </select>
      </Gauge>
      <Gauge label="角色">
        <select
          data-kind="text"
          value={role?.id}
          onChange={(event) => change({ roleId: event.target.value })}
        >
          {record?.roles.map((each) => (
            <option key={each.id} value={each.id}>
              {each.name}
            </option>
          ))}
        </select>
      </Gauge>
    </Settle>
  );
}
