/** The texts that stand out too little from their ground to be read at arm's length. Runs in the page. */
export function findFaintTexts(): readonly string[] {
  type Color = readonly [red: number, green: number, blue: number, alpha: number];
  // One pixel is enough to turn a colour in whatever notation the browser computes into red,
  // green, blue and alpha bytes.
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  if (!canvas) throw new Error('The browser draws nothing');

  const draw = (color: string): Color => {
    // Without this a translucent colour would blend with the one drawn before it.
    canvas.clearRect(0, 0, 1, 1);
    canvas.fillStyle = color;
    canvas.fillRect(0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0, alpha = 0] = canvas.getImageData(0, 0, 1, 1).data;
    return [red, green, blue, alpha / 255];
  };
  const drawn = new Map<string, Color>();
  const read = (color: string): Color => {
    const known = drawn.get(color) ?? draw(color);
    drawn.set(color, known);
    return known;
  };
  // Climbs to the nearest ancestor whose ground is fully opaque. Translucent grounds on the way
  // are passed over, not blended, and above the root the page counts as white.
  const groundOf = (element: Element | null): Color => {
    if (!element) return [255, 255, 255, 1];
    const ground = read(getComputedStyle(element).backgroundColor);
    return ground[3] === 1 ? ground : groundOf(element.parentElement);
  };
  const luminance = ([red, green, blue]: Color): number => {
    const [r = 0, g = 0, b = 0] = [red, green, blue].map((value) => {
      const part = value / 255;
      // Undoes the sRGB curve, because luminance is a weighted sum of linear light.
      return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r + 0.7152 * g + 0.0722 * b;
  };

  const hasText = (element: Element): boolean =>
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());
  return [...document.querySelectorAll('body *')].filter(hasText).flatMap((element) => {
    const text = luminance(read(getComputedStyle(element).color));
    const ground = luminance(groundOf(element));
    // The ratio runs from 1 to 21. Grey #777 on white gives 1.05 / 0.2345 = 4.48 and is reported,
    // just below 4.5.
    const contrast = (Math.max(text, ground) + 0.05) / (Math.min(text, ground) + 0.05);
    return contrast < 4.5 ? [`${element.textContent}: ${contrast.toFixed(2)}`] : [];
  });
}
