export { SCANNED_KEY_MS, ScanDetector } from './scan-detector.ts';
export * from './use-scan-guard.ts';
export * from './use-scanner.ts';
export * from './use-scans.ts';
