export * from './create-intent.ts';
export * from './draft.ts';
