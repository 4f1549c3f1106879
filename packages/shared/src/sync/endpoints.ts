/** Paths below the server's base address. */
export const API_ENDPOINTS = {
  SYNC: {
    PULL: '/api/sync/pull',
    PUSH: '/api/sync/push',
    CONFLICT_ARCHIVE: '/api/sync/conflict-archive',
    EVENTS: '/api/sync/events',
  },
} as const;
