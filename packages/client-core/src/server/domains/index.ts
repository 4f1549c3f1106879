export * from './media.ts';
export * from './new-arrivals.ts';
export * from './organisation.ts';
export * from './preorders.ts';
export * from './shares.ts';
export * from './wechat-customers.ts';
