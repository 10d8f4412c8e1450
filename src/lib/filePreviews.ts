/** Copies of stored pictures, by their longest side in pixels: for cards, and for what is drawn or painted on. */
export const PREVIEW_SIDES = { card: 640, large: 2048 } as const;

export type PreviewSize = keyof typeof PREVIEW_SIDES;
