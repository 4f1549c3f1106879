/*
 * Lays out one statement: a form with the days, the query and share buttons and the sums, and
 * below it the events in a long list, or a message where there are none. It keeps no state. The
 * day fields show what the host passes in and report edits back, while the sums and events come
 * from the statement, so the fields may name other days than the events until a query is answered.
 */
import type { PartnerStatementView } from '@marwinto/shared/bridge';
import { describeOpeningBalance } from '@marwinto/shared/finance';
import { yuanText } from '@marwinto/shared/money';
import {
  Button,
  Days,
  EmptyState,
  Figures,
  FormPart,
  LongList,
  type NamedFigure,
  PanelBody,
  Toolbar,
} from '../../controls/index.ts';
import styles from '../partners.module.css';
import { OlderFlows } from './older-flows.tsx';
import { FlowCells } from './statement-flow.tsx';

export interface PartnerStatementDetailProps {
  /** Absent until the statement is read. */
  readonly statement: PartnerStatementView | undefined;
  /** Day keys; an empty text leaves that end open. */
  readonly startDay: string;
  readonly endDay: string;
  /**
   * Disables the day fields and both buttons of the form, while the shown events stay in place.
   */
  readonly busy: boolean;
  /** Shown where there are no events, or no statement. */
  readonly emptyMessage: string;
  readonly onChangeStartDay: (day: string) => void;
  readonly onChangeEndDay: (day: string) => void;
  /**
   * Called when the form is submitted. It passes no days, so the host has to hold the edits it was
   * told of before.
   */
  readonly onQueryRange: () => void;
  /** Reads older events of a statement that comes in parts. */
  readonly onReadOlder?: () => Promise<void>;
  /** Shares a customer's statement. Absent for a supplier. */
  readonly onShareStatement?: (() => void) | undefined;
}

/** The events between the shop and one partner, with the balance before and after. */
export function PartnerStatementDetail(props: PartnerStatementDetailProps) {
  const { statement, startDay, endDay, busy, emptyMessage } = props;
  const { onChangeStartDay, onChangeEndDay, onQueryRange, onReadOlder, onShareStatement } = props;
  // The key of the list holds the partner and the days of the statement, not those of the fields.
  // Editing a field or adding older events therefore keeps the same list, while an answer for
  // another partner or period starts a new one.
  return (
    <>
      <div className={styles.fixed}>
        <FormPart onSubmit={onQueryRange}>
          <Toolbar wrap>
            <Toolbar>
              <Days
                start={startDay}
                end={endDay}
                disabled={busy}
                onChange={(start, end) => {
                  // Both ends arrive together, so each is compared with its current value and an
                  // end that stayed the same causes no call.
                  if (start !== startDay) onChangeStartDay(start);
                  if (end !== endDay) onChangeEndDay(end);
                }}
              />
              <Button size="sm" type="submit" disabled={busy}>
                查询对账单
              </Button>
            </Toolbar>
            {statement?.partnerType === 'customer' && onShareStatement && (
              <Button variant="ghost" size="sm" disabled={busy} onClick={onShareStatement}>
                复制对账单链接
              </Button>
            )}
          </Toolbar>
          {statement && <Figures items={figuresOf(statement)} />}
        </FormPart>
      </div>
      {statement && statement.flows.length > 0 ? (
        <LongList
          key={`${statement.partnerId} ${statement.startDay} ${statement.endDay}`}
          look="records"
          label={`${statement.partnerName}往来流水列表`}
          className={styles.flows}
          rowHeight={ROW_HEIGHT}
          rows={statement.flows}
          keyOf={({ id }) => id}
          end={
            statement.hasMore && onReadOlder && <OlderFlows flows={statement.flows} onRead={onReadOlder} />
          }
        >
          {(flow) => <FlowCells flow={flow} />}
        </LongList>
      ) : (
        <PanelBody>{emptyMessage && <EmptyState title={emptyMessage} />}</PanelBody>
      )}
    </>
  );
}

/** The estimated height of a bill with some goods. */
const ROW_HEIGHT = 110;

/**
 * Takes the sums as the statement gives them and adds up no events, so a search that hides events
 * leaves them unchanged. The stored value pair appears just for a statement that has such a
 * summary.
 */
function figuresOf(statement: PartnerStatementView): readonly NamedFigure[] {
  const { partnerType, openingBalance, closingBalance, storedValueSummary: stored } = statement;
  return [
    {
      label: '期初余额',
      value: yuanText(openingBalance),
      title: describeOpeningBalance(partnerType, openingBalance),
    },
    { label: '期末余额', value: yuanText(closingBalance) },
    { label: '本期增加', value: yuanText(statement.periodAccountIncrease) },
    { label: '本期减少', value: yuanText(statement.periodAccountDecrease) },
    ...(stored
      ? [
          {
            label: '储值期初 / 期末',
            value: `${yuanText(stored.openingBalance)} / ${yuanText(stored.closingBalance)}`,
          },
        ]
      : []),
  ];
}
