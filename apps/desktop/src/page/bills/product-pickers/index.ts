export * from './covers.ts';
export * from './product-card.tsx';
export * from './product-catalog-pane.tsx';
export * from './product-command.tsx';
export * from './product-multi-picker.tsx';
export * from './product-search.ts';
export * from './product-source.ts';
export * from './search-messages.tsx';
