import { isValidBusinessCalendarDay } from '@marwinto/shared/calendar';

/** The day key of a typed day: 2026-3-1, 2026/03/01, 20260301, or 3-1 without its year. */
export function readTypedDay(text: string, today: string): string | undefined {
  const plain = text.trim().normalize('NFKC');
  const compact = /^(\d{4})(\d{2})(\d{2})$/.exec(plain);
  const parts = compact ? compact.slice(1) : plain.split(/[-/.年月]/).map((part) => part.replace(/日$/, ''));
  const [year = '', month = '', day = ''] = parts.length === 2 ? [yearOf(parts[0], today), ...parts] : parts;
  const key = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return parts.length <= 3 && isValidBusinessCalendarDay(key) ? key : undefined;
}

/** Far ahead of today is last year: who types 12-24 in January looks back. */
function yearOf(month: string | undefined, today: string): string {
  const [year = 0, thisMonth = 0] = today.split('-').map(Number);
  return String(Number(month) > thisMonth + 6 ? year - 1 : year);
}
