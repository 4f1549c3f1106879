export { browserSpeaks, findBrowser } from './browser/find-browser.ts';
export * from './host.ts';
export { AlreadyOpenError, openHost } from './open-host.ts';
export type { Handler } from './page/bridge.ts';
export type {
  ClosingQuestion,
  ContextMenuRequest,
  EditAction,
  MenuEntry,
  Rectangle,
} from './page/frame-script.ts';
export type { Page } from './page/page-files.ts';
export type { PrintOptions } from './printing/print.ts';
export type { Printer } from './printing/printers.ts';
export { type Child, startChild } from './system/child.ts';
export { keepCrashReports } from './system/crash-reports.ts';
export { dataDirectory } from './system/data-directory.ts';
export { openExternal } from './system/external-link.ts';
export { openSecrets, type SecretStore } from './system/secrets.ts';
