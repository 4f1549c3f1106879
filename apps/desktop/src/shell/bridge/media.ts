import type { ShellServices } from '@marwinto/shared/bridge';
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
import { type DesktopSession, mediaAiHostOf } from '../session/index.ts';

export function imageServices(session: DesktopSession) {
  return {
    signImages: (ids) => signImagesInSession(mediaAiHostOf(session), ids),
    uploadImage: (input) => uploadImageInSession(mediaAiHostOf(session), input),
  } satisfies Partial<ShellServices>;
}

/** What peer shops have newly in stock. */
export function arrivalServices(session: DesktopSession) {
  return {
    arrivalFeed: (filter) => peerArrivalFeedInSession(mediaAiHostOf(session), filter),
    myArrivals: (cursor) => myArrivalsInSession(mediaAiHostOf(session), cursor),
    arrivalDetail: (id) => arrivalDetailInSession(mediaAiHostOf(session), id),
    saveArrival: (input) => saveArrivalInSession(mediaAiHostOf(session), input),
    deleteArrival: (id) => deleteArrivalInSession(mediaAiHostOf(session), id),
    arrivalSettings: () => arrivalSettingsInSession(mediaAiHostOf(session)),
    setArrivalVisibility: (visible) => setArrivalVisibilityInSession(mediaAiHostOf(session), visible),
  } satisfies Partial<ShellServices>;
}
