export * from './catalog-reader.ts';
export { untilAborted } from './server-patience.ts';
export { dispatchTransportMessage } from './transport.ts';
export { WorkerEndedError } from './worker-process.ts';
