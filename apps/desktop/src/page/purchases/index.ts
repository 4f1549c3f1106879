export * from './purchase-screens.tsx';
