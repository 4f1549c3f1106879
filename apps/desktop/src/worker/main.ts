import { hash } from 'node:crypto';
import { constants, setPriority } from 'node:os';
import { isFailure, setDiagnosticSink, withoutData } from '@marwinto/client-core/diagnostics';
import { provideSha256 } from '@marwinto/shared/text';
import { openDesktopCatalogSession } from './catalog-session.ts';
import { serveCatalog } from './catalog-worker.ts';
import { type DiagnosticMessage, LONG_READS } from './messages.ts';
import { openReadingSession } from './reading-session.ts';

provideSha256((text) => hash('sha256', text));
// Passes failures on to the shell, which keeps those of all processes.
setDiagnosticSink((event, fields) => {
  if (!isFailure(event)) return;
  const message: DiagnosticMessage = { kind: 'diagnostic', event, fields: withoutData(fields) };
  process.send?.(message);
});
if (process.argv[2] === LONG_READS) {
  // The worker that only reads has a lower priority, so that the counter goes first on a busy computer.
  setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
  serveCatalog(openReadingSession);
} else serveCatalog(openDesktopCatalogSession);
