import type { OptionalText } from '../../naming/product-code.ts';

export interface SalesCustomerCandidate {
  readonly id: string;
  readonly name: string;
  readonly subtitle?: string;
  readonly phone?: OptionalText;
  readonly mobile?: OptionalText;
}

export interface SalesCustomerQuery {
  /** The customer as heard. */
  readonly keyword?: OptionalText;
  /** A customer who was chosen already. */
  readonly selectedId?: OptionalText;
  readonly selectedLabel?: OptionalText;
  readonly matches?: readonly SalesCustomerCandidate[];
}

export interface SalesProductCandidate {
  readonly id: string;
  readonly businessId: string;
  readonly code: string;
  readonly name: string;
  /** Stands in place of the code under the option. */
  readonly activityHint?: string;
  readonly activityRecencyMs?: number;
}

interface SpokenAmounts {
  readonly quantity: number;
  readonly unit?: OptionalText;
  readonly priceUnit?: OptionalText;
  readonly color?: OptionalText;
  readonly size?: OptionalText;
  readonly unitPrice?: number | null | undefined;
}

/** The words and amounts that were spoken for one product. */
export interface SpokenProductLine extends SpokenAmounts {
  readonly itemId: string;
  readonly keyword: string;
}

export interface MatchedProductLine extends SpokenProductLine {
  /** In the order of the search. */
  readonly matches: readonly SalesProductCandidate[];
}

/** A line whose product is known, or is still to be created. */
export interface ResolvedSalesLine extends SpokenAmounts {
  readonly productBusinessId?: string | undefined;
  readonly pendingProductCode?: string | undefined;
}
