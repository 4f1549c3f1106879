import { useEffect, useState } from 'react';

/** True once something has gone on for so long that it should be told: what is over at once must not flicker. */
export function useDelayed(isOn: boolean, delay = 300): boolean {
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    if (!isOn) return;
    const timer = setTimeout(() => setIsLong(true), delay);
    return () => {
      clearTimeout(timer);
      setIsLong(false);
    };
  }, [isOn, delay]);
  return isOn && isLong;
}
