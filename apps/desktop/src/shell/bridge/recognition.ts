import type { ShellServices } from '@marwinto/shared/bridge';
import { askAnalyticsInSession, recognizeDocumentInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';

/** What the server's models read and answer. */
export function recognitionServices(session: DesktopSession) {
  return {
    async recognizeDocument(input) {
      // The reader of delivery notes is large, and few of those who start the program photograph one.
      const reader = await import('@marwinto/client-core/ocr');
      return await recognizeDocumentInSession(session, input, reader);
    },
    askAnalytics: (question) => askAnalyticsInSession(session, question),
  } satisfies Partial<ShellServices>;
}
