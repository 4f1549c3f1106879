import { measure, measureEach, report } from '@marwinto/tools/bench';
import { DAY_MS } from '../calendar/report-ranges.ts';
import { parseKeyboardWedgeBarcodeInput, resolveBarcodeScanMatch } from './barcode-scan.ts';
import { buildProductSearchIntent } from './search-intent.ts';
import { type ProductSearchRankable, sortUnifiedProductSearchResults } from './search-ranking.ts';

const NOW = Date.UTC(2026, 5, 1);
const MATERIALS = ['雪纺', '纯棉', '亚麻', '针织', '牛仔', '真丝', '蕾丝', '灯芯绒', '羊毛', '长绒棉'];
const STYLES = ['修身', '宽松', '复古', '法式', '韩版', '百搭', '休闲', '气质', '长袖', '短款'];
const GARMENTS = ['连衣裙', '衬衫', '上衣', '外套', '长裤', '半身裙', '毛衣', '卫衣', '风衣', '打底衫'];

const pick = (words: readonly string[], index: number): string => words[index % words.length] ?? '';

function recalledProducts(count: number, prefix: string): readonly ProductSearchRankable[] {
  return Array.from({ length: count }, (_, index) => {
    const name = pick(MATERIALS, index * 7) + pick(STYLES, index >> 3) + pick(GARMENTS, index >> 6);
    return {
      id: `row-${index}`,
      productBusinessId: `product-${index}`,
      productCode: `${prefix}${1000 + index} ${name}`,
      signals: {
        lastSaleAtMs: NOW - (index % 120) * DAY_MS,
        lastInboundAtMs: NOW - (index % 200) * DAY_MS,
        createdAt: NOW - (index % 365) * DAY_MS,
      },
    };
  });
}

const products = recalledProducts(5000, 'A');
for (const keyword of ['雪纺衫', '雪坊连衣群', 'A123 长袖', 'A1234']) {
  const rank = () =>
    sortUnifiedProductSearchResults(products, buildProductSearchIntent(keyword), 'selection', NOW);
  report(`rank 5,000 products for ${keyword}`, measure(rank), { maxMs: 30 });
}

const firstSearch = await measureEach(
  (round) =>
    sortUnifiedProductSearchResults(
      recalledProducts(5000, `R${round}-`),
      buildProductSearchIntent('雪纺衫'),
      'selection',
      NOW,
    ),
  { rounds: 10 },
);
report('rank 5,000 products never seen before', firstSearch);

const scanned = products.slice(0, 5).map(({ id }, index) => ({
  productBusinessId: id,
  barcode: `690123456789${index}`,
}));
report(
  'resolve one scan',
  measure(() => {
    const { identity } = parseKeyboardWedgeBarcodeInput('#6901234567892\r', { prefix: '#' });
    return resolveBarcodeScanMatch(identity, scanned);
  }),
  { maxMs: 0.1 },
);
