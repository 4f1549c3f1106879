export * from './large-business.ts';
