export * from './stocked-again.ts';
