export * from './line-builder.ts';
export * from './spec-registration.ts';
