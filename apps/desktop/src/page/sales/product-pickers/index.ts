export * from './covers.ts';
export * from './product-card.tsx';
export * from './product-catalog-pane.tsx';
export * from './product-multi-picker.tsx';
export * from './product-search.ts';
