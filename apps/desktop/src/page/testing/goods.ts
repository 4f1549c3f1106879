import coat from '@marwinto/local-server/pictures/coat.svg';
import hoodie from '@marwinto/local-server/pictures/hoodie.svg';
import jeans from '@marwinto/local-server/pictures/jeans.svg';
import scarf from '@marwinto/local-server/pictures/scarf.svg';
import shirt from '@marwinto/local-server/pictures/shirt.svg';
import skirt from '@marwinto/local-server/pictures/skirt.svg';
import tee from '@marwinto/local-server/pictures/tee.svg';

export interface Goods {
  readonly name: string;
  readonly picture: string;
  readonly price: string;
  readonly stock: number;
  readonly tags: readonly string[];
  /** The quantity that is on the bill already. */
  readonly taken?: number;
}

export const GOODS: readonly Goods[] = [
  {
    name: '8826 直筒水洗牛仔裤',
    picture: jeans,
    price: '¥68.00/件',
    stock: 412,
    tags: ['多规格 3色'],
    taken: 60,
  },
  {
    name: 'K2419 重工钉珠羊毛双面呢中长款大衣',
    picture: coat,
    price: '¥568.00/件',
    stock: 46,
    tags: ['多规格 3色'],
    taken: 18,
  },
  {
    name: 'M307 加绒连帽卫衣',
    picture: hoodie,
    price: '¥85.00/件',
    stock: 238,
    tags: ['多规格 4色'],
    taken: 72,
  },
  {
    name: 'T118 纯棉圆领T恤',
    picture: tee,
    price: '¥28.00/件',
    stock: 1260,
    tags: ['单规格', '1手=5件'],
    taken: 12,
  },
  { name: 'W66 羊绒围巾', picture: scarf, price: '¥35.50/条', stock: 84, tags: ['单规格'], taken: 30 },
  {
    name: 'D905 灯芯绒衬衫',
    picture: shirt,
    price: '¥72.00/件',
    stock: 160,
    tags: ['多规格 5色'],
    taken: 40,
  },
  {
    name: 'Q210 高腰A字半身裙',
    picture: skirt,
    price: '¥96.00/件',
    stock: 0,
    tags: ['多规格 2色'],
    taken: 24,
  },
  { name: 'F551 收腰风衣', picture: coat, price: '¥298.00/件', stock: 73, tags: ['多规格 4色'] },
];
