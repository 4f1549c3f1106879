/** The marketplaces offered for a post and for the feed's filter. Posts may name others. */
export const NEW_ARRIVAL_MARKETPLACES = [
  '浙江商贸城',
  '义乌小商品城',
  '广州白马服装城',
  '杭州四季青',
  '虎门富民服装城',
  '沙河服装批发市场',
  '汉正街服装市场',
  '常熟服装城',
  '株洲芦淞服装市场',
  '西安康复路批发市场',
  '成都荷花池批发市场',
  '郑州银基商贸城',
  '济南泺口服装城',
  '沈阳五爱市场',
  '其他',
] as const;

/** The categories offered for a post and for the feed's filter. Posts may name others. */
export const NEW_ARRIVAL_CATEGORIES = [
  '上衣',
  '下装',
  '外套',
  '连衣裙',
  '套装',
  '鞋类',
  '箱包',
  '配饰',
  '内衣',
  '运动装',
  '童装',
  '其他',
] as const;

/** `value` is the greatest age of a post in days; the feed admits none below 1. */
export const NEW_ARRIVAL_DATE_OPTIONS = [
  { label: '今天', value: 1 },
  { label: '3天内', value: 3 },
  { label: '7天内', value: 7 },
  { label: '30天内', value: 30 },
] as const;

/** The entry of the tenant settings that shows the tenant's own posts to other shops. */
export const NEW_ARRIVALS_VISIBLE_TO_PEERS_SETTINGS_KEY = 'newArrivalsVisibleToPeers';
