import { type RefObject, useContext, useEffect, useEffectEvent } from 'react';
import { ConfirmationContext } from '../controls/index.ts';
import { isDialogOpen } from '../keys/index.ts';
import type { PhotoImport } from './photo-import.ts';

/** Takes pictures that are dropped onto the window or pasted while the place is shown. */
export function useGivenPictures(
  place: RefObject<HTMLElement | null>,
  photos: PhotoImport | undefined,
): void {
  const confirm = useContext(ConfirmationContext);
  // A dialog has places of its own for pictures.
  const isHere = (): boolean => place.current?.checkVisibility() === true && !isDialogOpen();
  const allow = useEffectEvent((event: DragEvent) => {
    const { dataTransfer } = event;
    if (!photos || !dataTransfer?.types.includes('Files') || !isHere()) return;
    event.preventDefault();
    dataTransfer.dropEffect = 'copy';
  });
  const take = useEffectEvent((data: DataTransfer | null, event: Event) => {
    const [file] = data?.files ?? [];
    if (!photos || !file || !isHere() || event.defaultPrevented) return;
    event.preventDefault();
    void photos.load(file, confirm);
  });
  useEffect(() => {
    const dragOver = (event: DragEvent): void => allow(event);
    const drop = (event: DragEvent): void => take(event.dataTransfer, event);
    const paste = (event: ClipboardEvent): void => {
      // Cells that were copied from a table come with a picture of themselves.
      if (!event.clipboardData?.types.includes('text/plain')) take(event.clipboardData, event);
    };
    window.addEventListener('dragover', dragOver);
    window.addEventListener('drop', drop);
    window.addEventListener('paste', paste);
    return () => {
      window.removeEventListener('dragover', dragOver);
      window.removeEventListener('drop', drop);
      window.removeEventListener('paste', paste);
    };
  }, []);
}
