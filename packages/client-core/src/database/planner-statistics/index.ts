export {
  ensurePlannerStats,
  invalidatePlannerStats,
  type PlannerStatsResult,
  type PlannerStatsTrigger,
} from './maintenance.ts';
