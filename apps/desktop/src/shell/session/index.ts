export * from './desktop-session.ts';
export { DESKTOP_ACCESS_PERMISSIONS } from './snapshot.ts';
export { type CredentialStore, restoreLogin } from './stored-login.ts';
