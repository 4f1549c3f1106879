export * from './device-preferences.ts';
