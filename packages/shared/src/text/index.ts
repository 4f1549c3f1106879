export * from './code-units.ts';
export * from './matching.ts';
export * from './phone-number.ts';
export * from './retry.ts';
