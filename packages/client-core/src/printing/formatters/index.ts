export type { DocumentPrintOptions, FormatterContext } from './context.ts';
export * from './goods/index.ts';
export * from './money/index.ts';
export * from './sales-order/index.ts';
