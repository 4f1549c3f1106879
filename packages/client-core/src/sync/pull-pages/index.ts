export * from './accumulator.ts';
export * from './left-out.ts';
export * from './local-changes.ts';
export * from './pages.ts';
export { UnfitRecordError } from './record-reader.ts';
export * from './refusals.ts';
