import type { ComponentProps, ReactNode } from 'react';
import { Toolbar } from '../actions/toolbar.tsx';
import { classNames } from '../class-names.ts';
import { submitting } from '../entry/submit.ts';
import type { Accent } from '../marks/accent.ts';
import styles from './panel.module.css';

export interface PlaceProps extends Omit<ComponentProps<'section'>, 'onSubmit'> {
  /** The name for assistive technology. */
  readonly label: string;
  readonly accent?: Accent | undefined;
  /** White, for what is open; grey holds lists. */
  readonly surface?: 'workspace' | undefined;
  /** Lets the children stand side by side and fill any width. */
  readonly isTiled?: boolean;
  /** Makes the place a form, whose corner may stand outside it by way of `id`. */
  readonly onSubmit?: (() => void) | undefined;
}

/** A place of the workspace, bare: what it holds stands in one column, and one of its parts scrolls. */
export function Place({ label, accent, surface, isTiled, onSubmit, className, ...attributes }: PlaceProps) {
  const shared = {
    className: classNames(styles.panel, className),
    'data-accent': accent,
    'data-surface': surface,
    'data-tiled': isTiled || undefined,
    'aria-label': label,
  };
  if (!onSubmit) return <section {...attributes} {...shared} />;
  return (
    <form
      {...(attributes as ComponentProps<'form'>)}
      {...shared}
      noValidate
      onSubmit={submitting(onSubmit)}
    />
  );
}

export interface PanelHeaderProps {
  readonly title?: ReactNode;
  /** 3 for a panel beside another one in a dialog. */
  readonly level?: 2 | 3;
  /** Ends the line. */
  readonly actions?: ReactNode;
  /** A line of its own below the title. */
  readonly note?: ReactNode;
  /** Facts beside the title, or fields in its place. */
  readonly children?: ReactNode;
}

export function PanelHeader({ title, level = 2, actions, note, children }: PanelHeaderProps) {
  const Heading = `h${level}` as const;
  return (
    <header className={styles.panelHeader}>
      {title && <Heading>{title}</Heading>}
      {children}
      {actions && <Toolbar>{actions}</Toolbar>}
      {note && <p>{note}</p>}
    </header>
  );
}

/** Views of what is open, and at the end the figure it is about. */
export function PanelTabs({ children }: { readonly children: ReactNode }) {
  return <div className={styles.panelTabs}>{children}</div>;
}

/** The filters of the list below, one line for each child. */
export function PanelFilters({ children }: { readonly children: ReactNode }) {
  return <div className={styles.panelFilters}>{children}</div>;
}

/** The part of a panel that scrolls. */
export function PanelBody(attributes: ComponentProps<'div'>) {
  return <div {...attributes} className={classNames(styles.panelBody, attributes.className)} />;
}

export interface PanelProps {
  /** The name for assistive technology. */
  readonly label: string;
  readonly title?: string;
  readonly accent?: Accent;
  readonly actions?: ReactNode;
  /** A panel that fills a workspace. */
  readonly surface?: 'workspace';
  readonly className?: string;
  readonly hidden?: boolean;
  readonly children?: ReactNode;
}

/** A place with a title and a body that scrolls. */
export function Panel({ title, actions, children, ...place }: PanelProps) {
  return (
    <Place {...place}>
      {(title || actions) && <PanelHeader title={title} actions={actions} />}
      <PanelBody>{children}</PanelBody>
    </Place>
  );
}
