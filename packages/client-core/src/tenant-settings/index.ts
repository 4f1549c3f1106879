export * from './retail-policy.ts';
