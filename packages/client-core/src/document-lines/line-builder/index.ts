export * from './line-builder.ts';
