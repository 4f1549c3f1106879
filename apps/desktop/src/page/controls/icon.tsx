/** Outlines on a grid of 24 by 24. */
const PATHS = {
  home: ['M3.5 11 12 4l8.5 7', 'M6 9.5V20h12V9.5', 'M10 20v-5.5h4V20'],
  cashier: [
    'M4.7 11h14.6l1.7 9H3z',
    'M16 11V8',
    'M12.5 3.5h7V8h-7z',
    'M8 14.2h.01',
    'M12 14.2h.01',
    'M16 14.2h.01',
    'M9.5 17.2h5',
  ],
  purchase: [
    'M9.2 17.5h5.3V6H3v11.5h1.7',
    'M14.5 10h3.7L21 13.2v4.3h-1.7',
    'M7 19.7a2.2 2.2 0 1 0 0-4.4 2.2 2.2 0 0 0 0 4.4z',
    'M17 19.7a2.2 2.2 0 1 0 0-4.4 2.2 2.2 0 0 0 0 4.4z',
  ],
  documents: ['M6 3.5h8l4.5 4.5v12.5H6z', 'M13.8 3.5V8.2h4.7', 'M9.3 12.5h6', 'M9.3 16.3h6'],
  product: ['M8.8 4 3.5 7l2 4.3L7.7 10v10h8.6V10l2.2 1.3 2-4.3-5.3-3a3.3 3.3 0 0 1-6.4 0z'],
  partners: [
    'M9 11.2a3.6 3.6 0 1 0 0-7.2 3.6 3.6 0 0 0 0 7.2z',
    'M2.8 20c.3-3.6 2.8-5.6 6.2-5.6s5.9 2 6.2 5.6',
    'M15.5 4.4a3.6 3.6 0 0 1 0 6.4',
    'M17.8 14.9c2 .8 3.2 2.6 3.4 5.1',
  ],
  supplier: ['M3.5 20.5V9.5L9 13V9.5l5.5 3.5V4h6v16.5z', 'M8 17h.01', 'M12 17h.01', 'M16 17h.01'],
  exchange: ['M4 8.5h15.5L15.5 4.5', 'M20 15.5H4.5l4 4'],
  return: ['M8.5 4.5 4 9l4.5 4.5', 'M4 9h10.5a5.5 5.5 0 0 1 0 11H8'],
  inventory: [
    'm12 3.5 8.5 4.3v8.6L12 20.7l-8.5-4.3V7.8z',
    'M3.5 7.8 12 12l8.5-4.2',
    'M12 12v8.7',
    'm7.7 5.7 8.6 4.3',
  ],
  transfer: ['M3.5 5v14', 'M20.5 5v14', 'M7 12h9.5', 'm13 8.5 3.5 3.5-3.5 3.5'],
  finance: [
    'M12 20.5a8.5 8.5 0 1 0 0-17 8.5 8.5 0 0 0 0 17z',
    'm9 7.8 3 4.2 3-4.2',
    'M12 12v4.8',
    'M9.3 12h5.4',
    'M9.3 14.5h5.4',
  ],
  payment: ['M3 6h18v12.5H3z', 'M3 10.2h18', 'M6.5 14.8h4'],
  expense: ['M5.5 3.5h13v17l-2.2-1.6-2.1 1.6-2.2-1.6-2.2 1.6-2.1-1.6-2.2 1.6z', 'M9 8.3h6', 'M9 12.3h6'],
  ranking: ['M3.5 20.5h17', 'M5 20.5V13h4.7v7.5', 'M9.7 20.5V4.5h4.6v16', 'M14.3 9.5H19v11'],
  reports: ['M4 4v16h16.5', 'm7.5 15.5 4-5 3.5 3 5-6.5'],
  analysis: ['M11 5a8 8 0 1 0 8 8h-8z', 'M14.8 3.5a6.5 6.5 0 0 1 5.7 5.7h-5.7z'],
  arrivals: [
    'M9.8 5.8A2.2 2.2 0 1 1 12 8v1.7',
    'm12 9.7 8.6 6.2c1.1.8.5 2.6-.8 2.6H4.2c-1.3 0-1.9-1.8-.8-2.6z',
  ],
  settings: [
    'M4 7.5h9',
    'M18 7.5h2',
    'M15.5 10a2.5 2.5 0 1 0 0-5 2.5 2.5 0 0 0 0 5z',
    'M20 16.5h-9',
    'M6 16.5H4',
    'M8.5 19a2.5 2.5 0 1 0 0-5 2.5 2.5 0 0 0 0 5z',
  ],
  store: [
    'M4.5 11.5v9h15v-9',
    'M5 3.5h14l2 5.3a3 3 0 0 1-6 0 3 3 0 0 1-6 0 3 3 0 0 1-6 0z',
    'M9.8 20.5v-5.3h4.4v5.3',
  ],
  online: [
    'M2.5 9a14 14 0 0 1 19 0',
    'M5.8 12.7a9 9 0 0 1 12.4 0',
    'M9 16.3a4.4 4.4 0 0 1 6 0',
    'M12 19.7h.01',
  ],
  offline: [
    'm3.5 3.5 17 17',
    'M2.5 9a14 14 0 0 1 4.3-2.7',
    'M11 5.3A14 14 0 0 1 21.5 9',
    'M5.8 12.7a9 9 0 0 1 4.6-2.4',
    'M9 16.3a4.4 4.4 0 0 1 6 0',
    'M12 19.7h.01',
  ],
  sync: [
    'M20 11.5A8 8 0 0 0 5.7 7.2L4 9',
    'M4 4.5V9h4.5',
    'M4 12.5a8 8 0 0 0 14.3 4.3L20 15',
    'M20 19.5V15h-4.5',
  ],
  next: ['m9 5 7 7-7 7'],
  logout: ['M13 4H5v16h8', 'M9.5 12H20.5', 'm16.5 8 4 4-4 4'],
  search: ['M10.5 17.5a7 7 0 1 0 0-14 7 7 0 0 0 0 14z', 'm15.6 15.6 5 5'],
  plus: ['M12 5v14', 'M5 12h14'],
} as const;

export type IconName = keyof typeof PATHS;

export const ICON_NAMES = Object.keys(PATHS) as readonly IconName[];

export interface IconProps {
  readonly name: IconName;
  readonly size?: number;
}

export function Icon({ name, size = 16 }: IconProps) {
  return (
    <svg
      className="icon"
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.8}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      focusable="false"
    >
      {PATHS[name].map((path) => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
