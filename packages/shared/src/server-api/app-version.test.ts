/*
 * Covers the version rules from the bottom up: reading a version, comparing two, the verdict on an
 * update, the policy built from the configuration and the gate that joins them. Most of the cases
 * are about input that is missing or unreadable, where the two sides of a comparison are treated
 * differently.
 */
import { expect, it } from 'vitest';
import {
  buildAppVersionPolicy,
  compareAppVersions,
  decideAppUpdateVerdict,
  evaluateVersionGate,
  isAppVersionAtLeast,
  normalizeAppVersion,
  parseAppPlatform,
} from './app-version.ts';

it('reads one to three numbers and nothing else', () => {
  // Blanks outside and leading zeros are forgiven, and the missing third number becomes 0.
  expect(normalizeAppVersion(' 01.2 ')).toEqual([1, 2, 0]);
  for (const text of ['', ' ', '1.2.3.4', '1.2-beta', 'v1.2', '1..2', '1.2.', '-1', '1 .2']) {
    expect(normalizeAppVersion(text)).toBeUndefined();
  }
  expect(compareAppVersions('1', '1.0.0')).toBe(0);
  // Parts compare as numbers: 10 is above 9, though as text "1.10" would sort before "1.9".
  expect(compareAppVersions('1.10', '1.9')).toBe(1);
  expect(compareAppVersions('1.10', 'x')).toBeUndefined();
});

// An unreadable installed version fails a set minimum, while an unreadable or empty minimum holds
// nobody back.
it('walls off an unreadable version, but not by an unreadable minimum', () => {
  expect(isAppVersionAtLeast('dev', '1.0')).toBe(false);
  expect(isAppVersionAtLeast('1.0', 'dev')).toBe(true);
  expect(isAppVersionAtLeast('dev', '')).toBe(true);
});

// The minimum and the recommendation are both inclusive: 2.0.0 meets 2.0, and 2.1 gets no
// suggestion. An unreadable version on either side of a recommendation gives "none".
it.each([
  ['1.9.9', { minVersion: '2.0', recommendedVersion: '2.1' }, 'force'],
  ['2.0.0', { minVersion: '2.0', recommendedVersion: '2.1' }, 'suggest'],
  ['2.1', { minVersion: '2.0', recommendedVersion: '2.1' }, 'none'],
  ['dev', { recommendedVersion: '2.1' }, 'none'],
  ['1.0', { recommendedVersion: 'next' }, 'none'],
])('%s under %j: %s', (installedVersion, policy, verdict) => {
  expect(decideAppUpdateVerdict({ installedVersion, policy })).toBe(verdict);
});

// Windows has no recommendation of its own here, and the general 1.3 must not fill the gap.
// Without a platform the general one applies, but no minimum does.
it('gives a desktop platform only its own recommendation', () => {
  const config = { windowsMinVersion: '1.2', recommendedVersion: '1.3', forceUpdateMessage: '请升级' };
  expect(buildAppVersionPolicy(config, 'windows')).toEqual({ minVersion: '1.2', message: '请升级' });
  expect(buildAppVersionPolicy(config)).toEqual({ recommendedVersion: '1.3', message: '请升级' });
});

// Version 9 is above the minimum of 2 and is blocked all the same, because its platform is
// unknown. Android has no minimum here and passes even with version 1.
it('gates a client that hides its platform by any minimum', () => {
  const config = { macosMinVersion: '2' };
  expect(evaluateVersionGate({ config, installedVersion: '9' })).toEqual({
    blocked: true,
    verdict: 'force',
    policy: { minVersion: '2' },
  });
  expect(evaluateVersionGate({ config, clientPlatform: 'android', installedVersion: '1' }).blocked).toBe(
    false,
  );
  expect(evaluateVersionGate({ config, clientPlatform: 'macos', installedVersion: '1' }).blocked).toBe(true);
  expect(parseAppPlatform('Windows')).toBeUndefined();
});
