export * from './exchange-desk.ts';
export * from './exchange-tab.tsx';
