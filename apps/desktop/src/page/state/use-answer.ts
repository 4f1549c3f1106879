import { useEffect, useEffectEvent, useState } from 'react';
import { formatDesktopFriendlyError } from '../controls/index.ts';

export interface Answered<Answer> {
  readonly answer?: Answer;
  readonly error?: string;
}

/** Asks for what a figure is made of, and again when the figure has changed. */
export function useAnswer<Answer>(
  figure: string,
  ask: () => Promise<Answer>,
  failure: string,
): Answered<Answer> {
  const [answered, setAnswered] = useState<Answered<Answer>>({});
  const askNow = useEffectEvent(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another figure is made of something else.
  useEffect(() => {
    let isCurrent = true;
    askNow().then(
      (answer) => isCurrent && setAnswered({ answer }),
      (cause) => isCurrent && setAnswered({ error: formatDesktopFriendlyError(cause, failure) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [figure, failure]);
  return answered;
}
