import type { SpecRegistration } from '@marwinto/shared/bridge';
import { cleanAttributeName } from '@marwinto/shared/sku';
import { isRecord } from '@marwinto/shared/text';

const MAX_NAME_LENGTH = 64;

/** A colour and a size that the user has named on a line, or nothing where he hasn't. */
export function normalizeDesktopSpecRegistration(value: unknown): SpecRegistration | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw new Error('规格登记无效');
  const { colorName, sizeName } = value;
  if (typeof colorName !== 'string' || typeof sizeName !== 'string') throw new Error('请填写颜色和尺码');
  const registration = { colorName: cleanAttributeName(colorName), sizeName: cleanAttributeName(sizeName) };
  const isValid = Object.values(registration).every((name) => name !== '' && name.length <= MAX_NAME_LENGTH);
  if (!isValid) throw new Error('请填写有效颜色和尺码');
  return registration;
}
