import { SPEC_AXIS_LABEL_MAX_LENGTH } from '@marwinto/shared/tenant';
import { BASE_UNIT_MAX_LENGTH } from '@marwinto/shared/units';
import { Check, Field, Fields, PanelBody, PanelHeader, Toolbar } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import { SectionForm, useSettingsNote } from './section-form.tsx';
import type { Settings } from './settings.ts';
import type { SettingsValues } from './settings-values.ts';

const LONGEST_FOOTER = 500;

const PRINTED: Readonly<Record<Exclude<keyof SettingsValues['tenantPrint'], 'footerContact'>, string>> = {
  showProductBarcode: '商品条码',
  showCumulativeDebt: '累计欠款',
  showRepurchaseMark: '补货标记',
  showCustomerPhone: '客户电话',
};

interface PartProps {
  readonly settings: Settings;
  readonly isLocked: boolean;
}

/** The settings that all shops of the business share. */
export function TenantSection({ settings }: { readonly settings: Settings }) {
  const { view } = useStore(settings.store);
  const note = useSettingsNote(settings);
  const { isSuperAdmin = false, canEditMerchant = false } = view?.business.permissions ?? {};
  const owners = { settings, isLocked: !isSuperAdmin };
  return (
    <>
      <PanelHeader
        title="单位、规格与小票"
        note={view && !isSuperAdmin ? '小票、基本单位与规格名称仅超级管理员可修改' : note}
      />
      <PanelBody>
        <ReceiptPart {...owners} />
        <BaseUnitPart {...owners} />
        <SectionForm
          settings={settings}
          section="packUnit"
          title="包装单位"
          note="只影响手机端"
          action="保存包装单位"
          isLocked={!canEditMerchant}
        >
          {({ values, change, disabled }) => (
            <Check
              checked={values.packUnitEnabled}
              disabled={disabled}
              onChange={(packUnitEnabled) => change({ packUnitEnabled })}
            >
              按手、按箱卖货
            </Check>
          )}
        </SectionForm>
        <SpecAxisPart {...owners} />
      </PanelBody>
    </>
  );
}

function ReceiptPart({ settings, isLocked }: PartProps) {
  return (
    <SectionForm
      settings={settings}
      section="tenantPrint"
      title="小票"
      action="保存小票设置"
      isLocked={isLocked}
    >
      {({ values, change, disabled }) => (
        <>
          <Field label="底部信息" hint={`${values.footerContact.length} / ${LONGEST_FOOTER}`}>
            <textarea
              rows={4}
              maxLength={LONGEST_FOOTER}
              disabled={isLocked}
              value={values.footerContact}
              onChange={(event) => change({ footerContact: event.target.value })}
            />
          </Field>
          <Toolbar wrap>
            {Object.entries(PRINTED).map(([field, label]) => (
              <Check
                key={field}
                checked={values[field as keyof typeof PRINTED]}
                disabled={disabled}
                onChange={(isPrinted) => change({ [field]: isPrinted })}
              >
                {label}
              </Check>
            ))}
          </Toolbar>
        </>
      )}
    </SectionForm>
  );
}

function BaseUnitPart({ settings, isLocked }: PartProps) {
  return (
    <SectionForm
      settings={settings}
      section="baseUnit"
      title="基本单位"
      action="保存基本单位"
      isLocked={isLocked}
    >
      {({ values, change }) => (
        <Fields>
          <Field label="默认">
            <input
              autoComplete="off"
              maxLength={BASE_UNIT_MAX_LENGTH}
              disabled={isLocked}
              value={values.defaultBaseUnit}
              onChange={(event) => change({ defaultBaseUnit: event.target.value })}
            />
          </Field>
          <Field size="l" label="可选" hint="用顿号隔开">
            <input
              autoComplete="off"
              disabled={isLocked}
              value={values.presetBaseUnits}
              onChange={(event) => change({ presetBaseUnits: event.target.value })}
            />
          </Field>
        </Fields>
      )}
    </SectionForm>
  );
}

function SpecAxisPart({ settings, isLocked }: PartProps) {
  return (
    <SectionForm
      settings={settings}
      section="specAxisLabels"
      title="规格名称"
      action="保存规格名称"
      isLocked={isLocked}
    >
      {({ values, problems, change }) => (
        <Fields>
          {(['specAxisColor', 'specAxisSize'] as const).map((field, index) => (
            <Field key={field} size="m" label={index === 0 ? '第一种' : '第二种'} error={problems[field]}>
              <input
                autoComplete="off"
                maxLength={SPEC_AXIS_LABEL_MAX_LENGTH}
                disabled={isLocked}
                value={values[field]}
                onChange={(event) => change({ [field]: event.target.value })}
              />
            </Field>
          ))}
        </Fields>
      )}
    </SectionForm>
  );
}
