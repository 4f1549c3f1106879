export * from './salvage.ts';
