export * from './voice-order.ts';
