import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { describeAutoSettlementPreview, planAutoSettlementAllocation } from '@marwinto/shared/finance';
import { toCents, yuanText } from '@marwinto/shared/money';
import { account } from '../account.ts';
import { Button, Notice } from '../controls/index.ts';
import { useAnswer } from '../state/index.ts';

export interface SettlementPreviewProps {
  readonly direction: 'receipt' | 'payment';
  readonly partner: AdminPartnerItem;
  readonly amount: number | null;
  /** Fills in the whole debt as the amount. */
  readonly onFill: (amount: number) => void;
}

/** Shows which debts the money will settle. Without the right to see them, or an answer, it shows nothing. */
export function SettlementPreview({ direction, partner, amount, onFill }: SettlementPreviewProps) {
  const { id, balance } = partner;
  const { answer } = useAnswer(
    `${id} ${balance}`,
    () => account.settlementPreview(direction, id),
    '读取未结单据失败',
  );
  if (!answer || answer.retail) return null;
  const { balance: owed, candidates } = answer;
  const canFill = amount === null && toCents(owed) > 0;
  // After a booking a word about an advance would seem to be about the money that was just booked.
  if (amount === null && !canFill) return null;
  const plan = planAutoSettlementAllocation({ amount: amount ?? 0, partnerBalance: owed, candidates });
  return (
    <Notice tone="info" label="核销预览">
      {/* First, right above the field that it fills. */}
      {canFill && (
        <Button size="sm" onClick={() => onFill(owed)}>
          填入欠款 {yuanText(owed)}
        </Button>
      )}
      <p>{describeAutoSettlementPreview(direction, plan)}</p>
    </Notice>
  );
}
