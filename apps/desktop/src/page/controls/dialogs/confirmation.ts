import { createContext } from 'react';

export interface ConfirmationRequest {
  readonly title: string;
  readonly description: string;
  readonly confirmLabel: string;
}

/** Answers whether the user has confirmed. */
export type Confirm = (request: ConfirmationRequest) => Promise<boolean>;

/** Empty outside a `ConfirmationProvider`. */
export const ConfirmationContext = createContext<Confirm | null>(null);

export function confirmClear(subject: string, description: string): ConfirmationRequest {
  return { title: `清空${subject}？`, description, confirmLabel: '确认清空' };
}

export function confirmDelete(subject: string, description: string): ConfirmationRequest {
  return { title: `删除${subject}？`, description, confirmLabel: '确认删除' };
}

export function confirmDiscard(subject: string): ConfirmationRequest {
  return {
    title: `${subject}还没保存`,
    description: '离开后，本次修改会丢失。要放弃修改吗？',
    confirmLabel: '放弃修改',
  };
}

export function confirmVoid(subject: string, description: string): ConfirmationRequest {
  return { title: `作废${subject}？`, description, confirmLabel: '确认作废' };
}

export function confirmReopen(subject: string, description: string): ConfirmationRequest {
  return { title: `作废并重开${subject}？`, description, confirmLabel: '确认作废并重开' };
}
