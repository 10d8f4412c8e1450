import { createContext } from "react";

/**
 * In a text that other people write, pictures are their descriptions, code can't be run or copied by a button, and no
 * link leads to a place in this window.
 */
export const PlainMarkdown = createContext(false);
