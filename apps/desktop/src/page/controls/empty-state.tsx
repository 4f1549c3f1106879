import { useId } from 'react';
import { Button } from './button.tsx';

export interface EmptyStateProps {
  readonly title: string;
  readonly description: string;
  readonly action?: { readonly label: string; readonly onClick: () => void; readonly disabled?: boolean };
}

export function EmptyState({ title, description, action }: EmptyStateProps) {
  const titleId = useId();
  return (
    <section className="empty-state" aria-labelledby={titleId}>
      <h3 id={titleId}>{title}</h3>
      <p>{description}</p>
      {action && (
        <Button disabled={action.disabled} onClick={action.onClick}>
          {action.label}
        </Button>
      )}
    </section>
  );
}
