/*
 * Keeps the wording for weight, length and area in one table: settings texts, table headers, and
 * the examples and hints for prompts. Two lookups hand out whole entries, by one dimension or by a
 * list of them. Labels come from the measure units module, while the refusal of a custom base unit
 * name takes its settings title from here.
 */
import { type ContinuousUnitId, MEASURE_DIMENSION_LABELS, type MeasureDimension } from './measure-units.ts';

/** The texts that come with a dimension: in the settings, and in the prompts that read papers and speech. */
export interface MeasureDimensionSpec {
  readonly dimension: MeasureDimension;
  readonly label: string;
  readonly defaultUnitId: ContinuousUnitId;
  /**
   * Quoted in the refusal of a custom base unit name, so the user is sent to a switch of this
   * title. The refusal of 方 spells out 「面积商品」 itself and has to be changed along with the area
   * title.
   */
  readonly settingsTitle: string;
  readonly settingsDescription: string;
  /** Table headers that stand over quantities in this dimension. */
  readonly ocrHeaderQuantityAliases: readonly string[];
  /** Separated by "、", as are the header examples. */
  readonly ocrPromptQuantityExamples: string;
  readonly ocrPromptHeaderExamples: string;
  /**
   * Whole sentences on what must not be taken for this dimension, such as clothing size M for
   * metres. Empty where there is nothing to tell apart, as for weight.
   */
  readonly ocrPromptDisambiguationHints: readonly string[];
  /**
   * Pairs of a phrase and the fields to fill. `rawUnit` isn't always a unit id: 平方 stays as it is
   * written, while 两米五 gives "m".
   */
  readonly salesOcrColloquialExamples: readonly string[];
  readonly salesOcrDisambiguationHints: readonly string[];
  /**
   * Groups of spoken names separated by "，", each with an arrow to the unit id that it stands for.
   */
  readonly screenAgentSpokenUnitMap: string;
  readonly screenAgentColloquialExamples: string;
  /**
   * Quantity and prices may use different units: in the weight example 501 is in g, the cost per
   * jin (`deal`) and the retail price per kg (`archiveRetail`).
   */
  readonly screenAgentPriceExample: string;
  /** Whether a spoken 两 is understood as 50 grams. */
  readonly supportsJinLiangVoice: boolean;
}

/**
 * The Record type demands an entry for each dimension, so the lookup below needs no fallback.
 */
export const MEASURE_DIMENSION_SPECS: Readonly<Record<MeasureDimension, MeasureDimensionSpec>> = {
  weight: {
    dimension: 'weight',
    label: MEASURE_DIMENSION_LABELS.weight,
    defaultUnitId: 'kg',
    settingsTitle: '称重商品',
    settingsDescription: '开启后，新建商品时可选择按重量计价（kg / 斤 / g）',
    ocrHeaderQuantityAliases: ['重量', '净重', '毛重', '斤数'],
    ocrPromptQuantityExamples: '2.5kg、5斤、半斤、500g',
    ocrPromptHeaderExamples: '重量(kg)、净重/斤、单价(元/斤)',
    ocrPromptDisambiguationHints: [],
    salesOcrColloquialExamples: ['「半斤」→ rawQuantity: 0.5, rawUnit: "斤"'],
    salesOcrDisambiguationHints: [],
    screenAgentSpokenUnitMap: '公斤/千克/kg→kg，斤/市斤→jin，克/g→g',
    screenAgentColloquialExamples: '一斤半=1.5斤，两斤=2斤，三斤二两=3.2斤，半斤=0.5斤',
    screenAgentPriceExample:
      '「红豆来501克，进价每斤6元，零售价每公斤18元」：quantity=501、unit=g、costPrice=6、retailPrice=18、measureDraft.priceUnits={deal:"jin",archiveRetail:"kg"}',
    supportsJinLiangVoice: true,
  },
  length: {
    dimension: 'length',
    label: MEASURE_DIMENSION_LABELS.length,
    defaultUnitId: 'm',
    settingsTitle: '长度商品',
    settingsDescription: '开启后，新建商品时可选择按长度计价（m / cm）',
    ocrHeaderQuantityAliases: ['长度', '米数'],
    ocrPromptQuantityExamples: '2.5m、150cm、2米5',
    ocrPromptHeaderExamples: '长度(m)、米数、单价(元/m)',
    ocrPromptDisambiguationHints: [
      '区分服装尺码 M 与长度单位 m：尺码列的 M、L、XL 或 尺码(M) 属于尺码，不可当作米（m）；仅在长度/米数列或 2.5m、150cm 等数量上下文提取为长度单位，禁用「尺」与「mm」',
    ],
    salesOcrColloquialExamples: [
      '「两米五」→ rawQuantity: 2.5, rawUnit: "m"',
      '「150厘米」→ rawQuantity: 150, rawUnit: "cm"',
    ],
    salesOcrDisambiguationHints: [
      '严禁把服装尺码 M 当成长度米（m）；严禁把「尺」识别为米或厘米，无法识别或不支持时填 null',
    ],
    screenAgentSpokenUnitMap: '米/公尺/m→m，厘米/公分/cm→cm',
    screenAgentColloquialExamples: '两米半=2.5m，两米五=2.5m，150厘米=150cm（可换算为1.5m）',
    screenAgentPriceExample:
      '「帆布来150厘米，进价每米12元，零售价每米20元」：quantity=150、unit=cm、costPrice=12、retailPrice=20、measureDraft.priceUnits={deal:"m",archiveRetail:"m"}',
    supportsJinLiangVoice: false,
  },
  area: {
    dimension: 'area',
    label: MEASURE_DIMENSION_LABELS.area,
    defaultUnitId: 'm2',
    settingsTitle: '面积商品',
    settingsDescription: '开启后，新建商品时可选择按面积计价（㎡）',
    ocrHeaderQuantityAliases: ['面积', '平米数', '平方数'],
    ocrPromptQuantityExamples: '12.5㎡、12.5平方、8.5平米',
    ocrPromptHeaderExamples: '面积(㎡)、平米数、单价(元/㎡)',
    ocrPromptDisambiguationHints: [
      '仅将 m2、m²、㎡、平米、平方、平方米 识别为平方米，禁止将单独的「方」或「c㎡」当作面积单位',
    ],
    salesOcrColloquialExamples: [
      '「12.5平方」→ rawQuantity: 12.5, rawUnit: "平方"',
      '「8.5㎡」→ rawQuantity: 8.5, rawUnit: "㎡"',
    ],
    salesOcrDisambiguationHints: ['禁止将单独的「方」识别为平方米（㎡），无法识别或不支持时填 null'],
    screenAgentSpokenUnitMap: '平方米/平方/平米/㎡/m2/m²→m2',
    screenAgentColloquialExamples: '12.5平方=12.5㎡，8平米=8㎡',
    screenAgentPriceExample: '「贴膜来12.5平方，零售价每平米80元」：quantity=12.5、unit=m2、retailPrice=80',
    supportsJinLiangVoice: false,
  },
};

export function getMeasureDimensionSpec(dimension: MeasureDimension): MeasureDimensionSpec {
  return MEASURE_DIMENSION_SPECS[dimension];
}

/**
 * Entries come in the order asked for, and a repeated dimension is repeated.
 */
export function getMeasureDimensionSpecs(
  dimensions: readonly MeasureDimension[],
): readonly MeasureDimensionSpec[] {
  return dimensions.map(getMeasureDimensionSpec);
}
