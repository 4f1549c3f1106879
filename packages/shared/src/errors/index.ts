export * from './business-validation.ts';
export * from './codes.ts';
export * from './refusal.ts';
export * from './sync-codes.ts';
export * from './user-message.ts';
