import { useEffect } from 'react';
import { purchasesOf } from '../purchases/purchase-models.ts';
import { PurchaseWorkspace } from '../purchases/purchase-workspace.tsx';
import { rightsOf } from '../purchases/rights.ts';
import { ANSWERS } from '../purchases/testing/purchases.ts';
import { useStore } from '../state/index.ts';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { TILL_STATE } from '../testing/till.ts';
import { useToldTill } from '../testing/use-told-till.ts';
import note from './testing/delivery-note.svg';
import { NOTE, NOTE_ANSWERS, SUSPECTED } from './testing/notes.ts';

/** A delivery note that somebody has dropped onto the purchase. */
function Photographed({ isGiven = true }: { readonly isGiven?: boolean }) {
  const till = useToldTill(TILL_STATE);
  useStore(till);
  const models = purchasesOf(till, ['*']);
  useEffect(() => {
    models.photos.open();
    if (isGiven) void paintNote().then((file) => models.photos.load(file, null));
  }, [models, isGiven]);
  return (
    <PurchaseWorkspace
      models={models}
      rights={rightsOf(['*'])}
      initialKind="order"
      onManageProducts={() => undefined}
    />
  );
}

/** Paints the drawn note as a PNG, because the import takes no SVG. */
async function paintNote(): Promise<File> {
  const image = new Image();
  image.src = note;
  await image.decode();
  const canvas = new OffscreenCanvas(1600, 1100);
  canvas.getContext('2d')?.drawImage(image, 0, 0, 1600, 1100);
  return new File([await canvas.convertToBlob()], '送货单.png', { type: 'image/png' });
}

const photographed = (answers: Answers = {}): Scene => ({
  render: () => <Photographed />,
  answers: { ...ANSWERS, ...NOTE_ANSWERS, ...answers },
});

export const scenes: Scenes = {
  送货单: photographed(),
  疑似退货: photographed({ recognizeDocument: async () => [SUSPECTED, ...NOTE.slice(0, 10)] }),
  正在识别: photographed({ recognizeDocument: () => new Promise(() => undefined) }),
  没有明细: photographed({ recognizeDocument: () => Promise.reject(new Error('没有识别到进货明细')) }),
  没有联网: photographed({ recognizeDocument: () => Promise.reject(new Error('识别单据需要联网')) }),
  还没有照片: { render: () => <Photographed isGiven={false} />, answers: ANSWERS },
};
