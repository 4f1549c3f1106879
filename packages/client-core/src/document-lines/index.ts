export * from './line-builder/index.ts';
export * from './submit-checks.ts';
