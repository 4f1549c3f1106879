export type {
  EnrichedStockMovement,
  StockMovementSnapshot,
  StockMovementView,
} from './movement-view.ts';
export type { MovementNavigation } from './references.ts';
