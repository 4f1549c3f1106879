import type { AnalyticsEvent } from './analytics.ts';
import type { FirstSyncProgress, SessionSnapshot } from './session.ts';
import type { BusinessSettings } from './settings.ts';
import type { TillState } from './till.ts';

/** What the shell tells the page of its own accord, and what comes with it. */
export interface AccountEvents {
  'connectivity-updated': boolean;
  /** Why this machine's own business server can't start. Empty once it has started. */
  'server-trouble': string;
  'first-sync': FirstSyncProgress;
  /** The data on this computer were damaged. They come anew, and the page begins anew with them. */
  'catalog-renewed': undefined;
  /** How the till stands after a write or a synchronisation. It comes before the answer of who has asked. */
  'till-updated': TillState;
  /** A synchronisation in the background has succeeded. */
  'remote-updated': undefined;
  /** Somebody has set the business otherwise, also at another till. */
  'settings-updated': BusinessSettings;
  /** Why the login has ended without the user; "session-changed" follows. */
  'session-ended': string;
  /** Null: nobody is signed in any more. */
  'session-changed': SessionSnapshot | null;
  /** A piece of an answer, as soon as it arrives. */
  'analytics-event': AnalyticsEvent;
}
