/** Shows the page in the other of its two schemes, whichever the system asks for. */
export function changeScheme(): void {
  const { style } = document.documentElement;
  const shown = style.colorScheme || (matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light');
  const wanted = shown === 'dark' ? 'light' : 'dark';
  const { light, dark } = readTokens();
  style.colorScheme = wanted;
  // Only the colours change, because the other tokens follow the height of the window.
  for (const name of dark) style.setProperty(name, (wanted === 'dark' ? dark : light).getPropertyValue(name));
}

function readTokens(): Readonly<Record<'light' | 'dark', CSSStyleDeclaration>> {
  const sheet = [...document.styleSheets].find(({ href }) => href?.endsWith('/tokens.css'));
  const rules = [...(sheet?.cssRules ?? [])];
  const light = rules.find((rule) => rule instanceof CSSStyleRule);
  const media = rules.find((rule) => rule instanceof CSSMediaRule && rule.conditionText.includes('dark'));
  const dark = media instanceof CSSMediaRule ? media.cssRules[0] : undefined;
  if (!light || !(dark instanceof CSSStyleRule)) throw new Error('The page has no colours');
  return { light: light.style, dark: dark.style };
}
