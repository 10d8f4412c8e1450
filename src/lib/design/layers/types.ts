import type { BoardLayer } from "../records.ts";

/** The layers of a board, the lowest first. No function changes a list or a layer: unchanged ones stay the same objects. */
export type Layers = readonly BoardLayer[];

/** A board with more would be too slow to work with, and is cut by others. */
export const MAX_LAYERS = 500;

/** Characters that names and texts of layers may have. */
export const MAX_NAME = 80;
export const MAX_TEXT = 5000;

/** The longest name of a board. */
export const MAX_TITLE = 120;
