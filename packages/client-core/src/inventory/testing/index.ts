export * from './stock-room.ts';
