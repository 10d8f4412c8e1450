import { useEffect, useMemo, useState } from "react";
import type { ThreadTurn } from "../thread/threadModel.ts";
import {
  buildFindItems,
  buildFindRegex,
  createFinder,
  type FindMatch,
  type FindOptions,
  findCounterText,
  wrapIndex,
} from "./findItems.ts";

export interface ConversationFind {
  isOpen: boolean;
  query: string;
  options: FindOptions;
  total: number;
  counter: string;
  /** Something is looked for that isn't there. */
  isEmpty: boolean;
  /** Rises with each press of the shortcut; 0 while nobody has pressed it. */
  focusToken: number;
  /** Step groups that a match has opened. */
  openGroups: ReadonlySet<string>;
  /** Find id of the row that holds the present match. */
  currentRow: string | undefined;
  open(): void;
  /** Shows the first match, and leaves the focus alone. */
  show(query: string): void;
  close(): void;
  setQuery(query: string): void;
  setOptions(options: FindOptions): void;
  step(by: 1 | -1): void;
}

const NO_GROUPS: ReadonlySet<string> = new Set();

/** `reveal` brings the entry of a match before the user. */
export function useConversationFind(
  turns: readonly ThreadTurn[],
  reveal: (match: FindMatch) => void,
): ConversationFind {
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState("");
  const [options, setOptions] = useState<FindOptions>({
    matchCase: false,
    wholeWord: false,
    useRegex: false,
  });
  const [index, setIndex] = useState(0);
  const [focusToken, setFocusToken] = useState(0);
  const [openGroups, setOpenGroups] = useState(NO_GROUPS);

  const find = useMemo(() => createFinder(query, options), [query, options]);
  const matches = useMemo(() => (isOpen ? find(buildFindItems(turns)) : []), [isOpen, find, turns]);
  const current = matches[wrapIndex(index, matches.length)];
  // While the thread grows the match stays where it is, and so does the view.
  const { nodeId, groupId, start } = current ?? {};

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another match moves the view
  useEffect(() => {
    if (!current) return;
    if (groupId && !openGroups.has(groupId)) {
      setOpenGroups(new Set([...openGroups, groupId]));
      return;
    }
    const frame = requestAnimationFrame(() => reveal(current));
    return () => cancelAnimationFrame(frame);
  }, [nodeId, start, groupId, openGroups]);

  const isInvalid = options.useRegex && query !== "" && buildFindRegex(query, options) === null;
  const total = matches.length;
  return {
    isOpen,
    query,
    options,
    total,
    counter: isInvalid ? "Invalid pattern" : query && findCounterText(wrapIndex(index, total), total),
    isEmpty: isInvalid || (query !== "" && total === 0),
    focusToken,
    openGroups,
    currentRow: nodeId,
    open() {
      setOpen(true);
      setIndex(0);
      setFocusToken((last) => last + 1);
    },
    show(next) {
      setOpen(true);
      setQuery(next);
      setIndex(0);
    },
    close() {
      setOpen(false);
      setQuery("");
      setFocusToken(0);
      setOpenGroups(NO_GROUPS);
    },
    setQuery(next) {
      setQuery(next);
      setIndex(0);
    },
    setOptions(next) {
      setOptions(next);
      setIndex(0);
    },
    step: (by) => setIndex(wrapIndex(index + by, total)),
  };
}
