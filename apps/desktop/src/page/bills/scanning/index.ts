export * from './scans.ts';
export * from './use-scanner.ts';
