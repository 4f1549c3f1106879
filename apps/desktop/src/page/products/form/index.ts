export * from './basic-fields.tsx';
export * from './common-prices.ts';
export * from './number-field.tsx';
export * from './price-fields.tsx';
export * from './product-draft.ts';
export * from './product-form.ts';
export * from './sku-rows.ts';
