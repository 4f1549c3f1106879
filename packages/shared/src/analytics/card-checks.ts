import { isFiniteNumber } from '../money/decimal.ts';
import { isNonBlankText, isOneOf, isRecord, type UnknownRecord } from '../text/values.ts';
import type { AnalyticsCardScalar } from './card-payloads.ts';

/** A field's name, what must hold for its value, and the words for a value that breaks it. */
type FieldRule = readonly [
  name: string,
  holds: (value: unknown, item: UnknownRecord) => boolean,
  rule: string,
];

const TEXT_REQUIRED = '必填 string';
const SCALAR_REQUIRED = '必须是 string 或 number';

export function isAnalyticsCardScalar(value: unknown): value is AnalyticsCardScalar {
  return typeof value === 'string' || typeof value === 'number';
}

const isFilledList = (value: unknown): value is readonly unknown[] =>
  Array.isArray(value) && value.length > 0;
const isListCell = (value: unknown): boolean => value === null || isAnalyticsCardScalar(value);

function checkItem(item: unknown, path: string, rules: readonly FieldRule[]): string[] {
  if (!isRecord(item)) return [`${path} 必须是对象`];
  return rules
    .filter(([name, holds]) => !holds(item[name], item))
    .map(([name, , rule]) => `${path}.${name} ${rule}`);
}

function checkItems(items: readonly unknown[], path: string, rules: readonly FieldRule[]): string[] {
  return items.flatMap((item, index) => checkItem(item, `${path}[${index}]`, rules));
}

const METRIC_RULES: readonly FieldRule[] = [
  ['label', isNonBlankText, TEXT_REQUIRED],
  ['value', isAnalyticsCardScalar, SCALAR_REQUIRED],
];
const GROUP_RULES: readonly FieldRule[] = [
  ['baselineLabel', isNonBlankText, TEXT_REQUIRED],
  ['currentLabel', isNonBlankText, TEXT_REQUIRED],
  ['metrics', isFilledList, '必须是非空数组'],
];
const COMPARE_METRIC_RULES: readonly FieldRule[] = [
  ['label', isNonBlankText, TEXT_REQUIRED],
  ['baseline', isAnalyticsCardScalar, SCALAR_REQUIRED],
  ['current', isAnalyticsCardScalar, SCALAR_REQUIRED],
];

export function validateMetricsCardInput({ metrics, groups }: UnknownRecord): string[] {
  if (!isFilledList(metrics) && !isFilledList(groups)) {
    return ['metrics 需要 metrics[] 或 groups[] 至少一项非空'];
  }
  return [
    ...(isFilledList(metrics) ? checkItems(metrics, 'metrics', METRIC_RULES) : []),
    ...(isFilledList(groups) ? groups.flatMap(checkGroup) : []),
  ];
}

function checkGroup(group: unknown, index: number): string[] {
  const path = `groups[${index}]`;
  const metrics = isRecord(group) && isFilledList(group.metrics) ? group.metrics : [];
  return [
    ...checkItem(group, path, GROUP_RULES),
    ...checkItems(metrics, `${path}.metrics`, COMPARE_METRIC_RULES),
  ];
}

const COLUMN_RULES: readonly FieldRule[] = [
  ['key', isNonBlankText, TEXT_REQUIRED],
  ['label', isNonBlankText, TEXT_REQUIRED],
];
const RANKED_ITEM_RULES: readonly FieldRule[] = [
  ['id', isNonBlankText, TEXT_REQUIRED],
  ['title', isNonBlankText, TEXT_REQUIRED],
];

export function validateListCardInput({ variant, columns, rows, items, billNo }: UnknownRecord): string[] {
  switch (variant) {
    case 'rows':
      return [
        ...(isFilledList(columns)
          ? checkItems(columns, 'list.columns', COLUMN_RULES)
          : ['list.columns 必须是非空数组']),
        ...checkRows(rows),
      ];
    case 'ranked':
      return isFilledList(items)
        ? checkItems(items, 'list.items', RANKED_ITEM_RULES)
        : ['list.items 必须是非空数组'];
    case 'document':
      return isNonBlankText(billNo) ? [] : [`list.billNo ${TEXT_REQUIRED}`];
    default:
      return ['list.variant 必须是 rows/ranked/document'];
  }
}

function checkRows(rows: unknown): string[] {
  if (!Array.isArray(rows)) return ['list.rows 必须是数组'];
  if (rows.length === 0) return ['list.rows 不能为空'];
  return rows.flatMap((row: unknown, index) => {
    const cells = isRecord(row) ? Object.keys(row) : [];
    const rules = cells.map((key): FieldRule => [key, isListCell, '必须是 string、number 或 null']);
    return checkItem(row, `list.rows[${index}]`, rules);
  });
}

const CHART_KINDS = ['bar', 'pie', 'line'];
const POINT_RULES: readonly FieldRule[] = [
  ['label', isNonBlankText, TEXT_REQUIRED],
  ['value', isFiniteNumber, '必须是有限 number'],
];

export function validateChartCardInput({ kind, series }: UnknownRecord): string[] {
  return [
    ...(isOneOf(CHART_KINDS, kind) ? [] : ['chart.kind 必须是 bar/pie/line']),
    ...(Array.isArray(series)
      ? checkItems(series, 'chart.series', POINT_RULES)
      : ['chart.series 必须是数组']),
  ];
}

export function validateInsightCardInput({ summary }: UnknownRecord): string[] {
  return isNonBlankText(summary) ? [] : [`insight.summary ${TEXT_REQUIRED}`];
}

const RESOLVE_STATUSES = ['matched', 'multiple', 'not_found'];
const CHOICE_RULES: readonly FieldRule[] = [
  ['id', isNonBlankText, TEXT_REQUIRED],
  ['label', isNonBlankText, TEXT_REQUIRED],
];
const RESOLVE_RULES: readonly FieldRule[] = [
  ['itemId', isNonBlankText, TEXT_REQUIRED],
  ['keyword', isNonBlankText, TEXT_REQUIRED],
  ['quantity', isFiniteNumber, '必须是有限 number'],
  ['unit', (unit) => unit === undefined || unit === null || isNonBlankText(unit), '必须是非空 string'],
  ['status', (status) => isOneOf(RESOLVE_STATUSES, status), '必须是 matched/multiple/not_found'],
  [
    'options',
    (options, { status }) => status !== 'multiple' || isFilledList(options),
    '在 multiple 状态下必须是非空数组',
  ],
];

export function validateDecisionCardPayload({ mode, items, summary }: UnknownRecord): string[] {
  switch (mode) {
    case 'select':
    case 'resolve':
      return isFilledList(items)
        ? checkItems(items, 'decision.items', mode === 'select' ? CHOICE_RULES : RESOLVE_RULES)
        : [`decision ${mode}.items 必须是非空数组`];
    case 'confirm':
      return isNonBlankText(summary) ? [] : [`decision confirm.summary ${TEXT_REQUIRED}`];
    default:
      return ['decision.mode 必须是 select/resolve/confirm'];
  }
}
