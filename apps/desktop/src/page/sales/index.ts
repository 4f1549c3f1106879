export * from './sales-screens.tsx';
