export * from './context-menu.ts';
export * from './initial-bounds.ts';
export * from './open-window.ts';
export * from './platform.ts';
export * from './theme-colors.ts';
export * from './window-state.ts';
