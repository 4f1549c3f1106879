/** How an input takes what is said. */
export type VoiceInputKind = 'text' | 'integer' | 'decimal';

export const QUICK_SALE_TRANSCRIPT = 'quickSale.transcript';
export const AI_CHAT_MESSAGE = 'aiChat.message';
export const PURCHASE_AGENT_TRANSCRIPT = 'purchaseAgent.transcript';
export const PRODUCT_LIST_SEARCH = 'productList.search';
export const QUANTITY_INTEGER = 'quantity.integer';
export const QUANTITY_DECIMAL = 'quantity.decimal';
export const PRICE_DECIMAL = 'price.decimal';
export const PLAIN_TEXT_FIELD = 'plainText.field';
export const PARTNER_SEARCH_FIELD = 'partnerSearch.field';
export const STATEMENT_SEARCH_FIELD = 'statementSearch.field';
export const PRODUCT_CODE_FIELD = 'productCode.field';
export const ATTRIBUTE_SIZE_FIELD = 'attributeSize.field';
export const IPV4_ADDRESS_FIELD = 'ipv4Address.field';
export const ORDER_BILL_SEARCH = 'orderBill.search';
export const DOCUMENT_CENTER_SEARCH = 'documentCenter.search';

/** The purposes that fill one field or search box. The others carry whole sentences. */
export const FORM_VOICE_PURPOSE_IDS = [
  PRODUCT_LIST_SEARCH,
  QUANTITY_INTEGER,
  QUANTITY_DECIMAL,
  PRICE_DECIMAL,
  PLAIN_TEXT_FIELD,
  PARTNER_SEARCH_FIELD,
  STATEMENT_SEARCH_FIELD,
  PRODUCT_CODE_FIELD,
  ATTRIBUTE_SIZE_FIELD,
  IPV4_ADDRESS_FIELD,
  ORDER_BILL_SEARCH,
  DOCUMENT_CENTER_SEARCH,
] as const;
export type FormVoicePurposeId = (typeof FORM_VOICE_PURPOSE_IDS)[number];
export type VoicePurposeId =
  | FormVoicePurposeId
  | typeof QUICK_SALE_TRANSCRIPT
  | typeof AI_CHAT_MESSAGE
  | typeof PURCHASE_AGENT_TRANSCRIPT;

export const PRODUCT_LIST_SEARCH_PLACEHOLDER = '输入款号名称...';
export const CART_PRODUCT_SEARCH_PLACEHOLDER = '搜索商品款号名称';

export interface VoiceNormalizeInput {
  readonly rawText: string;
  /** The recogniser, where it matters. */
  readonly engine?: string | undefined;
}

export interface VoiceCandidate {
  readonly text: string;
  /** 'alternative' for each reading of a text that has several; then there is no primary one. */
  readonly kind: 'primary' | 'alternative';
}

export interface VoiceNormalizeResult {
  /** Empty when nothing usable was said, or when the speaker has to be asked. */
  readonly primary: string;
  readonly candidates: readonly VoiceCandidate[];
  readonly appliedSteps: readonly string[];
}

export type VoicePurposeHandler = (input: VoiceNormalizeInput) => VoiceNormalizeResult;

const INPUT_KINDS: Readonly<Record<VoicePurposeId, VoiceInputKind>> = {
  [QUICK_SALE_TRANSCRIPT]: 'text',
  [AI_CHAT_MESSAGE]: 'text',
  [PURCHASE_AGENT_TRANSCRIPT]: 'text',
  [PRODUCT_LIST_SEARCH]: 'text',
  [QUANTITY_INTEGER]: 'integer',
  [QUANTITY_DECIMAL]: 'decimal',
  [PRICE_DECIMAL]: 'decimal',
  [PLAIN_TEXT_FIELD]: 'text',
  [PARTNER_SEARCH_FIELD]: 'text',
  [STATEMENT_SEARCH_FIELD]: 'text',
  [PRODUCT_CODE_FIELD]: 'text',
  [ATTRIBUTE_SIZE_FIELD]: 'text',
  [IPV4_ADDRESS_FIELD]: 'text',
  [ORDER_BILL_SEARCH]: 'text',
  [DOCUMENT_CENTER_SEARCH]: 'text',
};

function isVoicePurposeId(purposeId: string): purposeId is VoicePurposeId {
  return Object.hasOwn(INPUT_KINDS, purposeId);
}

export function getVoicePurposeInputKind(purposeId: string): VoiceInputKind {
  if (!isVoicePurposeId(purposeId)) throw new Error(`Unknown voice purpose input kind: ${purposeId}`);
  return INPUT_KINDS[purposeId];
}

/** Throws when a form's purpose has no input kind. */
export function assertFormVoicePurposeMeta(): void {
  for (const purposeId of FORM_VOICE_PURPOSE_IDS) getVoicePurposeInputKind(purposeId);
}
