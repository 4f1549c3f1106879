import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import {
  closeDialog,
  dropHeldEnter,
  focusBeginning,
  isComposing,
  tabStopsOf,
  trapDialogTabKey,
  useKeptKeys,
} from '../../keys/index.ts';
import { Button } from '../actions/button.tsx';
import { PanelHeader } from '../places/panel.tsx';
import styles from './dialog.module.css';

export interface DialogProps {
  readonly title: string;
  /** Tells what will happen, or what to do here. */
  readonly description?: ReactNode;
  /** A dialog to work in, small or large; a question without it. */
  readonly size?: 'm' | 'l';
  /** Buttons beside the title of a dialog to work in. */
  readonly tools?: ReactNode;
  /** The text of the last button beside the title, which closes the dialog as Escape does. */
  readonly leave?: string;
  /** The answers, after words that may begin their line. */
  readonly actions?: ReactNode;
  /** Escape; ignored while `isBusy`. */
  readonly onClose: () => void;
  /** Enter in a field, or Ctrl Enter anywhere in the dialog. */
  readonly onSubmit?: (() => void) | undefined;
  readonly isBusy?: boolean;
  /** `<Place>`s in a dialog to work in, fields in a question. */
  readonly children?: ReactNode;
}

/**
 * A modal dialog, open as long as it is rendered. The focus goes to the element with `data-autofocus`, else to
 * the first one, and returns to where it was when the dialog goes.
 */
export function Dialog({
  title,
  description,
  size,
  tools,
  leave = '取消',
  actions,
  onClose,
  onSubmit,
  isBusy = false,
  children,
}: DialogProps) {
  const id = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  useKeptKeys(dialog);

  useLayoutEffect(() => {
    const element = dialog.current;
    if (!element) return;
    const before = document.activeElement;
    element.showModal();
    const first = element.querySelector<HTMLElement>('[data-autofocus]') ?? tabStopsOf(element)[0];
    // Enter presses it: it shows the ring, also after a click. What has the focus already would stay without.
    first?.blur();
    first?.focus({ focusVisible: true });
    return () => {
      closeDialog(element, before);
      // What had the focus before may be gone, or its workspace hidden.
      setTimeout(focusBeginning);
    };
  }, []);

  function close(): void {
    if (!isBusy) onClose();
  }

  function handleKey(event: KeyboardEvent<HTMLDialogElement>): void {
    const target = event.target as Element;
    // The keys of a dialog that was opened from this one come by here as well.
    if (target.closest('dialog') !== event.currentTarget || isComposing(event)) return;
    trapDialogTabKey(event);
    if (event.key === 'Escape') {
      // The browser lets a page refuse its own closing only once in a row.
      event.preventDefault();
      close();
    } else if (onSubmit && !isBusy && isPressToSubmit(event, target)) {
      event.preventDefault();
      onSubmit();
    }
  }

  // At the end of the page, where no style and no hidden workspace reaches it.
  return createPortal(
    <dialog
      ref={dialog}
      className={styles.dialog}
      data-size={size}
      aria-labelledby={id}
      aria-describedby={description ? `${id}text` : undefined}
      onKeyDownCapture={dropHeldEnter}
      onKeyDown={handleKey}
      onCancel={(event) => {
        // Also told by a file field whose choice was given up.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        close();
      }}
    >
      {size ? (
        <PanelHeader
          title={<span id={id}>{title}</span>}
          actions={
            <>
              {tools}
              <Button variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
                {leave}
              </Button>
            </>
          }
          note={description && <span id={`${id}text`}>{description}</span>}
        />
      ) : (
        <>
          <h2 id={id}>{title}</h2>
          {description && <p id={`${id}text`}>{description}</p>}
        </>
      )}
      {children && <div className={size ? styles.dialogPanels : styles.dialogFields}>{children}</div>}
      {actions && <div className={styles.dialogActions}>{actions}</div>}
    </dialog>,
    document.body,
  );
}

function isPressToSubmit(event: KeyboardEvent, target: Element): boolean {
  if (event.key !== 'Enter' || event.defaultPrevented) return false;
  if (event.ctrlKey || event.metaKey) return true;
  // A field within a form, such as a search, submits that form.
  return (
    target.matches('input:not([type="checkbox"], [type="radio"], [type="file"])') && !target.closest('form')
  );
}
