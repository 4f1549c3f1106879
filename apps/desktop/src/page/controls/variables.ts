import type { CSSProperties } from 'react';

/**
 * Custom properties for `style`. React sets them through the element's style object, which the page's content
 * policy allows; a `style` attribute in markup or in `innerHTML` has no effect.
 */
export function variables(values: Readonly<Record<`--${string}`, string | number>>): CSSProperties {
  return values;
}
