import { NO_PICTURE } from '../images/index.ts';

/** A picture that can be recognised, as data addresses. */
export interface Photograph {
  /** The picture that is sent. */
  readonly image: string;
  /** The picture that is shown: a smaller one, which is drawn and kept faster. */
  readonly preview: string;
}

export const PICTURE_TYPES = 'image/jpeg,image/png,image/webp';
/** The longest data address that the server takes. */
const MAX_LENGTH = 28_000_000;
/** At this size small print can still be read, and no picture is too large to be sent. */
const SENT_EDGE = 4096;
const SHOWN_EDGE = 2000;

/** A picture that is too large is made smaller. What isn't one is refused. */
export async function readPhotograph(file: File): Promise<Photograph> {
  if (!file.type.startsWith('image/')) throw new Error(NO_PICTURE);
  const isTaken = PICTURE_TYPES.split(',').includes(file.type);
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error(isTaken ? '图片读取失败' : NO_PICTURE);
  });
  try {
    const preview = await draw(picture, SHOWN_EDGE);
    const address = isTaken ? await readAddress(file) : '';
    const isFit = address !== '' && address.length <= MAX_LENGTH;
    return { image: isFit ? address : await draw(picture, SENT_EDGE), preview };
  } finally {
    picture.close();
  }
}

async function draw(picture: ImageBitmap, longestEdge: number): Promise<string> {
  const scale = Math.min(1, longestEdge / Math.max(picture.width, picture.height));
  const [width, height] = [picture.width * scale, picture.height * scale].map((edge) =>
    Math.max(1, Math.round(edge)),
  ) as [number, number];
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('图片读取失败');
  // Transparent parts turn white like paper.
  context.fillStyle = '#fff';
  context.fillRect(0, 0, width, height);
  context.drawImage(picture, 0, 0, width, height);
  return await readAddress(await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 }));
}

function readAddress(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(new Error('图片读取失败', { cause: reader.error }));
    reader.onload = () => resolve(String(reader.result));
    reader.readAsDataURL(file);
  });
}
