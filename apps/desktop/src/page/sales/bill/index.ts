export * from './bill-lines.tsx';
export * from './bill-row.tsx';
export * from './field-keys.ts';
