export * from './gate.ts';
export * from './upload.ts';
