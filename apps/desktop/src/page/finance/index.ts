export * from './finance-screens.tsx';
