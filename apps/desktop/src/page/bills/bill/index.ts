export * from './bill-lines.tsx';
export * from './bill-model.ts';
export * from './bill-row.tsx';
export * from './field-keys.ts';
export * from './line-specs-dialog.tsx';
export * from './partner-quotes.ts';
export * from './use-focus-on-return.ts';
