const FORMATS: readonly (readonly [mimeType: string, firstBytes: RegExp])[] = [
  ['image/jpeg', /^ffd8ff/],
  ['image/png', /^89504e470d0a1a0a/],
  ['image/webp', /^52494646.{8}57454250/],
];

/** The type of a picture by its first bytes, because its name may say something else. */
export function findPictureType(bytes: Buffer): string | undefined {
  const firstBytes = bytes.toString('hex', 0, 12);
  return FORMATS.find(([, pattern]) => pattern.test(firstBytes))?.[0];
}
