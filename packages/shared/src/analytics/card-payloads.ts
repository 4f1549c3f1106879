import type { AiCardAction } from '../screen-agent/cards.ts';

/** A card of the assistant for questions about the business. */
export type AnalyticsCard = AiCardAction;

export type AnalyticsCardScalar = string | number;

export interface CompareMetric {
  readonly label: string;
  readonly baseline: AnalyticsCardScalar;
  readonly current: AnalyticsCardScalar;
  readonly deltaPercent?: string;
  readonly tone?: string;
}

export interface Metric {
  readonly label: string;
  readonly value: AnalyticsCardScalar;
  readonly tone?: string;
}

interface CardNotes {
  readonly summary?: string;
  readonly footnote?: string;
}

export interface MetricsCardPayload extends CardNotes {
  readonly groups?: readonly {
    readonly baselineLabel: string;
    readonly currentLabel: string;
    readonly metrics: readonly CompareMetric[];
  }[];
  readonly metrics?: readonly Metric[];
}

export type ColumnAlign = 'left' | 'right' | 'center';

export interface TableColumn {
  readonly key: string;
  readonly label: string;
  readonly align?: ColumnAlign;
}

export interface RankedItem {
  readonly id: string;
  readonly title: string;
  readonly subtitle?: string;
  readonly metric?: string;
  readonly trailing?: string;
  readonly severity?: unknown;
}

export type ListCardPayload = CardNotes &
  (
    | {
        readonly variant: 'rows';
        readonly columns?: readonly TableColumn[];
        readonly rows: readonly Readonly<Record<string, unknown>>[];
      }
    | { readonly variant: 'ranked'; readonly items: readonly RankedItem[] }
    | {
        readonly variant: 'document';
        readonly billNo: string;
        readonly billDate?: string;
        readonly partnerName?: string;
        readonly amountLabel?: string;
        readonly amount?: string;
        readonly details?: readonly string[];
      }
  );

export interface ChartPoint {
  readonly label: string;
  readonly value: number;
  readonly color?: string;
}

export interface ChartCardPayload extends CardNotes {
  readonly kind: 'bar' | 'pie' | 'line';
  readonly series: readonly ChartPoint[];
}

export interface InsightCardPayload {
  readonly summary: string;
  readonly footnote?: string;
  /** The cards that the insight rests on. */
  readonly evidenceArtifactIds?: readonly string[];
  readonly recommendations?: readonly string[];
  readonly caveats?: readonly string[];
}
