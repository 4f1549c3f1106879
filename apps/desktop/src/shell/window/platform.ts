const FIRST_WINDOWS_11_BUILD = 22_000;

/** Windows 11 calls itself 10.0 and differs in its build number alone. */
export function isWindows11(platform: string, release: string): boolean {
  return platform === 'win32' && Number(release.split('.')[2]) >= FIRST_WINDOWS_11_BUILD;
}

export function isSafeExternalUrl(value: unknown): value is string {
  return typeof value === 'string' && URL.parse(value.trim())?.protocol === 'https:';
}
