export * from './reports-screens.tsx';
