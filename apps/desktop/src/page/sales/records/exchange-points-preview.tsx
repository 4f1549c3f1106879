import type { ExchangePointsPlan } from '@marwinto/shared/finance';
import { Notice, quantityText } from '../../controls/index.ts';

export interface ExchangePointsPreviewProps {
  readonly plan: ExchangePointsPlan | undefined;
  /** Whether the shop uses points at all. */
  readonly isVisible: boolean;
}

const SIGNED = { signed: true };

/** Shows how an exchange changes the customer's points. */
export function ExchangePointsPreview({ plan, isVisible }: ExchangePointsPreviewProps) {
  if (!plan || !isVisible) return null;
  const { pointsRefunded, pointsClawedBack, pointsEarned } = plan;
  const parts = [
    pointsRefunded > 0 && `返还抵扣 ${quantityText(pointsRefunded, SIGNED)} 分`,
    pointsClawedBack > 0 && `扣回赠送 ${quantityText(-pointsClawedBack)} 分`,
    pointsEarned > 0 && `换购获赠 ${quantityText(pointsEarned, SIGNED)} 分`,
  ].filter(Boolean);
  if (parts.length === 0) return null;
  const note = pointsClawedBack > 0 ? ' 赠送积分不足时可扣成负数，不影响退款。' : '';
  return (
    <Notice tone="info" label="退换货积分预览">
      {parts.join(' · ') + note}
    </Notice>
  );
}
