export * from './counter/index.ts';
export * from './sales-screens.tsx';
