import type { MediaReference } from '@marwinto/shared/server-api';
import { useState } from 'react';
import { PICTURES } from '../bills/testing/goods.ts';
import { Notice, Panel, Workspace } from '../controls/index.ts';
import type { Scene, Scenes } from '../testing/scene.ts';
import { MediaImages, type MediaImagesProps } from './media-images.tsx';

/** Pictures as a product stores them, without addresses. */
const STORED: readonly MediaReference[] = PICTURES.slice(0, 2).map(({ id, originalKey }) => ({
  assetId: id,
  originalKey,
}));

function Pictures(props: Partial<MediaImagesProps>) {
  const [images, setImages] = useState(STORED);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  return (
    <Workspace aside="none">
      <Panel label="图片" title="图片">
        <MediaImages
          scope="product"
          images={images}
          busy={busy}
          setBusy={setBusy}
          onChange={setImages}
          onError={setError}
          {...props}
        />
        <Notice tone="error">{error}</Notice>
      </Panel>
    </Workspace>
  );
}

const pictures = (props: Partial<MediaImagesProps> = {}): Scene => ({
  render: () => <Pictures {...props} />,
  answers: {
    signImages: async (ids) => PICTURES.filter(({ id }) => ids.includes(id)),
    uploadImage: () => Promise.reject(new Error('上传图片需要联网')),
  },
});

export const scenes: Scenes = {
  商品图片: pictures(),
  只看图片: pictures({ onChange: undefined }),
};
