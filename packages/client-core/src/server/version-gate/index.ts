export * from './gate-controller.ts';
export * from './policy-checker.ts';
export * from './upgrade-state.ts';
