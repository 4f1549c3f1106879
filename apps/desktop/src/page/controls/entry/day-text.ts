import { isValidBusinessCalendarDay } from '@marwinto/shared/calendar';

/** The day key of a typed day: 2026-3-1, 2026/03/01, 20260301, or 3-1 for that day of the current year. */
export function readTypedDay(text: string, today: string): string | undefined {
  const plain = text.trim().normalize('NFKC');
  const compact = /^(\d{4})(\d{2})(\d{2})$/.exec(plain);
  const parts = compact ? compact.slice(1) : plain.split(/[-/.年月]/).map((part) => part.replace(/日$/, ''));
  const [year = '', month = '', day = ''] = parts.length === 2 ? [today.slice(0, 4), ...parts] : parts;
  const key = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return parts.length <= 3 && isValidBusinessCalendarDay(key) ? key : undefined;
}
