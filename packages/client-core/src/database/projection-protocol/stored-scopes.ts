import type { ProjectionScope } from './invalidations.ts';

/** Scopes that differ in nothing but their ids. Each id is a UUID and takes 16 bytes, all of them in base64. */
export type ScopeBundle = WithoutId<ProjectionScope> & { readonly ids: string };

type WithoutId<Scope> = Scope extends ProjectionScope ? Omit<Scope, 'id'> : never;

/** The fewest bytes that a scope takes on average, however many there are. */
export const LEAST_BYTES_OF_A_SCOPE = 21;

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const HEX_DIGITS = 32;

/** The short form in which scopes are written down. Those with ids of another kind stay as they are. */
export function bundleScopes(scopes: readonly ProjectionScope[]): (ProjectionScope | ScopeBundle)[] {
  const places = Map.groupBy(scopes, ({ id, ...place }) => (UUID.test(id) ? JSON.stringify(place) : null));
  return Array.from(places).flatMap<ProjectionScope | ScopeBundle>(([place, ofPlace]) => {
    if (place === null) return ofPlace;
    const digits = ofPlace.map(({ id }) => id.replaceAll('-', '')).join('');
    const ids = Buffer.from(digits, 'hex').toString('base64url');
    return { ...(JSON.parse(place) as WithoutId<ProjectionScope>), ids };
  });
}

export function unbundleScopes(stored: readonly (ProjectionScope | ScopeBundle)[]): ProjectionScope[] {
  return stored.flatMap((scope) => {
    if (!('ids' in scope)) return scope;
    const { ids, ...place } = scope;
    const digits = Buffer.from(ids, 'base64url').toString('hex');
    return Array.from({ length: digits.length / HEX_DIGITS }, (_, index) => ({
      ...place,
      id: uuidOf(digits.slice(index * HEX_DIGITS, (index + 1) * HEX_DIGITS)),
    }));
  });
}

function uuidOf(digits: string): string {
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    digits.slice(12, 16),
    digits.slice(16, 20),
    digits.slice(20),
  ].join('-');
}
