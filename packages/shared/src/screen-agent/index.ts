export * from './cards.ts';
export * from './collection-ref.ts';
export * from './contexts.ts';
export * from './page-snapshot.ts';
export * from './parameter-blocks.ts';
export * from './steps.ts';
