import type { TillState } from '@marwinto/shared/bridge';

/** The state of a till without news. */
export const TILL_STATE: TillState = {
  today: '2026-12-23',
  timestamp: 0,
  pendingSales: 0,
  pendingMasterData: 0,
  pendingPurchases: 0,
  pendingInventory: 0,
  pendingFinance: 0,
  pendingDocuments: 0,
  attempt: null,
  isFresh: true,
  attemptSynced: false,
  attemptCancelled: false,
  pendingRetailList: [],
  confirmedRetailMode: false,
  confirmedPointsVisible: false,
  syncNotices: [],
};
