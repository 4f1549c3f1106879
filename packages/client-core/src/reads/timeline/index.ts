export * from './document-timeline.ts';
export * from './operation-logs.ts';
