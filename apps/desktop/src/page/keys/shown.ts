/** The workspace in sight; all that were opened before stay hidden beside it. */
export function findShownWorkspace(): Element | undefined {
  return [...document.querySelectorAll('[data-workspace]')].find((each) => each.checkVisibility());
}

/** The dialog on top. */
export function findOpenDialog(): Element | undefined {
  return [...document.querySelectorAll('dialog[open]')].at(-1);
}

export const isDialogOpen = (): boolean => findOpenDialog() !== undefined;
