/*
 * Shows the scanner's mode, the key it sends after a code, and the prefix of its codes. Each edit
 * goes straight into the device record through settings.change, and the next value shown is read
 * from there, so the part holds no state and has no save button of its own.
 */
import { Choice, ChoiceField, Field, Fields, FormPart } from '../../controls/index.ts';
import type { Settings } from '../settings.ts';

/**
 * Used for both the hint and the input's maxLength, so the two can't drift apart.
 */
const LONGEST_PREFIX = 32;

/**
 * The values are what scannerMode holds; the labels are only for display and can change freely.
 */
const MODES = [
  { value: 'keyboard_wedge', label: '使用' },
  { value: 'disabled', label: '停用' },
] as const;

const SUFFIX_KEYS = [
  { value: 'Enter', label: 'Enter' },
  { value: 'Tab', label: 'Tab' },
] as const;

export function ScannerPart({ settings }: { readonly settings: Settings }) {
  const { scannerMode, suffixKey, scannerPrefix } = settings.values.device;
  return (
    <FormPart title="扫码枪">
      <Fields>
        <ChoiceField label="扫码枪">
          <Choice
            look="keys"
            label="扫码枪"
            options={MODES}
            value={scannerMode}
            onChange={(mode) => settings.change('device', { scannerMode: mode })}
          />
        </ChoiceField>
        <ChoiceField label="扫完发送">
          <Choice
            look="keys"
            label="扫完发送"
            options={SUFFIX_KEYS}
            value={suffixKey}
            onChange={(key) => settings.change('device', { suffixKey: key })}
          />
        </ChoiceField>
        <Field label="条码前缀" hint={`最多 ${LONGEST_PREFIX} 个字符`}>
          <input
            autoComplete="off"
            placeholder="没有就留空"
            maxLength={LONGEST_PREFIX}
            value={scannerPrefix}
            onChange={(event) => settings.change('device', { scannerPrefix: event.target.value })}
          />
        </Field>
      </Fields>
    </FormPart>
  );
}
