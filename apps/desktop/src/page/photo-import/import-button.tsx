import { Button } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import type { PhotoImport } from './photo-import.ts';
import { PictureChooser } from './picture-chooser.tsx';

/** Leads from the bill to its photograph. Rows that wait there are counted. */
export function PhotoImportButton({ photos }: { readonly photos: PhotoImport }) {
  const { isBusy, rows, picture } = useStore(photos.store);
  const count = rows.filter(({ source }) => !source.isReturned).length;
  const label = isBusy ? '正在识别…' : '图片识别录单';
  return (
    <PictureChooser photos={photos}>
      {(choose) => (
        <Button
          variant="ghost"
          size="sm"
          onClick={() => {
            photos.open();
            if (!picture && !isBusy) choose();
          }}
        >
          {count > 0 ? `${label} ${count}` : label}
        </Button>
      )}
    </PictureChooser>
  );
}
