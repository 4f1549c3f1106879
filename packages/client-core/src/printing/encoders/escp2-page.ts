export const ESCP2_LEFT_MARGIN_COLUMNS = 3;
/** Half-width characters on a line of a dot-matrix page. */
export const ESCP2_PAGE_COLUMNS = 100;
/** Lines of 1/6 inch: a third of a folded sheet. */
export const ESCP2_PAGE_LINES = 33;
