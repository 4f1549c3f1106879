export * from './manifest.ts';
export * from './manifest-entries.ts';
