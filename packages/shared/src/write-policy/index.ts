export * from './actual-writes.ts';
export {
  allow,
  SYNC_RECORD_PRINCIPAL_FIELDS,
  type SyncWrite,
  type SyncWriteDecision,
  type SyncWriteDenyReason,
  type SyncWriteOperation,
} from './decision.ts';
export * from './linked-return.ts';
export * from './local-writes.ts';
export { CUSTOMER_CREATE_FLOW_RESTORE_ACTION } from './master-data-writes.ts';
export * from './payment-fields.ts';
export * from './product-head.ts';
export * from './push-guards.ts';
export * from './retail-effects.ts';
export * from './supplier-link-parents.ts';
export * from './sync-writes.ts';
