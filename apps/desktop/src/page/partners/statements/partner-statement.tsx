/*
 * Joins the statement report of an archive to the detail view. Edits go into the filter of the
 * report straight away, but the shown statement changes only with an answer, and viewOf hides one
 * that belongs to another partner.
 */
import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { useDelayed, useStore } from '../../state/index.ts';
import type { PartnerArchive } from '../workspace/partner-archive.ts';
import { PartnerStatementDetail } from './partner-statement-detail.tsx';
import { readOlderFlows } from './read-statement.ts';
import { shareStatement } from './share-statement.ts';

export interface PartnerStatementProps {
  readonly archive: PartnerArchive;
  readonly partner: AdminPartnerItem;
}

/** The statement of the partner in hand. */
export function PartnerStatement({ archive, partner }: PartnerStatementProps) {
  const { desk, partnerType, statement } = archive;
  const { filter, isReading, error } = useStore(statement.store);
  const { isBusy, isSharing } = useStore(desk.store);
  const isSlow = useDelayed(isReading);
  // A statement of other days is hidden while the new one takes long.
  const view = isSlow ? undefined : statement.viewOf({ partnerType, partnerId: partner.id });
  // The message is chosen in order: a statement without events says so, then comes an error, then
  // the note about a slow reading. A reading that isn't slow yet leaves it empty, so nothing
  // flashes up.
  return (
    <PartnerStatementDetail
      {...filter}
      statement={view}
      busy={isBusy || isSharing}
      emptyMessage={view ? '这段时间没有往来' : error || (isSlow ? '正在读取对账单…' : '')}
      onChangeStartDay={(startDay) => statement.change({ startDay })}
      onChangeEndDay={(endDay) => statement.change({ endDay })}
      onQueryRange={() => void archive.readStatement(partner)}
      onReadOlder={() => statement.extend(readOlderFlows)}
      onShareStatement={() => view && void shareStatement(desk.reporters, view)}
    />
  );
}
