export * from './partner-names.ts';
