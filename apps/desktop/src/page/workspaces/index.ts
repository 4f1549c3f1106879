export * from './business-settings.ts';
export * from './leave-shop.ts';
export * from './screen.ts';
export * from './workspaces.ts';
