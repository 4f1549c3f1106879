export * from './desktop-session.ts';
export { DESKTOP_ACCESS_PERMISSIONS } from './snapshot.ts';
export { restoreLogin } from './stored-login.ts';
