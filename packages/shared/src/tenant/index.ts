export * from './feature-settings.ts';
export * from './loadable.ts';
export * from './retail-settings.ts';
export * from './schema-versions.ts';
export * from './seed-data.ts';
export * from './settings-record.ts';
export * from './walk-in-customer.ts';
