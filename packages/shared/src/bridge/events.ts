import type { AnalyticsEvent } from './analytics.ts';
import type { FirstSyncProgress, SessionSnapshot } from './session.ts';
import type { BusinessSettings } from './settings.ts';
import type { TillState } from './till.ts';

/** The events that the shell sends to the page unasked, with their data. */
export interface AccountEvents {
  'connectivity-updated': boolean;
  /** Why this machine's own business server can't start. Empty once it has started. */
  'server-trouble': string;
  'first-sync': FirstSyncProgress;
  /** The data on this computer were damaged. They are downloaded again, and the page starts again with them. */
  'catalog-renewed': undefined;
  /** The till's state after a write or a synchronisation. It arrives before the answer to the request behind it. */
  'till-updated': TillState;
  /** A synchronisation in the background has succeeded. */
  'remote-updated': undefined;
  /** The business settings have been changed, on this till or another one. */
  'settings-updated': BusinessSettings;
  /** Why the login has ended without the user; "session-changed" follows. */
  'session-ended': string;
  /** What the ended login had left on this computer has reached the server after all. */
  'rest-uploaded': undefined;
  /** Null: nobody is signed in any more. */
  'session-changed': SessionSnapshot | null;
  /** A piece of an answer, as soon as it arrives. */
  'analytics-event': AnalyticsEvent;
}
