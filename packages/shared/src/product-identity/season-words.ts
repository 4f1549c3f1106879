/** Words of season, year and sale that stand beside a product's name without being part of it. */
const SEASON_STYLE_KEYWORDS: readonly string[] = [
  ...['春款', '春装', '春季', '夏款', '夏装', '夏季', '秋款', '秋装', '秋季', '冬款', '冬装', '冬季'],
  ...['春夏', '春夏款', '春夏装', '春夏季', '春夏新款', '秋冬', '秋冬款', '秋冬装', '秋冬季', '秋冬新款'],
  ...['夏秋', '夏秋款', '夏秋装'],
  ...['春', '夏', '秋', '冬'],
  ...['孟春', '仲春', '季春', '早春', '初春', '中春', '暮春', '末春', '晚春'],
  ...['孟夏', '仲夏', '季夏', '早夏', '初夏', '中夏', '盛夏', '晚夏', '末夏'],
  ...['孟秋', '仲秋', '季秋', '早秋', '初秋', '中秋', '深秋', '暮秋', '末秋', '晚秋'],
  ...['孟冬', '仲冬', '季冬', '早冬', '初冬', '中冬', '深冬', '暮冬', '末冬', '晚冬', '暖冬', '隆冬', '严冬'],
  ...['新款', '新品', '新版', '新装', '最新', '全新', '上新'],
  ...['年款', '年新款', '年新品', '年春', '年夏', '年秋', '年冬', '年春夏', '年秋冬'],
  ...['年春装', '年夏装', '年秋装', '年冬装', '年春季', '年夏季', '年秋季', '年冬季'],
  ...['SS', 'AW', 'FW', 'S', 'A', 'W', 'F', 'SP', 'SU', 'AU'],
  ...[
    '爆款',
    '热款',
    '热卖',
    '畅销',
    '人气',
    '经典款',
    '基础款',
    '百搭款',
    '限定',
    '限定款',
    '限量',
    '限量版',
  ],
  ...['独家', '特价', '清仓', '促销', '现货', '预售', '首发'],
];

/** "2024款" dates a product, "2024款号" labels its style number. */
const SEASON_MARKER = new RegExp(`^\\d{2,4}(?:${SEASON_STYLE_KEYWORDS.join('|')}|款(?!号))`);

/**
 * Longest first, so that a word isn't cut short by one inside it: taking 春 off 春装外套 would leave
 * 装外套. Latin marks such as SS are left out and stay in the name.
 */
const CHINESE_NOISE_WORDS = SEASON_STYLE_KEYWORDS.filter((word) => /[\u4e00-\u9fff]/.test(word)).sort(
  (a, b) => b.length - a.length,
);

/**
 * Only the start of the text counts, and the digits are required: 2024春款 passes, 春款 alone doesn't.
 */
export function beginsWithSeasonMarker(text: string): boolean {
  return SEASON_MARKER.test(text);
}

export function stripSeasonWords(text: string): string {
  let name = text;
  // Peels one word per round, so stacked words go too: 春季新款外套 loses 春季, then 新款. A leading digit
  // stops this loop.
  for (;;) {
    const word = CHINESE_NOISE_WORDS.find((noise) => name.startsWith(noise));
    if (!word) break;
    name = name.slice(word.length);
  }
  for (;;) {
    const word = CHINESE_NOISE_WORDS.find((noise) => name.endsWith(noise));
    // A text made up only of season words ends as an empty string.
    if (!word) return name;
    name = name.slice(0, -word.length);
  }
}
