export * from './command-attempts/index.ts';
export * from './online-trade.ts';
export * from './trade-input.ts';
export * from './write-channel.ts';
