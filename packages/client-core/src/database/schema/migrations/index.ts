export { MOBILE_DB_SCHEMA_VERSION } from '@marwinto/shared/tenant';
export { migrations } from './steps.ts';
