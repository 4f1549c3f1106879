/** The colour of a field of business. */
export type Accent = 'primary' | 'sales' | 'purchase' | 'inventory' | 'finance';
