/** The colours of the window's own surfaces, each the value of a design token of the page. */
export interface ThemeColors {
  /** The page's canvas, shown before it paints. */
  readonly backgroundColor: string;
  /** The page's surface, behind the window's controls. */
  readonly overlayColor: string;
  /** The page's primary text, for the symbols of the controls. */
  readonly symbolColor: string;
}

const LIGHT: ThemeColors = { backgroundColor: '#F3F4F6', overlayColor: '#FFFFFF', symbolColor: '#111827' };
const DARK: ThemeColors = { backgroundColor: '#0E1420', overlayColor: '#161E2E', symbolColor: '#F1F5F9' };

export function resolveThemeColors(isDark: boolean): ThemeColors {
  return isDark ? DARK : LIGHT;
}
