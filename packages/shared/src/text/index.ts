export * from './chinese.ts';
export * from './code-units.ts';
export * from './digest.ts';
export * from './key-case.ts';
export * from './matching.ts';
export * from './phone-number.ts';
export * from './sql.ts';
export * from './values.ts';
