import { cleanAttributeName, isReservedSkuAttributeName, isSameLetterSize } from '@marwinto/shared/sku';

/** The names of one axis: those to choose from, and those ticked, in the order in which they were. */
export interface AxisChoice {
  readonly choices: readonly string[];
  readonly ticked: readonly string[];
  readonly query: string;
  /** What was entered before all choices are known, and how it is to be taken then; undefined from then on. */
  readonly early: ReadonlyMap<string, Take> | undefined;
}

type Take = (axis: AxisChoice) => AxisChoice | null;

export const RESERVED_NAME_MESSAGE =
  '「均色」「均码」为系统保留名称，请填写具体名称（如：常规、通用、S/M/L）';

function usableNames(names: readonly string[]): readonly string[] {
  return names.map((name) => name.trim()).filter((name) => name && !isReservedSkuAttributeName(name));
}

export function startAxisChoice(names: readonly string[]): AxisChoice {
  const choices = [...new Set(usableNames(names))];
  return { choices, ticked: choices, query: '', early: new Map() };
}

/** Adds all other names that there are, and takes what was entered early as if they had been there. */
export function withAllChoices(axis: AxisChoice, names: readonly string[]): AxisChoice {
  const { choices, ticked, query, early } = axis;
  if (!early) return axis;
  const known = choices.filter((name) => !early.has(name));
  let settled: AxisChoice = {
    choices: [...new Set([...known, ...usableNames(names)])],
    ticked: [],
    query: '',
    early: undefined,
  };
  for (const name of ticked) {
    const take = early.get(name);
    settled = take?.({ ...settled, query: name }) ?? tickName(settled, name, true);
  }
  return { ...settled, query };
}

export function tickName(axis: AxisChoice, name: string, isTicked: boolean): AxisChoice {
  const others = axis.ticked.filter((other) => other !== name);
  return { ...axis, ticked: isTicked ? [...others, name] : others };
}

/** The choice that the query names already, whatever its case and its way to write a size; 白 is 白色. */
export function findNamedChoice({
  choices,
  query,
}: Pick<AxisChoice, 'choices' | 'query'>): string | undefined {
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
  if (axis.early) return addTypedName(axis, takeQuery);
  const query = axis.query.trim();
  const [hit = '', another] = matchingChoices(axis);
  const isMeant = hit.startsWith(query) && !another && !/\d/.test(query);
  return addTypedName(isMeant ? { ...axis, query: hit } : axis);
}

/** Ticks what was typed, as a new name if need be; null when the name is reserved. */
export function addTypedName(axis: AxisChoice, take: Take = addTypedName): AxisChoice | null {
  const { choices, ticked, early } = axis;
  const name = cleanAttributeName(axis.query);
  if (!name) return axis;
  if (isReservedSkuAttributeName(name)) return null;
  const choice = early ? name : (findNamedChoice(axis) ?? name);
  const isKnown = choices.includes(choice);
  return {
    choices: isKnown ? choices : [...choices, choice],
    ticked: ticked.includes(choice) ? ticked : [...ticked, choice],
    query: '',
    early: early && !isKnown ? new Map(early).set(choice, take) : early,
  };
}
