import type { ItemComment } from "../../lib/comments.ts";
import { createState } from "../../lib/createState.ts";
import type { CommentPin } from "./client.ts";

interface CommentingState {
  isShown: boolean;
  /** The next press on the canvas gives a comment its place. */
  isPlacing: boolean;
  pin: CommentPin | null;
  loaded: readonly ItemComment[];
  /** Grows when others have changed them. */
  refresh: number;
}

const NO_COMMENTS: CommentingState = { isShown: false, isPlacing: false, pin: null, loaded: [], refresh: 0 };

/** What a canvas and the comments beside it tell each other. */
export function createCommenting() {
  const { subscribe, get, set } = createState(NO_COMMENTS);
  return {
    subscribe,
    get,
    togglePlacing: () => set(({ isPlacing }) => ({ isPlacing: !isPlacing, isShown: true })),
    toggle: () => set(({ isShown }) => ({ isShown: !isShown })),
    show: () => set({ isShown: true }),
    /** The next comment is about this. */
    pinTo: (pin: CommentPin) => set({ pin, isPlacing: false, isShown: true }),
    clearPin: () => set({ pin: null }),
    onLoaded: (loaded: readonly ItemComment[]) => set({ loaded }),
    refresh: () => set(({ refresh }) => ({ refresh: refresh + 1 })),
    /** Something else is open now. */
    reset: () => set(NO_COMMENTS),
  };
}

export type Commenting = ReturnType<typeof createCommenting>;

export const openThreads = (comments: readonly ItemComment[]): ItemComment[] =>
  comments.filter(({ parent_id, resolved }) => parent_id === null && !resolved);
