import { useId } from 'react';
import styles from './ridges.module.css';

/** The mountains from the back to the front, each with its foot in the mist. */
const RIDGES = {
  far: 'M0 360V219q20 -8 30 -12q10 -4 20 -9q10 -6 20 -10q10 -4 20 -10q10 -7 20 -9q10 -2 20 -11q10 -8 20 -15q10 -7 20 0q10 7 20 13q10 5 20 16q10 10 20 14q10 4 20 10q10 7 20 10q10 3 20 7q10 4 20 10q10 6 20 3q10 -3 20 -8q10 -4 20 -12q10 -9 20 -14q10 -5 20 -7q10 -2 20 -1q10 0 20 8q10 7 20 9q10 2 20 3q10 1 20 -3q10 -4 20 -14q10 -10 20 -13q10 -3 20 -10q10 -7 20 -19q10 -12 20 -21q10 -8 20 -14q10 -7 20 -20q10 -14 20 -22q10 -8 20 -16q10 -9 20 5q10 14 20 24q10 10 20 25q10 14 20 24q10 11 20 22q10 10 20 14q10 3 20 -8q10 -10 20 -18q10 -7 20 0q10 7 20 16q10 8 20 14q10 7 20 12q10 6 20 10q10 4 20 -6q10 -9 20 -14q10 -5 20 -13q10 -8 20 -19q10 -11 20 -18q10 -8 20 -16q10 -8 20 -8q10 -1 20 6q10 8 20 20q10 12 20 16q10 4 20 17q10 13 20 16q10 3 20 9q10 5 20 1q10 -4 20 -15q10 -11 20 -2L1280 176V360z',
  middle:
    'M0 360V207q20 -14 30 -19q10 -4 20 -2q10 1 20 12q10 12 20 16q10 4 20 8q10 4 20 14q10 10 20 12q10 3 20 7q10 4 20 7q10 3 20 -3q10 -6 20 -13q10 -7 20 -12q10 -5 20 -13q10 -8 20 -11q10 -2 20 2q10 4 20 10q10 5 20 8q10 3 20 6q10 2 20 8q10 6 20 9q10 3 20 8q10 5 20 6q10 1 20 5q10 4 20 0q10 -5 20 -11q10 -6 20 -11q10 -5 20 -7q10 -2 20 3q10 4 20 7q10 3 20 7q10 3 20 6q10 3 20 4q10 0 20 6q10 5 20 3q10 -2 20 -4q10 -2 20 0q10 2 20 -2q10 -4 20 -7q10 -3 20 -4q10 -1 20 -6q10 -6 20 -12q10 -6 20 -6q10 0 20 -6q10 -7 20 -8q10 0 20 2q10 2 20 6q10 4 20 12q10 9 20 14q10 6 20 7q10 1 20 -5q10 -6 20 -8q10 -2 20 -8q10 -6 20 -14q10 -8 20 -16q10 -9 20 -14q10 -5 20 -13q10 -8 20 -17q10 -9 20 -12q10 -4 20 0q10 5 20 16q10 10 20 16q10 6 20 12q10 6 20 18L1280 231V360z',
  near: 'M0 360V318q20 -5 30 -7q10 -2 20 -3q10 0 20 -2q10 -2 20 -6q10 -5 20 -8q10 -2 20 -8q10 -5 20 -8q10 -3 20 -5q10 -2 20 1q10 3 20 6q10 3 20 8q10 6 20 8q10 2 20 6q10 4 20 4q10 0 20 6q10 6 20 5q10 -1 20 3q10 5 20 2q10 -2 20 -2q10 -1 20 -3q10 -2 20 -6q10 -4 20 -3q10 0 20 -3q10 -3 20 -9q10 -7 20 -9q10 -2 20 -4q10 -2 20 -9q10 -8 20 -12q10 -4 20 -5q10 -1 20 -5q10 -4 20 1q10 5 20 9q10 4 20 8q10 4 20 10q10 7 20 9q10 2 20 9q10 6 20 9q10 3 20 3q10 0 20 4q10 5 20 7q10 2 20 3q10 1 20 0q10 0 20 -2q10 -1 20 -2q10 -1 20 -6q10 -5 20 -8q10 -4 20 -6q10 -2 20 2q10 3 20 6q10 4 20 6q10 3 20 4q10 1 20 2q10 2 20 2q10 1 20 -2q10 -2 20 -5q10 -3 20 -7q10 -3 20 -8q10 -4 20 -6q10 -2 20 -4q10 -2 20 -10q10 -7 20 -10q10 -2 20 -6q10 -4 20 -2L1280 262V360z',
};

const STYLES = { far: styles.ridgeFar, middle: styles.ridgeMiddle, near: styles.ridgeNear };

/** The mountains at the foot of an empty place. */
export function Ridges() {
  const id = useId();
  return (
    <svg
      className={styles.ridges}
      viewBox="0 0 1280 360"
      preserveAspectRatio="xMidYMax slice"
      aria-hidden="true"
      focusable="false"
    >
      {(['far', 'middle', 'near'] as const).map((name) => (
        <g key={name} className={STYLES[name]}>
          <linearGradient id={id + name} x2="0" y2="1">
            <stop />
            <stop offset="1" stopOpacity="0" />
          </linearGradient>
          <path fill={`url(#${id}${name})`} d={RIDGES[name]} />
        </g>
      ))}
    </svg>
  );
}
