import type { ConfirmationRequest } from '../../controls/index.ts';

/** Asked before the copy of a recorded document takes the place of what is on the bill. */
export const REPLACE_BY_COPY: ConfirmationRequest = {
  title: '替换当前开单草稿？',
  description: '当前清单还没有保存。复制单据会替换当前清单、金额和备注，取消可保留当前草稿。',
  confirmLabel: '替换草稿',
};
