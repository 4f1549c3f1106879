export * from './product-screens.tsx';
