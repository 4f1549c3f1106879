export * from './exchange-points-preview.tsx';
export * from './exchange-records.ts';
export * from './exchange-records-tab.tsx';
export * from './original-sale-panel.tsx';
export * from './sales-history.ts';
export * from './sales-history-tab.tsx';
