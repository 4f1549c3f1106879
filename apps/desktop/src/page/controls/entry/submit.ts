import type { FormEvent } from 'react';

/**
 * The handler of a form that is sent nowhere. React also passes on what happens in a dialog that was opened from
 * within the form, though it stands elsewhere in the page: its submitting isn't this form's.
 */
export function submitting(onSubmit: () => void): (event: FormEvent) => void {
  return (event) => {
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    onSubmit();
  };
}
