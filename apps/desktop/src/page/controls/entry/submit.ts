import type { FormEvent } from 'react';

/**
 * The handler of a form that is sent nowhere. React also passes on what happens in a dialog that was opened from
 * within the form, though it stands elsewhere in the page: its submitting isn't this form's.
 */
export function submitting(onSubmit: () => void): (event: FormEvent<HTMLFormElement>) => void {
  return (event) => {
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    if (!leadToMistake(event.currentTarget)) onSubmit();
  };
}

/** Focuses the first field with an invalid text, such as a day that doesn't exist. Answers whether there is one. */
export function leadToMistake(...places: readonly Element[]): boolean {
  const fields = places.flatMap((place) => [...place.querySelectorAll('input')]);
  const mistaken = fields.find((field) => field.validity.customError && field.checkVisibility());
  mistaken?.focus();
  return mistaken !== undefined;
}
