export interface VoidLinkedReceiptItem {
  /** "single": the receipt pays this sale alone and nothing is left of it. */
  readonly scope?: string | null | undefined;
  readonly isAlreadyVoided?: boolean | null | undefined;
}

/** The texts that tell the user what a sale's void does to its receipts. */
export interface VoidLinkedReceiptsEffect {
  readonly activeCount: number;
  readonly hasSingleScope: boolean;
  readonly hasMultiScope: boolean;
  readonly confirmClause: string;
  readonly reopenClause: string;
  readonly bannerClause: string;
  readonly successMessage: string;
}

export function describeSalesOrderVoidLinkedReceiptsEffect(
  linkedReceipts: readonly VoidLinkedReceiptItem[] | null | undefined,
): VoidLinkedReceiptsEffect {
  const active = (linkedReceipts ?? []).filter(({ isAlreadyVoided }) => !isAlreadyVoided);
  const activeCount = active.length;
  const hasSingleScope = active.some(({ scope }) => scope === 'single');
  const hasMultiScope = active.some(({ scope }) => scope !== 'single');
  return {
    activeCount,
    hasSingleScope,
    hasMultiScope,
    ...voidTexts(activeCount, hasSingleScope, hasMultiScope),
  };
}

function voidTexts(count: number, hasSingleScope: boolean, hasMultiScope: boolean) {
  if (count === 0) {
    return { confirmClause: '', reopenClause: '', bannerClause: '', successMessage: '销售单已作废' };
  }
  if (!hasMultiScope) {
    return {
      confirmClause: `关联的 ${count} 笔独享收款将一并作废。`,
      reopenClause: '关联的独享收款将一并作废。',
      bannerClause: '关联的独享收款将一并作废。',
      successMessage: '销售单已作废（关联独享收款已一并作废）',
    };
  }
  if (!hasSingleScope) {
    return {
      confirmClause: `关联的 ${count} 笔有效收款将保留并自动转为客户预收款。`,
      reopenClause: '关联收款会保留并转为客户预收款。',
      bannerClause: '作废后关联收款将保留并自动转为客户预收款。',
      successMessage: '销售单已作废（关联收款已保留为预收）',
    };
  }
  return {
    confirmClause: `关联的 ${count} 笔有效收款中，独享收款将一并作废，跨单收款将保留并转为客户预收款。`,
    reopenClause: '其中独享收款将一并作废，跨单收款将保留并转为客户预收款。',
    bannerClause: '其中独享收款将一并作废，跨单收款将保留并转为客户预收款。',
    successMessage: '销售单已作废（独享收款已作废，跨单收款已保留为预收）',
  };
}
