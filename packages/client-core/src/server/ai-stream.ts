/*
 * Turns the text of a streamed answer, which may be cut anywhere, into checked events and
 * warnings. Chunks collect in a buffer until a line is complete; the line then loses its prefix,
 * is parsed as JSON and is checked field by field. What fails a check becomes a warning in the
 * same batch, so the lines after it are still read. The caller has to flush at the end, or an
 * unfinished last line goes unreported.
 */
import { isSalesResolveToolInput } from '@marwinto/shared/ai-sales';
import type { AiClientAction, AiStreamEvent } from '@marwinto/shared/bridge';
import { type CardInteractionMode, isScreenAgentAction } from '@marwinto/shared/screen-agent';

export type { AiClientAction, AiStreamEvent };

type Fields = Readonly<Record<string, unknown>>;

export type AiStreamWarning = 'non_data_line_ignored' | 'invalid_event' | 'incomplete_sse_line';

export interface AiStreamBatch {
  readonly events: AiStreamEvent[];
  readonly warnings: AiStreamWarning[];
}

const DATA_PREFIX = 'data:';

/** Reads the text of one streamed answer as it arrives. An unreadable line is skipped. */
export class AiActionStreamParser {
  private readonly salesMeasureUnits: boolean;
  /**
   * Holds what came after the last line break.
   */
  private buffer = '';

  constructor(salesMeasureUnits = false) {
    this.salesMeasureUnits = salesMeasureUnits;
  }

  pushChunk(chunk: string): AiStreamBatch {
    this.buffer += chunk;
    return this.consume(false);
  }

  /** Ends the text. An unfinished last line is dropped: it may lack more than its end. */
  flush(): AiStreamBatch {
    return this.consume(true);
  }

  private consume(flushAll: boolean): AiStreamBatch {
    const batch: AiStreamBatch = { events: [], warnings: [] };
    const lines = this.buffer.split('\n');
    // The last piece is what follows the final line break: `data: 1\nda` leaves `da` for the next
    // chunk, and a text ending in a break leaves an empty string.
    this.buffer = lines.pop() ?? '';
    // Trimming also removes the carriage return of a CRLF ending.
    for (const line of lines) this.readLine(line.trim(), batch);
    if (flushAll && this.buffer.trim()) {
      batch.warnings.push('incomplete_sse_line');
      this.buffer = '';
    }
    return batch;
  }

  private readLine(line: string, { events, warnings }: AiStreamBatch): void {
    // Blank lines separate events in such a stream and deserve no warning.
    if (!line) return;
    // The prefix must match in lower case. Comments and other fields of the stream end up here
    // too.
    if (!line.startsWith(DATA_PREFIX)) {
      warnings.push('non_data_line_ignored');
      return;
    }
    const payload = line.slice(DATA_PREFIX.length).trim();
    if (!payload) return;
    const event = parseEvent(payload, this.salesMeasureUnits);
    if (event) events.push(event);
    else warnings.push('invalid_event');
  }
}

function parseEvent(payload: string, measured: boolean): AiStreamEvent | undefined {
  try {
    const record: unknown = JSON.parse(payload);
    // JSON such as 5 or a list parses well but is no event.
    return isRecord(record) ? readEvent(record, measured) : undefined;
  } catch {
    // Neither a broken line nor one nested too deep to check may end the stream.
    return undefined;
  }
}

/**
 * Mostly builds the event afresh from the fields it knows, so extra ones are dropped: a done event
 * with `more: 1` comes out as just its type.
 */
function readEvent(record: Fields, measured: boolean): AiStreamEvent | undefined {
  const { type, delta, message, input } = record;
  switch (type) {
    case 'text_delta':
      return typeof delta === 'string' ? { type, delta } : undefined;
    case 'action': {
      const action = parseClientAction(record.action);
      // An action that was refused is undefined, and so the whole event is refused.
      return action && { type, action };
    }
    case 'error':
      return typeof message === 'string' ? { type, message } : undefined;
    case 'done':
      return { type };
    case 'sales_resolve_input':
      // The flag decides whether a quantity such as 2.5 passes.
      return isSalesResolveToolInput(input, measured) ? { type, input } : undefined;
    default:
      return undefined;
  }
}

function parseClientAction(value: unknown): AiClientAction | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, screen, params, cardType, cardId, title, interactionMode, payload } = value;
  switch (kind) {
    case 'navigate':
      if (typeof screen !== 'string') return undefined;
      // Parameters that are no record, such as a list, are left out without refusing the
      // navigation. Spreading false adds nothing.
      return { kind, screen, ...(isRecord(params) && { params }) };
    case 'screen_agent':
      return isScreenAgentAction(value) ? value : undefined;
    case 'card':
      if (typeof cardType !== 'string' || typeof cardId !== 'string' || typeof title !== 'string') {
        return undefined;
      }
      // The key must be there, though its value may be null.
      if (!('payload' in value)) return undefined;
      return {
        kind,
        cardType,
        cardId,
        title,
        interactionMode: inferCardInteractionMode(cardType, interactionMode),
        payload,
      };
    default:
      return undefined;
  }
}

/** A card that doesn't say whether it waits for an answer does so if it asks for a decision. */
function inferCardInteractionMode(cardType: string, received: unknown): CardInteractionMode {
  // Any other value is treated as if the card had said nothing.
  if (received === 'blocking' || received === 'non_blocking') return received;
  return cardType === 'decision' ? 'blocking' : 'non_blocking';
}

function isRecord(value: unknown): value is Fields {
  // typeof gives "object" for null and for lists as well, so both are ruled out by hand.
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
