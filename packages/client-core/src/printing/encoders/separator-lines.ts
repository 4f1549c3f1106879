/*
 * Copies the commands in one pass, checking each new rule against the end of the list kept so far.
 */
import type { LineCommand, PrintCommand } from '../commands.ts';

/** Merges rules that stand next to each other or have a single empty line between them. */
export function collapseAdjacentLines(commands: readonly PrintCommand[]): PrintCommand[] {
  const kept: PrintCommand[] = [];
  for (const command of commands) {
    const earlier = command.type === 'line' ? takeNeighbouringLine(kept) : null;
    if (command.type === 'line' && earlier) kept.push(heavierLine(earlier, command));
    else kept.push(command);
  }
  return kept;
}

/**
 * Removes the rule it returns, along with a feed after it. The merged rule then ends the list
 * again, so a run of three also shrinks to one.
 */
function takeNeighbouringLine(kept: PrintCommand[]): LineCommand | null {
  const last = kept.at(-1);
  if (last?.type === 'line') {
    kept.pop();
    return last;
  }
  const before = kept.at(-2);
  if (last?.type !== 'feed' || (last.lines ?? 1) > 1 || before?.type !== 'line') return null;
  kept.splice(-2);
  return before;
}

function heavierLine(earlier: LineCommand, later: LineCommand): LineCommand {
  // At equal weight the later rule wins.
  return lineWeight(earlier.char) > lineWeight(later.char) ? earlier : later;
}

function lineWeight(char = '-'): number {
  return char === '=' ? 2 : 1;
}
