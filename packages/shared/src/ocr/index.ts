export * from './field-vocabulary.ts';
export * from './records.ts';
