import { cleanAttributeName, isReservedSkuAttributeName, isSameLetterSize } from '@marwinto/shared/sku';

/** The names of one axis: those to choose from, and those ticked, in the order in which they were. */
export interface AxisChoice {
  readonly choices: readonly string[];
  readonly ticked: readonly string[];
  readonly query: string;
}

export const RESERVED_NAME_MESSAGE =
  '「均色」「均码」为系统保留名称，请填写具体名称（如：常规、通用、S/M/L）';

function usableNames(names: readonly string[]): readonly string[] {
  return names.map((name) => name.trim()).filter((name) => name && !isReservedSkuAttributeName(name));
}

export function startAxisChoice(names: readonly string[]): AxisChoice {
  const choices = [...new Set(usableNames(names))];
  return { choices, ticked: choices, query: '' };
}

export function withChoices(axis: AxisChoice, names: readonly string[]): AxisChoice {
  return { ...axis, choices: [...new Set([...axis.choices, ...usableNames(names)])] };
}

export function tickName(axis: AxisChoice, name: string, isTicked: boolean): AxisChoice {
  const others = axis.ticked.filter((other) => other !== name);
  return { ...axis, ticked: isTicked ? [...others, name] : others };
}

/** The choice that the query names already, whatever its case and its way to write a size; 白 is 白色. */
export function findNamedChoice({ choices, query }: AxisChoice): string | undefined {
  const name = cleanAttributeName(query).toLowerCase();
  if (!name) return undefined;
  const isSame = (choice: string) => choice === `${name}色` || isSameLetterSize(choice, name);
  return choices.find((choice) => choice.toLowerCase() === name) ?? choices.find(isSame);
}

export function matchingChoices(axis: AxisChoice): readonly string[] {
  const part = axis.query.trim().toLowerCase();
  if (!part) return axis.choices;
  const named = findNamedChoice(axis);
  return axis.choices.filter((choice) => choice === named || choice.toLowerCase().includes(part));
}

/** Ticks the only name that the query begins, as 卡其 does 卡其色; 红 isn't 酒红, and 10 isn't 100. */
export function takeQuery(axis: AxisChoice): AxisChoice | null {
  const query = axis.query.trim();
  const [hit = '', another] = matchingChoices(axis);
  const isMeant = hit.startsWith(query) && !another && !/\d/.test(query);
  return addTypedName(isMeant ? { ...axis, query: hit } : axis);
}

/** Ticks what was typed, as a new name if need be; null when the name is reserved. */
export function addTypedName(axis: AxisChoice): AxisChoice | null {
  const name = cleanAttributeName(axis.query);
  if (!name) return axis;
  if (isReservedSkuAttributeName(name)) return null;
  const choice = findNamedChoice(axis) ?? name;
  return {
    choices: axis.choices.includes(choice) ? axis.choices : [...axis.choices, choice],
    ticked: axis.ticked.includes(choice) ? axis.ticked : [...axis.ticked, choice],
    query: '',
  };
}
