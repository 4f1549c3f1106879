import { useEffect, useState } from 'react';

/** The seconds left, and a function that starts them anew. The computer's clock may be set meanwhile. */
export function useCountdown(): readonly [secondsLeft: number, start: (seconds: number) => void] {
  const [end, setEnd] = useState(0);
  const [now, setNow] = useState(0);
  const secondsLeft = Math.max(0, Math.ceil((end - now) / 1000));
  const isRunning = secondsLeft > 0;

  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(performance.now()), 1000);
    return () => clearInterval(timer);
  }, [isRunning]);

  const start = (seconds: number): void => {
    const startedAt = performance.now();
    setNow(startedAt);
    setEnd(startedAt + seconds * 1000);
  };
  return [secondsLeft, start];
}
