export {
  SCANNED_KEY_MS,
  ScanDetector,
  type ScanTarget,
  useScans,
} from '../keys/index.ts';
export * from './bill/index.ts';
export * from './document-link/index.ts';
export * from './lines/index.ts';
export * from './partner-picker/index.ts';
export * from './prefill/index.ts';
export * from './product-pickers/index.ts';
export * from './quotes/index.ts';
export * from './recorded-goods/index.ts';
export * from './settlement/index.ts';
export * from './spec-selection/index.ts';
export * from './totals/index.ts';
