/*
 * Shapes loosely filled analytics data into the payloads of the metrics, list, chart and insight
 * cards. Each builder trims texts, leaves out optional parts that have no content, and returns a
 * new object without changing its input. Small shared helpers do the trimming, number formatting
 * and label lookup, so the cards treat these alike. Metrics become finished text here, whereas
 * chart values and table rows pass through untouched.
 */
import { groupThousands } from '../money/decimal-text.ts';
import type {
  AnalyticsCardScalar,
  ChartCardPayload,
  ChartPoint,
  ColumnAlign,
  CompareMetric,
  InsightCardPayload,
  ListCardPayload,
  Metric,
  MetricsCardPayload,
  RankedItem,
} from './card-payloads.ts';
import { resolveAnalyticsDisplayLabel } from './column-labels.ts';

interface NotesInput {
  readonly summary?: string;
  readonly footnote?: string;
}

export interface MetricsCardInput extends NotesInput {
  readonly metrics?: readonly Metric[];
  readonly baselineLabel?: string;
  readonly currentLabel?: string;
  readonly compareMetrics?: readonly CompareMetric[];
}

/**
 * One flat input serves all three list variants; the builder reads only the fields of the variant
 * in use and ignores the others.
 */
export interface ListCardInput extends NotesInput {
  readonly variant: string;
  readonly columns?: readonly {
    readonly key: string;
    readonly label: string;
    readonly align?: ColumnAlign;
  }[];
  readonly rows?: readonly Readonly<Record<string, unknown>>[];
  readonly items?: readonly RankedItem[];
  readonly billNo?: string;
  readonly billDate?: string;
  readonly partnerName?: string;
  readonly amountLabel?: string;
  readonly amount?: string;
  readonly details?: readonly string[];
}

export interface ChartCardInput extends NotesInput {
  readonly kind: ChartCardPayload['kind'];
  readonly series: readonly ChartPoint[];
}

export interface InsightCardInput extends InsightCardPayload {}

/** Numbers are written with "," between thousands, and with two decimals unless they are whole. */
export function formatAnalyticsCardScalar(scalar: AnalyticsCardScalar): string {
  if (typeof scalar === 'string') return scalar.trim();
  // BigInt writes large whole numbers in full, where plain conversion would switch to an exponent
  // from 1e21 on. A fraction such as 1234.5 becomes "1,234.50".
  return groupThousands(Number.isInteger(scalar) ? BigInt(scalar).toString() : scalar.toFixed(2));
}

/** A text counts only if all of it is a number: "1,200" is none. */
function computeCompareDeltaPercent(
  baseline: AnalyticsCardScalar,
  current: AnalyticsCardScalar,
): string | undefined {
  const from = Number(baseline);
  // Dividing by the absolute baseline keeps the sign true to the direction: from -100 to -50 is
  // +50.0%.
  const change = ((Number(current) - from) / Math.abs(from)) * 100;
  // A baseline of 0 or a text that is no number gives an infinite value or NaN, and then no
  // percentage is shown.
  if (!Number.isFinite(change)) return undefined;
  return `${change > 0 ? '+' : ''}${change.toFixed(1)}%`;
}

function notesOf({ summary, footnote }: NotesInput): NotesInput {
  return { ...(summary && { summary: summary.trim() }), ...(footnote && { footnote: footnote.trim() }) };
}

/** Trims the texts and leaves out blank ones. */
function filledTexts<Name extends string>(texts: Readonly<Record<Name, string | undefined>>) {
  const filled = Object.entries<string | undefined>(texts).flatMap(([name, text]) =>
    text?.trim() ? [[name, text.trim()]] : [],
  );
  // Object.fromEntries forgets the key names, so the cast restores them, each optional because a
  // blank text leaves its key out.
  return Object.fromEntries(filled) as { readonly [Key in Name]?: string };
}

const filledLines = (lines: readonly string[]): string[] => lines.map((line) => line.trim()).filter(Boolean);

function metricLabel(label: string): string {
  // A metric has no key of its own, so its label serves both as the key to look up and as the
  // given label.
  return resolveAnalyticsDisplayLabel(label.trim(), label.trim());
}

/**
 * Plain metrics and comparisons are independent, and a card may hold both. All comparisons go into
 * a single group under one pair of labels; the default labels apply only when none is passed.
 */
export function buildMetricsCardPayload(input: MetricsCardInput): MetricsCardPayload {
  const { baselineLabel = '基准', currentLabel = '当前', compareMetrics = [], metrics = [] } = input;
  return {
    ...notesOf(input),
    ...(compareMetrics.length > 0 && {
      groups: [
        {
          baselineLabel: baselineLabel.trim(),
          currentLabel: currentLabel.trim(),
          metrics: compareMetrics.map(buildCompareMetric),
        },
      ],
    }),
    ...(metrics.length > 0 && {
      metrics: metrics.map(({ label, value, tone }) => ({
        label: metricLabel(label),
        value: formatAnalyticsCardScalar(value),
        ...filledTexts({ tone }),
      })),
    }),
  };
}

function buildCompareMetric({ label, baseline, current, deltaPercent, tone }: CompareMetric): CompareMetric {
  // A percentage supplied by the caller wins over the computed one, and a blank one counts as
  // missing. If neither exists, the key is left out.
  const delta = deltaPercent?.trim() || computeCompareDeltaPercent(baseline, current);
  return {
    label: metricLabel(label),
    baseline: formatAnalyticsCardScalar(baseline),
    current: formatAnalyticsCardScalar(current),
    ...filledTexts({ deltaPercent: delta, tone }),
  };
}

export function buildListCardPayload(input: ListCardInput): ListCardPayload {
  const { variant, columns, rows = [], items = [], billNo = '', details = [] } = input;
  const notes = notesOf(input);
  // Column keys are trimmed and their labels looked up, but the rows are handed on as they are.
  // Without columns the key stays absent, which differs from an empty list.
  if (variant === 'rows') {
    const labelled = columns?.map(({ key, label, align }) => ({
      key: key.trim(),
      label: resolveAnalyticsDisplayLabel(key.trim(), label.trim()),
      ...(align && { align }),
    }));
    return { variant, ...notes, ...(labelled && { columns: labelled }), rows };
  }
  if (variant === 'ranked') return { variant, ...notes, items: items.map(buildRankedItem) };
  // Every variant other than "rows" and "ranked" ends up here and is labelled "document". The bill
  // number is present even when missing from the input, as an empty text.
  const { billDate, partnerName, amountLabel, amount } = input;
  return {
    variant: 'document',
    ...notes,
    billNo: billNo.trim(),
    ...filledTexts({ billDate, partnerName, amountLabel, amount }),
    ...(details.length > 0 && { details: filledLines(details) }),
  };
}

/**
 * The id and title are kept even if blank, while the optional texts disappear when they have no
 * content.
 */
function buildRankedItem({ id, title, subtitle, metric, trailing, severity }: RankedItem): RankedItem {
  return {
    id: id.trim(),
    title: title.trim(),
    ...filledTexts({ subtitle, metric, trailing }),
    ...(severity ? { severity } : {}),
  };
}

export function buildChartCardPayload(input: ChartCardInput): ChartCardPayload {
  const series = input.series.map(({ label, value, color }) => ({
    label: label.trim(),
    value,
    ...filledTexts({ color }),
  }));
  // Values stay numbers for drawing, and an empty series is passed on as an empty list.
  return { kind: input.kind, ...notesOf(input), series };
}

export function buildInsightCardPayload(input: InsightCardInput): InsightCardPayload {
  const { summary, footnote, evidenceArtifactIds = [], recommendations = [], caveats = [] } = input;
  // The summary is required on this card, so it is set directly and stays even when empty; only
  // the footnote goes through the helper that drops empty notes.
  return {
    summary: summary.trim(),
    ...notesOf({ footnote }),
    ...(evidenceArtifactIds.length > 0 && { evidenceArtifactIds }),
    ...(recommendations.length > 0 && { recommendations: filledLines(recommendations) }),
    ...(caveats.length > 0 && { caveats: filledLines(caveats) }),
  };
}
