import type { RECOGNITION_OPERATIONS } from '@marwinto/shared/bridge';
import { recognizeDocumentInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { FamilyServices } from './family.ts';

export function recognitionServices(session: DesktopSession) {
  return {
    async recognizeDocument(input) {
      // The reader of delivery notes is large, and few of those who start the program photograph one.
      const reader = await import('@marwinto/client-core/ocr');
      return await recognizeDocumentInSession(session, input, reader);
    },
  } satisfies FamilyServices<typeof RECOGNITION_OPERATIONS>;
}
