export * from './bill-prefixes.ts';
export * from './codes.ts';
export * from './document-categories.ts';
export * from './labels.ts';
export * from './new-arrivals.ts';
export * from './print-templates.ts';
