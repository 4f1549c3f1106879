import { type ReactNode, useContext, useRef } from 'react';
import { ConfirmationContext } from '../controls/index.ts';
import type { PhotoImport } from './photo-import.ts';
import { PICTURE_TYPES } from './photograph.ts';

export interface PictureChooserProps {
  readonly photos: PhotoImport;
  /** Draws the button that opens the window's own dialog for files. */
  readonly children: (choose: () => void) => ReactNode;
}

export function PictureChooser({ photos, children }: PictureChooserProps) {
  const confirm = useContext(ConfirmationContext);
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        hidden
        accept={PICTURE_TYPES}
        aria-label="单据照片"
        onChange={({ target }) => {
          void photos.load(target.files?.[0], confirm);
          // The same file may be chosen again after it has failed.
          target.value = '';
        }}
      />
      {children(() => input.current?.click())}
    </>
  );
}
