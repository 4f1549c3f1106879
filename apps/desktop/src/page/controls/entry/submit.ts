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

/** Some fields can't pass on what they hold, such as a day that doesn't exist. */
function leadToMistake({ elements }: HTMLFormElement): boolean {
  for (const field of elements) {
    if (field instanceof HTMLInputElement && field.validity.customError) return !field.reportValidity();
  }
  return false;
}
