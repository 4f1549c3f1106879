export * from './healing.ts';
export * from './restores.ts';
