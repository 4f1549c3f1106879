import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { namedAmountText, phoneTextOf, standingOf } from '../../bills/index.ts';
import {
  Button,
  Choice,
  confirmDelete,
  focusSoon,
  Messages,
  Money,
  PanelBody,
  PanelHeader,
  PanelTabs,
  Pill,
  Place,
} from '../../controls/index.ts';
import { keepKeysUntil } from '../../keys/index.ts';
import { DeskMessages, type Till, useOnce, useStore } from '../../state/index.ts';
import { PointsForm } from '../balances/customer-points.ts';
import { OpeningBalanceForm } from '../balances/opening-balance.ts';
import { OpeningBalancePart } from '../balances/opening-balance-part.tsx';
import { PointsPart } from '../balances/points-part.tsx';
import { CustomerWechatPanel } from '../official-account/customer-wechat-panel.tsx';
import styles from '../partners.module.css';
import { PartnerReconciliation } from '../reconciliation/partner-reconciliation.tsx';
import type { PartnerRights } from '../rights.ts';
import { OpenBillsDialog } from '../statements/open-bills-dialog.tsx';
import { PartnerStatement } from '../statements/partner-statement.tsx';
import type { PartnerArchive, PartnerTab } from './partner-archive.ts';
import { PartnerForm } from './partner-form.tsx';
import { ProductRanking } from './product-ranking.tsx';

export interface PartnerDetailProps {
  readonly archive: PartnerArchive;
  /** The partner's id is the key, so that nothing that was read or typed is shown for another one. */
  readonly partner: AdminPartnerItem;
  readonly rights: PartnerRights;
  readonly isRetail: boolean;
  readonly arePointsVisible: boolean;
  readonly till: Till;
}

const TABS: readonly { readonly value: PartnerTab; readonly label: string }[] = [
  { value: 'info', label: '资料' },
  { value: 'statement', label: '往来对账' },
  { value: 'ranking', label: '拿货排行' },
];

/** The chosen partner: contacts, statement and most traded products. */
export function PartnerDetail(props: PartnerDetailProps) {
  const { archive, partner, rights, isRetail, arePointsVisible, till } = props;
  const { desk, noun, store } = archive;
  const view = useStore(store, (state) => state.view);
  const revision = useStore(store, (state) => state.revision);
  const { isBusy } = useStore(desk.store);
  const nameField = useRef<HTMLInputElement>(null);
  const openingField = useRef<HTMLInputElement>(null);
  const parts = useOnce(() => ({
    opening: new OpeningBalanceForm(partner),
    points: new PointsForm(partner.id),
  }));
  const isOpen = useRef(false);
  const { id, partnerType, name, address, isDefaultWalkIn, isDeleted = false } = partner;
  const isCustomer = partnerType === 'customer';
  const isNamedCustomer = isCustomer && !isDefaultWalkIn;
  const { besides } = standingOf(partner, isRetail);
  const isFixed = isDefaultWalkIn || isDeleted;
  const canEdit = rights.canEdit && !isFixed;
  const action = { variant: 'ghost', size: 'sm', disabled: isBusy || isFixed } as const;

  useLayoutEffect(() => archive.include(parts), [archive, parts]);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  /** Whoever has gone on meanwhile no longer sees the form that says it. */
  function tellFailure(work: string, error: string): void {
    const subject = `${name}${work}`;
    if (error && !isOpen.current) desk.tellOutcome(subject, { warning: `${subject}：${error}` }, '');
  }

  async function correctOpening(): Promise<void> {
    await parts.opening.open();
    // The keys that are kept until then are for the field, once it is drawn.
    await new Promise((resolve) => setTimeout(resolve));
    openingField.current?.focus();
  }

  function edit(): void {
    if (view !== 'info') archive.show('info');
    focusSoon(nameField);
  }

  return (
    <Place label={name} surface="workspace" className={styles.detail}>
      <PanelHeader
        title={name}
        actions={
          rights.canEdit && (
            <>
              {view === 'info' && (
                <Button {...action} onClick={() => keepKeysUntil(correctOpening())}>
                  调整期初余额
                </Button>
              )}
              <Button {...action} onClick={edit}>
                编辑资料
              </Button>
              {!isFixed && (
                <Button
                  {...action}
                  variant="danger"
                  confirmation={confirmDelete(`${noun}「${name}」`, '历史单据会保留。')}
                  onClick={() => void archive.delete(partner)}
                >
                  删除
                </Button>
              )}
            </>
          )
        }
        note={[phoneTextOf(partner), address, besides && namedAmountText(besides)]
          .filter(Boolean)
          .join(' · ')}
      />
      <PanelTabs>
        <Choice
          look="tabs"
          label={noun}
          options={TABS}
          value={view as PartnerTab}
          onChange={(tab) => archive.show(tab)}
        />
        <Standing partner={partner} isRetail={isRetail} canOpen={rights.canSettle} />
      </PanelTabs>
      {/* Hidden and not removed, so that what was typed there stays. */}
      <PanelBody hidden={view !== 'info'}>
        {!isDefaultWalkIn && (
          <PartnerForm archive={archive} partner={partner} canEdit={canEdit} nameField={nameField} />
        )}
        <OpeningBalancePart
          form={parts.opening}
          field={openingField}
          onAdjusted={() => {
            // An error may say that the opening balance keeps the partner from being deleted.
            desk.store.set({ error: '', status: `${name}期初余额已调整并重述历史账款` });
            void archive.readAgain();
          }}
          onFailed={(error) => tellFailure('调整期初余额', error)}
        />
        {arePointsVisible && isNamedCustomer && (
          <PointsPart
            form={parts.points}
            canAdjust={rights.canAdjustPoints && !isDeleted}
            till={till}
            revision={revision}
            onFailed={(error) => tellFailure('调整积分', error)}
          />
        )}
        {!(isRetail && isCustomer) && <PartnerReconciliation partnerType={partnerType} partnerId={id} />}
        {isNamedCustomer && <CustomerWechatPanel customerId={id} canEdit={canEdit} />}
      </PanelBody>
      {view === 'statement' && <PartnerStatement archive={archive} partner={partner} />}
      {view === 'ranking' && <ProductRanking archive={archive} partner={partner} />}
      <Messages>
        <DeskMessages desk={desk} status="passes" />
      </Messages>
    </Place>
  );
}

interface StandingProps {
  readonly partner: AdminPartnerItem;
  readonly isRetail: boolean;
  readonly canOpen: boolean;
}

/** The balance with the partner, and the open bills behind it. */
function Standing({ partner, isRetail, canOpen }: StandingProps) {
  const [isOpen, setIsOpen] = useState(false);
  const { caption, amount } = standingOf(partner, isRetail);
  const figure = (
    <>
      {caption} <Money amount={amount} />
    </>
  );
  if (!canOpen || isRetail) return <Pill>{figure}</Pill>;
  return (
    <>
      <button
        type="button"
        className={styles.balance}
        title="查看未结单据"
        aria-haspopup="dialog"
        onClick={() => setIsOpen(true)}
      >
        {figure}
      </button>
      {isOpen && <OpenBillsDialog partner={partner} onClose={() => setIsOpen(false)} />}
    </>
  );
}
