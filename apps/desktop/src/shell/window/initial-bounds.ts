import type { Display, Rectangle } from '@marwinto/desktop-host';

export const DEFAULT_WIDTH = 1280;
export const DEFAULT_HEIGHT = 800;
export const DEFAULT_MIN_WIDTH = 1024;
export const DEFAULT_MIN_HEIGHT = 700;

/** How much of the window must lie on a display for its title to be within reach. */
const MIN_VISIBLE_WIDTH = 120;
const MIN_VISIBLE_HEIGHT = 80;

export interface InitialBounds {
  readonly width: number;
  readonly height: number;
  readonly maximized: boolean;
  /** Without a position the system places the window. */
  readonly x?: number;
  readonly y?: number;
}

interface SizeDefaults {
  readonly width?: number;
  readonly height?: number;
  readonly minWidth?: number;
  readonly minHeight?: number;
}

/** Where the window opens: as it was left, as far as the saved state and the displays of today allow. */
export function resolveInitialBounds(
  saved: object | null,
  displays: readonly Partial<Display>[],
  {
    width = DEFAULT_WIDTH,
    height = DEFAULT_HEIGHT,
    minWidth = DEFAULT_MIN_WIDTH,
    minHeight = DEFAULT_MIN_HEIGHT,
  }: SizeDefaults = {},
): InitialBounds {
  const state: Readonly<Record<string, unknown>> = { ...saved };
  const size = {
    width: Math.max(minWidth, roundedNumber(state.width) ?? width),
    height: Math.max(minHeight, roundedNumber(state.height) ?? height),
    maximized: Boolean(state.maximized),
  };
  const x = roundedNumber(state.x);
  const y = roundedNumber(state.y);
  if (x === undefined || y === undefined) return size;
  const bounds = { x, y, ...size };
  const isVisible = displays.length === 0 || displays.some((display) => shows(display, bounds));
  return isVisible ? bounds : size;
}

function roundedNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : undefined;
}

function shows({ workArea, bounds }: Partial<Display>, window: Rectangle): boolean {
  const area = workArea ?? bounds;
  if (!area) return false;
  return (
    overlap(area.x, area.width, window.x, window.width) >= MIN_VISIBLE_WIDTH &&
    overlap(area.y, area.height, window.y, window.height) >= MIN_VISIBLE_HEIGHT
  );
}

function overlap(start: number, length: number, otherStart: number, otherLength: number): number {
  return Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart);
}
