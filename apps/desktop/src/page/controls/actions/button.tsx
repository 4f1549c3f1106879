import { type ComponentProps, type MouseEvent, useContext, useRef } from 'react';
import { classNames } from '../class-names.ts';
import { ConfirmationContext, type ConfirmationRequest } from '../dialogs/confirmation.ts';
import { Icon, type IconName } from '../marks/icon.tsx';
import styles from './button.module.css';

export interface ButtonProps extends ComponentProps<'button'> {
  readonly variant?: 'secondary' | 'primary' | 'ghost' | 'danger';
  /** `xs` stands inside a row. */
  readonly size?: 'md' | 'sm' | 'xs';
  readonly icon?: IconName | undefined;
  /** Asked before `onClick` is called. */
  readonly confirmation?: ConfirmationRequest | undefined;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon,
  type = 'button',
  className,
  confirmation,
  onClick,
  children,
  ...attributes
}: ButtonProps) {
  const confirm = useContext(ConfirmationContext);
  const isAsking = useRef(false);

  async function askFirst(event: MouseEvent<HTMLButtonElement>, request: ConfirmationRequest): Promise<void> {
    event.preventDefault();
    if (!confirm || attributes.disabled || isAsking.current) return;
    isAsking.current = true;
    const isConfirmed = await confirm(request);
    isAsking.current = false;
    if (isConfirmed) onClick?.(event);
  }

  return (
    <button
      data-size={size === 'md' ? undefined : size}
      {...attributes}
      type={type}
      className={classNames(styles.button, className)}
      data-variant={variant}
      onClick={confirmation ? (event) => askFirst(event, confirmation) : onClick}
    >
      {icon && <Icon name={icon} size={size === 'md' ? 17 : 15} />}
      {children}
    </button>
  );
}
