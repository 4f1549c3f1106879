export type { ShopEvent, ShopEventKind, ShopIdentity, ShopSize } from './business.ts';
export { cachedShopFile, type ShopFile } from './cache.ts';
export { writeShopFile } from './file.ts';
export { type GeneratedShop, generateShop } from './generate.ts';
export { type OpenShop, openShop } from './open.ts';
export { Random } from './random.ts';
export { storeShop } from './store.ts';
