import { generateId, type Model } from '@marwinto/object-store';
import type { EventFields, VersionData } from './event-fields.ts';
import type { DocumentVersion, EventStore } from './event-store.ts';

/** The last versions of a cancelled document's lines. `parent` names the cancelled version of the document. */
export function prepareCancelledLines<Line extends DocumentVersion, Field extends keyof Line>(
  events: EventFields<Line, Field>,
  eventStore: EventStore,
  lines: readonly Line[],
  parent: { readonly [Name in Field]?: Line[Name] },
): { readonly cancelOps: Model[]; readonly deactivateOps: Model[] } {
  const versions = lines.map((line) => ({
    ...events.snapshot(line),
    ...parent,
    sequence: line.sequence + 1,
    eventType: 'cancelled',
    isLatest: true,
    eventId: generateId(),
    prevEventId: line.eventId,
  }));
  return {
    cancelOps: events.prepareEvents(eventStore, versions as unknown as VersionData<Line, Field>[]),
    deactivateOps: eventStore.prepareDeactivateOps(lines),
  };
}

/** A version without its predecessor's event id would belong to no chain. */
export function assertLinesHaveEventIds(
  lines: readonly DocumentVersion[],
  service: string,
  table: string,
): void {
  if (lines.every(({ eventId }) => eventId)) return;
  throw new Error(`[${service}] ${table} cancel requires detail eventId`);
}
