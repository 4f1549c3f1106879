export * from './partner-cells.tsx';
export * from './partner-dialog.tsx';
export * from './partner-entry.ts';
export * from './partner-picker.tsx';
