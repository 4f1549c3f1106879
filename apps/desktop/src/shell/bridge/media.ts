/*
 * Connects the page's image and arrival operations to the services that work on the session.
 * Neither group uses the catalog client. The session is bound here, so the page sends only ids,
 * filters, cursors and inputs, and gets back the promise of the service as it is.
 */
import type { ARRIVAL_OPERATIONS, IMAGE_OPERATIONS } from '@marwinto/shared/bridge';
import {
  arrivalDetailInSession,
  arrivalSettingsInSession,
  deleteArrivalInSession,
  myArrivalsInSession,
  peerArrivalFeedInSession,
  saveArrivalInSession,
  setArrivalVisibilityInSession,
  signImagesInSession,
  uploadImageInSession,
} from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { FamilyServices } from './family.ts';

export function imageServices(session: DesktopSession) {
  return {
    signImages: (ids) => signImagesInSession(session, ids),
    uploadImage: (input) => uploadImageInSession(session, input),
  } satisfies FamilyServices<typeof IMAGE_OPERATIONS>;
}

/** Serves the new arrivals of peer shops, and those that this shop shows to them. */
export function arrivalServices(session: DesktopSession) {
  // The satisfies clause below gives the parameters their types and fails to compile if an
  // operation of the family is missing or a foreign one is added.
  return {
    arrivalFeed: (filter) => peerArrivalFeedInSession(session, filter),
    myArrivals: (cursor) => myArrivalsInSession(session, cursor),
    arrivalDetail: (id) => arrivalDetailInSession(session, id),
    saveArrival: (input) => saveArrivalInSession(session, input),
    deleteArrival: (id) => deleteArrivalInSession(session, id),
    arrivalSettings: () => arrivalSettingsInSession(session),
    setArrivalVisibility: (visible) => setArrivalVisibilityInSession(session, visible),
  } satisfies FamilyServices<typeof ARRIVAL_OPERATIONS>;
}
