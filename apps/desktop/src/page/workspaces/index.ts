export * from './business-settings.ts';
export * from './screen.ts';
export * from './workspaces.ts';
