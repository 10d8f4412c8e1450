/** Search over settings: with words to look for, sections and rows that don't hold them draw nothing. */
import { createContext, isValidElement, type ReactNode, useContext } from "react";

const WordsContext = createContext<readonly string[]>([]);

/** Words still to be found below a heading that holds some of them. */
const wordsLeft = (words: readonly string[], text: string): readonly string[] => {
  const lowerCase = text.toLowerCase();
  return words.filter((word) => !lowerCase.includes(word));
};

interface SettingsFilterProps {
  /** What the user looks for, at the top; within it the words of the one around count. */
  query?: string;
  /** A heading over the children: what it says needn't be said again by them. */
  heading?: string | undefined;
  children: ReactNode;
}

export function SettingsFilter({ query, heading = "", children }: SettingsFilterProps) {
  const outer = useContext(WordsContext);
  const words = query === undefined ? outer : query.toLowerCase().split(/\s+/).filter(Boolean);
  return <WordsContext value={wordsLeft(words, heading)}>{children}</WordsContext>;
}

/** Whether a row with these texts is among what the user looks for. */
export function useIsFound(...texts: ReactNode[]): boolean {
  const words = useContext(WordsContext);
  return words.length === 0 || wordsLeft(words, texts.map(textOf).join(" ")).length === 0;
}

function textOf(node: ReactNode): string {
  if (typeof node === "string" || typeof node === "number") return String(node);
  if (Array.isArray(node)) return node.map(textOf).join("");
  return isValidElement<{ children?: ReactNode }>(node) ? textOf(node.props.children) : "";
}
