export * from './field-vocabulary.ts';
export * from './identity.ts';
export * from './records.ts';
