export * from './apply-plan.ts';
export {
  applyServerRecordToRaw,
  assignPlanField,
  readModelTenantId,
  writeModelRawFieldInvisibly,
} from './fields.ts';
export * from './mutation-run.ts';
export * from './plan.ts';
