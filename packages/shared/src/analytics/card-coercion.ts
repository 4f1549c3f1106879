import { isBlockingCardAction } from '../screen-agent/cards.ts';
import { isNonBlankText, isOneOf, isRecord, type UnknownRecord } from '../text/values.ts';
import { buildMetricsCardPayload } from './card-builders.ts';
import {
  isAnalyticsCardScalar,
  validateChartCardInput,
  validateDecisionCardPayload,
  validateInsightCardInput,
  validateListCardInput,
  validateMetricsCardInput,
} from './card-checks.ts';
import type { AnalyticsCard, CompareMetric, Metric, MetricsCardPayload } from './card-payloads.ts';
import { isRenderableListRowsPayload, normalizeListRowsPayload } from './table-card.ts';

export const ANALYTICS_DISPLAY_ARTIFACT_TYPES = ['metrics', 'list', 'chart', 'insight'] as const;
export const ANALYTICS_INTERACTIVE_ARTIFACT_TYPES = ['decision'] as const;
export const ANALYTICS_PRODUCTION_ARTIFACT_TYPES = [
  ...ANALYTICS_DISPLAY_ARTIFACT_TYPES,
  ...ANALYTICS_INTERACTIVE_ARTIFACT_TYPES,
] as const;
export type AnalyticsArtifactType = (typeof ANALYTICS_PRODUCTION_ARTIFACT_TYPES)[number];

export interface AnalyticsCardCoercionResult {
  readonly payload: UnknownRecord;
  readonly repaired: boolean;
  readonly validationErrors: readonly string[];
}

/** A card that its producer refuses to send. */
export class AnalyticsCardValidationError extends Error {
  override readonly name = 'AnalyticsCardValidationError';
}

const REPAIR_REQUIRED_ERROR = 'payload 需要服务端规范化后才能渲染';

export function isAnalyticsProductionArtifactType(cardType: string): cardType is AnalyticsArtifactType {
  return isOneOf(ANALYTICS_PRODUCTION_ARTIFACT_TYPES, cardType);
}

/**
 * Checks a card's payload and brings it into its canonical form. Without `repair` one that isn't in that form yet is
 * refused: whoever shows a card must not have to guess what it meant.
 */
export function coerceAnalyticsCardPayload(
  cardType: string,
  payload: unknown,
  { repair = true }: { readonly repair?: boolean } = {},
): AnalyticsCardCoercionResult {
  if (!isRecord(payload)) return unchanged({}, ['payload 不是对象']);
  const copy = { ...payload };
  switch (cardType) {
    case 'metrics':
      return coerceMetrics(copy, repair);
    case 'list':
      return coerceList(copy, repair);
    case 'decision':
      return unchanged(copy, validateDecisionCardPayload(copy));
    case 'chart':
      return unchanged(copy, validateChartCardInput(copy));
    case 'insight':
      return unchanged(copy, validateInsightCardInput(copy));
    default:
      return unchanged(copy, [`未知 cardType: ${cardType}`]);
  }
}

function unchanged(payload: UnknownRecord, validationErrors: readonly string[]): AnalyticsCardCoercionResult {
  return { payload, repaired: false, validationErrors };
}

/** The order of the fields counts: it is the order in which the card shows them. */
const isSame = (left: unknown, right: unknown): boolean => JSON.stringify(left) === JSON.stringify(right);

function coerceMetrics(payload: UnknownRecord, repair: boolean): AnalyticsCardCoercionResult {
  const errors = validateMetricsCardInput(payload);
  if (errors.length > 0) return unchanged(payload, errors);
  const canonical = normalizeMetricsPayload(payload);
  const repaired = !isSame(canonical, payload);
  if (repaired && !repair) return unchanged(payload, [REPAIR_REQUIRED_ERROR]);
  return { payload: { ...canonical }, repaired, validationErrors: [] };
}

function coerceList(payload: UnknownRecord, repair: boolean): AnalyticsCardCoercionResult {
  const isTable = payload.variant === 'rows';
  const canonical = isTable ? normalizeListRowsPayload(payload) : payload;
  const repaired = !isSame(canonical, payload);
  if (repaired && !repair) return unchanged(payload, [REPAIR_REQUIRED_ERROR]);
  const errors = validateListCardInput(canonical);
  const isEmptyTable = errors.length === 0 && isTable && !isRenderableListRowsPayload(canonical);
  return {
    payload: canonical,
    repaired,
    validationErrors: isEmptyTable ? ['list 卡片缺少可渲染的 columns/rows'] : errors,
  };
}

function normalizeMetricsPayload(payload: UnknownRecord): MetricsCardPayload {
  const group = listOf(payload.groups).find(
    (each) => isRecord(each) && Array.isArray(each.metrics) && each.metrics.length > 0,
  );
  const { baselineLabel, currentLabel, metrics } = isRecord(group) ? group : {};
  return buildMetricsCardPayload({
    ...textFields({ summary: payload.summary, footnote: payload.footnote }),
    metrics: listOf(payload.metrics).flatMap(readMetric),
    ...textFields({ baselineLabel, currentLabel }),
    compareMetrics: listOf(metrics).flatMap(readCompareMetric),
  });
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

function textFields(fields: UnknownRecord): Readonly<Record<string, string>> {
  const texts = Object.entries(fields).filter(
    (field): field is [string, string] => typeof field[1] === 'string',
  );
  return Object.fromEntries(texts);
}

function readMetric(metric: unknown): Metric[] {
  if (!isRecord(metric)) return [];
  const { label, value, tone } = metric;
  if (!isNonBlankText(label) || !isAnalyticsCardScalar(value)) return [];
  return [{ label: label.trim(), value: String(value).trim(), ...textFields({ tone }) }];
}

function readCompareMetric(metric: unknown): CompareMetric[] {
  if (!isRecord(metric)) return [];
  const { label, baseline, current, deltaPercent, tone } = metric;
  if (!isNonBlankText(label) || !isAnalyticsCardScalar(baseline) || !isAnalyticsCardScalar(current))
    return [];
  return [{ label: label.trim(), baseline, current, ...textFields({ deltaPercent, tone }) }];
}

export function isRenderableAnalyticsArtifact({ cardType, payload }: AnalyticsCard): boolean {
  return (
    isAnalyticsProductionArtifactType(cardType) &&
    coerceAnalyticsCardPayload(cardType, payload, { repair: false }).validationErrors.length === 0
  );
}

/** Whether the card must be answered before anything else can be asked. A question that can't be shown never blocks. */
export function shouldBlockChatInputForCard(card: AnalyticsCard | null | undefined): boolean {
  if (!card || !isBlockingCardAction(card)) return false;
  return card.cardType !== 'decision' || isRenderableAnalyticsArtifact(card);
}
