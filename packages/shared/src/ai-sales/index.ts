export * from './decision-cards.ts';
export * from './tool-input.ts';
