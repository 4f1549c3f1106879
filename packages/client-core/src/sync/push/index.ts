export * from './hand-in.ts';
export * from './push.ts';
