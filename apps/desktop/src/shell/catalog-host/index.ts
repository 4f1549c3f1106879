export * from './catalog-reader.ts';
export { dispatchTransportMessage } from './transport.ts';
export { WRITE_ACTION_KINDS } from './write-actions.ts';
