export * from './collection-ref.ts';
export * from './contexts.ts';
export * from './screens.ts';
export * from './steps.ts';
export * from './tool-names.ts';
