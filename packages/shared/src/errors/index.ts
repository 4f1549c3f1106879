export * from './codes.ts';
export * from './user-message.ts';
