export * from './inventory-screens.tsx';
