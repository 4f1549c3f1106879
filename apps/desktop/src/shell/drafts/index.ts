export * from './draft-files.ts';
