export { ConflictResolutionService } from './service.ts';
