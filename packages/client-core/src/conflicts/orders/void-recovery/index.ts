export { recoverSalesReturnVoidConflicts } from './recover.ts';
