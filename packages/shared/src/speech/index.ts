export * from './numbers.ts';
export * from './voice-order.ts';
