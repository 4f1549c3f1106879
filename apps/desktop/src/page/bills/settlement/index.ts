export * from './bill-warnings.tsx';
export * from './confirm-settlement.ts';
export * from './document-options-panel.tsx';
export * from './document-settlement-form.tsx';
export * from './remark-gauge.tsx';
export * from './settlement-foot.tsx';
export * from './text-gauge.tsx';
