export * from './pickup-dialog.tsx';
export * from './preorders.ts';
export * from './sale-copies.ts';
