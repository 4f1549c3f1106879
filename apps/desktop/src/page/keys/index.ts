export { writeText } from './browser-effects.ts';
export * from './composing.ts';
export * from './dialog-focus.ts';
export { isFieldOfBill, UNSEEN_MS } from './dropped-keys.ts';
export * from './early-keys.ts';
export * from './held-enter.ts';
export { SCANNED_KEY_MS, ScanDetector } from './scan-detector.ts';
export * from './scanner.ts';
export * from './shown.ts';
export * from './steady-press.ts';

import './unused-keys.ts';

export * from './use-kept-keys.ts';
export * from './use-scans.ts';
