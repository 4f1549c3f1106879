export { type RebaseReport, rebaseOrphanSettlementLedgerRows } from './rebase.ts';
