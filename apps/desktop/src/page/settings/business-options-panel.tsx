import { MEASURE_DIMENSIONS, type MeasureDimension } from '@marwinto/shared/units';
import { use } from 'react';
import {
  Check,
  ConfirmationContext,
  FromTo,
  Notice,
  PanelBody,
  PanelHeader,
  Toolbar,
  WHOLE_FIGURE,
} from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import { SectionForm, useSettingsNote } from './section-form.tsx';
import type { Settings } from './settings.ts';
import { POINTS_RULE_LABELS } from './settings-forms.ts';
import type { PointsRule } from './settings-values.ts';

const DIMENSION_LABELS: Readonly<Record<MeasureDimension, string>> = {
  weight: '称重',
  length: '长度',
  area: '面积',
};

const MODE_QUESTIONS = {
  on: {
    title: '启用零售模式？',
    description: '启用后不能收取客户欠款，也不能核销；要收款须先关闭零售模式。',
    confirmLabel: '确认启用',
  },
  off: {
    title: '关闭零售模式？',
    description: '关闭后客户不能使用储值和积分，重新启用后恢复。',
    confirmLabel: '确认关闭',
  },
};

/** How the whole business sells and counts. */
export function BusinessOptionsPanel({ settings }: { readonly settings: Settings }) {
  const confirm = use(ConfirmationContext);
  const { view, drafts } = useStore(settings.store);
  const { online = false, permissions } = view?.business ?? {};
  const isOwner = permissions?.isSuperAdmin === true;
  const isOwnersAlone = !online || !isOwner;
  const { retail } = settings.values;
  const note = useSettingsNote(settings);

  async function saveMode(): Promise<void> {
    const isSwitched = drafts.retail?.enabled !== undefined;
    const question = MODE_QUESTIONS[retail.enabled ? 'on' : 'off'];
    if (!isSwitched || (await confirm?.(question))) await settings.save('retail');
  }

  return (
    <>
      <PanelHeader
        title="零售、计量与条码"
        note={view && !isOwner ? '零售模式、计量与条码仅超级管理员可修改' : note}
      />
      <PanelBody>
        <SectionForm
          settings={settings}
          section="retail"
          title="零售"
          action="保存零售模式"
          isLocked={isOwnersAlone}
          onSubmit={() => void saveMode()}
        >
          {({ values, change, disabled }) => (
            <Check checked={values.enabled} disabled={disabled} onChange={(enabled) => change({ enabled })}>
              启用零售模式（禁用挂账与核销）
            </Check>
          )}
        </SectionForm>
        {retail.enabled && (
          <PointsForm
            settings={settings}
            isLocked={!online || !(isOwner || permissions?.canEditMerchant)}
            // The server takes no points until the retail mode is saved.
            waitsFor={drafts.retail && '请先保存零售模式'}
          />
        )}
        <SectionForm
          settings={settings}
          section="measure"
          title="计量"
          action="保存计量方式"
          isLocked={isOwnersAlone}
        >
          {({ values, change, disabled }) => (
            <Toolbar wrap>
              {MEASURE_DIMENSIONS.map((dimension) => (
                <Check
                  key={dimension}
                  checked={values[dimension]}
                  disabled={disabled}
                  onChange={(isMeasured) => change({ [dimension]: isMeasured })}
                >
                  {DIMENSION_LABELS[dimension]}
                </Check>
              ))}
            </Toolbar>
          )}
        </SectionForm>
        <SectionForm
          settings={settings}
          section="barcode"
          title="条码"
          note="只影响手机端"
          action="保存条码设置"
          isLocked={isOwnersAlone}
        >
          {({ values, change, disabled }) => (
            <Check checked={values.enabled} disabled={disabled} onChange={(enabled) => change({ enabled })}>
              启用商品条码
            </Check>
          )}
        </SectionForm>
      </PanelBody>
    </>
  );
}

interface PointsFormProps {
  readonly settings: Settings;
  readonly isLocked: boolean;
  readonly waitsFor: string | undefined;
}

function PointsForm(props: PointsFormProps) {
  return (
    <SectionForm {...props} section="retailPoints" title="积分" action="保存积分设置">
      {({ values, problems, change, disabled }) => {
        const field = (rule: PointsRule) => (
          <input
            {...WHOLE_FIGURE}
            aria-label={POINTS_RULE_LABELS[rule]}
            inputMode="numeric"
            autoComplete="off"
            disabled={props.isLocked}
            aria-invalid={problems[rule] !== undefined}
            value={values[rule]}
            onChange={(event) => change({ [rule]: event.target.value })}
          />
        );
        return (
          <>
            <Check checked={values.enabled} disabled={disabled} onChange={(enabled) => change({ enabled })}>
              启用零售积分
            </Check>
            {(values.enabled || Object.keys(problems).length > 0) && (
              <Toolbar wrap>
                <FromTo>
                  每消费 {field('earnYuan')} 元得 {field('earnPoints')} 分
                </FromTo>
                <FromTo>
                  每 {field('redeemPoints')} 分抵 {field('redeemYuan')} 元
                </FromTo>
                <FromTo>最多抵 {field('maxRedeemPercent')} %</FromTo>
              </Toolbar>
            )}
            <Notice tone="error">{Object.values(problems).join('\n')}</Notice>
          </>
        );
      }}
    </SectionForm>
  );
}
