export * from './after-pull.ts';
export * from './after-push.ts';
