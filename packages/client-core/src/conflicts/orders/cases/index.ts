export * from './cases.ts';
export * from './facts.ts';
export * from './records.ts';
export type { AutoResolverResult } from './resolver-result.ts';
