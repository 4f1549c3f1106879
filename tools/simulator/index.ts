export { differencesFromServer } from './agreement.ts';
export { faultsInBooks } from './books.ts';
