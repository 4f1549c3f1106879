import { use, useRef } from 'react';
import {
  Button,
  ConfirmationContext,
  FormPart,
  Gauge,
  Messages,
  PanelBody,
  PanelHeader,
  Place,
  Settle,
  Sheet,
  Toolbar,
  Total,
} from '../../controls/index.ts';
import { DeskMessages, useStore } from '../../state/index.ts';
import type { Organisation } from './organisation.ts';
import { isShopRenamed } from './organisation-state.ts';
import { useServerNote } from './use-server-note.ts';

const LONGEST_NAME = 200;

export interface ShopsPageProps {
  readonly organisation: Organisation;
  /** The shop that the user is signed in to. */
  readonly shopId: string;
}

export function ShopsPage({ organisation, shopId }: ShopsPageProps) {
  organisation.confirm = use(ConfirmationContext);
  const { record, shop: renamed } = useStore(organisation.store);
  const { isBusy } = useStore(organisation.desk.store);
  const { shops = [], staff = [], online = false, permissions } = record ?? {};
  const note = useServerNote(organisation, '联网后才能新建门店和改名');
  const canManage = online && permissions?.canManageShops === true;
  return (
    <>
      <Place label="门店管理" surface="workspace">
        <PanelHeader title="门店管理" note={note} />
        <PanelBody>
          {shops.map(({ id, name }) => (
            <FormPart
              key={id}
              title={name}
              notes={
                <>
                  {id === shopId && <p>当前门店</p>}
                  {canManage && (
                    <Toolbar>
                      <Button
                        variant="ghost"
                        size="sm"
                        disabled={isBusy || renamed?.id === id || isShopRenamed({ record, shop: renamed })}
                        onClick={() => organisation.store.set({ shop: { id, name } })}
                      >
                        改名
                      </Button>
                    </Toolbar>
                  )}
                </>
              }
            >
              <Sheet look="even" label={`${name}的员工`}>
                <tbody>
                  {staff.flatMap((member) =>
                    member.shops
                      .filter((shop) => shop.id === id)
                      .map(({ role }) => (
                        <tr key={member.id}>
                          <th scope="row">{member.name}</th>
                          <td data-kind="text">{role.name}</td>
                          <td>{member.phone}</td>
                        </tr>
                      )),
                  )}
                </tbody>
              </Sheet>
            </FormPart>
          ))}
        </PanelBody>
        <Messages>
          <DeskMessages desk={organisation.desk} status="passes" />
        </Messages>
      </Place>
      {canManage &&
        (renamed ? <RenameFoot organisation={organisation} /> : <NewShopFoot organisation={organisation} />)}
    </>
  );
}

function RenameFoot({ organisation }: Pick<ShopsPageProps, 'organisation'>) {
  const { record, shop } = useStore(organisation.store);
  const { isBusy } = useStore(organisation.desk.store);
  if (!shop) return null;
  const known = record?.shops.find(({ id }) => id === shop.id)?.name ?? '';
  return (
    <Settle
      key={shop.id}
      rows={1}
      label="门店改名"
      total={
        <Total
          size="s"
          label={known}
          action="保存门店名称"
          disabled={isBusy || !shop.name.trim() || shop.name.trim() === known}
          onClick={() => void organisation.renameShop()}
        />
      }
    >
      <Gauge label="门店名称" span="wide">
        <input
          data-kind="text"
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: the button that was pressed asks for the name.
          autoFocus
          maxLength={LONGEST_NAME}
          value={shop.name}
          onFocus={(event) => event.target.select()}
          onChange={(event) => organisation.store.set({ shop: { ...shop, name: event.target.value } })}
        />
      </Gauge>
      <Toolbar>
        <Button data-back disabled={isBusy} onClick={() => organisation.store.set({ shop: undefined })}>
          取消
        </Button>
      </Toolbar>
    </Settle>
  );
}

function NewShopFoot({ organisation }: Pick<ShopsPageProps, 'organisation'>) {
  const { newShop } = useStore(organisation.store);
  const nameField = useRef<HTMLInputElement>(null);
  const { isBusy } = useStore(organisation.desk.store);
  return (
    <Settle
      rows={1}
      label="新建门店"
      total={
        <Total
          size="s"
          label="建好后只能改名，不能删除"
          action="新建门店"
          disabled={isBusy || !newShop.trim()}
          onClick={() => {
            nameField.current?.focus();
            void organisation.createShop();
          }}
        />
      }
    >
      <Gauge label="新门店名称" span="wide">
        <input
          ref={nameField}
          data-kind="text"
          autoComplete="off"
          maxLength={LONGEST_NAME}
          value={newShop}
          onChange={(event) => organisation.store.set({ newShop: event.target.value })}
        />
      </Gauge>
    </Settle>
  );
}
