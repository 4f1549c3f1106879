import { Button } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import { isGoods } from './import-row.ts';
import type { PhotoImport } from './photo-import.ts';
import { PictureChooser } from './picture-chooser.tsx';

/** Leads from the bill to its photograph. Rows that wait there are counted. */
export function PhotoImportButton({ photos }: { readonly photos: PhotoImport }) {
  const { isBusy, rows, picture } = useStore(photos.store);
  const count = rows.filter(isGoods).length;
  const label = isBusy ? '正在识别…' : '图片识别录单';
  return (
    <PictureChooser photos={photos}>
      {(choose) => (
        <Button
          variant="ghost"
          size="sm"
          title="也可以把照片拖进来，或在这里粘贴"
          // The photograph opens its place: were it opened now, the field that the file is chosen for would go.
          onClick={() => (picture || isBusy ? photos.open() : choose())}
        >
          {count > 0 ? `${label} ${count}` : label}
        </Button>
      )}
    </PictureChooser>
  );
}
