export * from './draft-keeper.ts';
export * from './request-id.ts';
export * from './store.ts';
export * from './use-delayed.ts';
export * from './use-kept-form.ts';
