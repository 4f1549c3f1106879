import { type DocumentCenterType, permittedDocumentCenterCategories } from '@marwinto/shared/vocabulary';
import { createContext, type ReactNode, use, useMemo } from 'react';
import { useWorkspaceNavigation } from '../../workspaces/index.ts';
import styles from './document-link.module.css';

/** Leads to a document where the user may see it; answers nothing for those that he may not. */
export type DocumentWay = (category: DocumentCenterType, billNo: string) => (() => void) | undefined;

export const DocumentWayContext = createContext<DocumentWay>(() => undefined);

/** Lets the numbers of documents lead to the document centre. */
export function DocumentWays({ children }: { readonly children: ReactNode }) {
  const { permissions, canOpen, openWith } = useWorkspaceNavigation();
  const wayTo = useMemo<DocumentWay>(() => {
    const categories = new Set<string>(permittedDocumentCenterCategories(permissions).map(({ id }) => id));
    return (category, billNo) =>
      canOpen('documents') && categories.has(category)
        ? // Among all kinds: whoever comes back there later searches them all.
          () => openWith('documents', { category: undefined, billNo })
        : undefined;
  }, [permissions, canOpen, openWith]);
  return <DocumentWayContext value={wayTo}>{children}</DocumentWayContext>;
}

export interface DocumentLinkProps {
  /** Undefined for what is no document. */
  readonly category: DocumentCenterType | undefined;
  readonly billNo: string;
  /** Shortens the number by its day, where that stands beside it. */
  readonly short?: boolean;
}

/** The number of a document, and the way to it. */
export function DocumentLink({ category, billNo, short = false }: DocumentLinkProps) {
  const wayTo = use(DocumentWayContext);
  const open = category && wayTo(category, billNo);
  const text = short ? billNo.replace(/^.*\d{8}-/, '…') : billNo;
  if (!open) return text;
  const whole = short ? billNo : undefined;
  return (
    <button type="button" className={styles.link} aria-label={whole} title={whole} onClick={open}>
      {text}
    </button>
  );
}
