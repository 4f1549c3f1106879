export interface ImageCompressionLimits {
  /** The limit of the encoded image. */
  readonly fileBytes: number;
  /** The limit of the request that carries the image. */
  readonly payloadBytes?: number;
}

export interface ImageCompressionStep {
  readonly maxWidth: number;
  readonly maxHeight: number;
  readonly quality: number;
}

export interface ImageCompressionCandidate {
  readonly sizeBytes: number;
  /** The size compared with the payload's limit: that of the payload, or that of the file when there is no payload. */
  readonly measuredBytes: number;
}

const FULL_EDGE = 1600;

export const IMAGE_COMPRESSION_LIMITS = {
  ocr: { fileBytes: 500 * 1024, payloadBytes: 2 * 1024 * 1024 },
  upload: { fileBytes: 200 * 1024 },
} as const satisfies Record<string, ImageCompressionLimits>;

export const IMAGE_COMPRESSION_PROFILES = {
  ocr: {
    targetFileBytes: IMAGE_COMPRESSION_LIMITS.ocr.fileBytes,
    targetPayloadBytes: IMAGE_COMPRESSION_LIMITS.ocr.payloadBytes,
  },
  upload: { targetFileBytes: IMAGE_COMPRESSION_LIMITS.upload.fileBytes },
} as const;

export const IMAGE_COMPRESSION_LADDERS = {
  ocr: createLadder([0.82, 0.74, 0.66, 0.58, 0.5], 0.45, [1200, 1000, 800, 640, 480, 320]),
  upload: createLadder([0.82, 0.74, 0.66, 0.58], 0.5, [1200, 960, 720, 480]),
} as const;

/** First the quality falls at the full edge, then the edge shrinks at the lowest quality. */
function createLadder(
  qualities: readonly number[],
  lowestQuality: number,
  smallerEdges: readonly number[],
): readonly ImageCompressionStep[] {
  const step = (edge: number, quality: number) => ({ maxWidth: edge, maxHeight: edge, quality });
  return [
    ...qualities.map((quality) => step(FULL_EDGE, quality)),
    ...[FULL_EDGE, ...smallerEdges].map((edge) => step(edge, lowestQuality)),
  ];
}

export function getCompressionTargetMeasuredBytes({
  fileBytes,
  payloadBytes,
}: ImageCompressionLimits): number {
  return payloadBytes ?? fileBytes;
}

interface Platform {
  readonly TextEncoder?: new () => { encode(text: string): { readonly length: number } };
}

/** The size of the recognition request that carries this image data. */
export function measureOcrPayloadBytes(image: string): number {
  const { TextEncoder } = globalThis as Platform;
  const payload = JSON.stringify({ image });
  return TextEncoder ? new TextEncoder().encode(payload).length : payload.length;
}

export function isWithinCompressionTarget(
  limits: ImageCompressionLimits,
  sizeBytes: number,
  measuredBytes: number,
): boolean {
  return sizeBytes <= limits.fileBytes && measuredBytes <= getCompressionTargetMeasuredBytes(limits);
}

/** The candidate that comes closest to the limits, or stays furthest below them. */
export function pickBestCompressionCandidate<Candidate extends ImageCompressionCandidate>(
  candidates: readonly Candidate[],
  limits: ImageCompressionLimits,
): Candidate {
  const score = ({ sizeBytes, measuredBytes }: Candidate) =>
    Math.max(sizeBytes / limits.fileBytes, measuredBytes / getCompressionTargetMeasuredBytes(limits));
  const [first, ...others] = candidates;
  if (!first) throw new Error('No compression candidates to pick from');
  return others.reduce((best, candidate) => (score(candidate) < score(best) ? candidate : best), first);
}
