/** What a server offers while somebody types, cut to what a window can take between two keys. */
import {
  type CompletionItem,
  CompletionItemKind,
  type CompletionList,
  CompletionTriggerKind,
} from "vscode-languageserver-protocol/node";
import type { OfferList } from "../../src/lib/orchestratorApi.ts";

/** Without a letter yet, a server may offer tens of thousands. */
const MOST_OFFERS = 700;
/** Somebody may take one of a list while the next is on its way. */
const KEPT_LISTS = 5;

export const OFFER_CAPABILITIES = {
  contextSupport: true,
  completionItem: {
    labelDetailsSupport: true,
    documentationFormat: ["markdown" as const, "plaintext" as const],
    resolveSupport: { properties: ["documentation", "detail", "additionalTextEdits"] },
  },
};

export const triggeredBy = (character: string | undefined) =>
  character
    ? { triggerKind: CompletionTriggerKind.TriggerCharacter, triggerCharacter: character }
    : { triggerKind: CompletionTriggerKind.Invoked };

/** Whether the typed letters stand in the name in this order, the first at the beginning of a word in it. */
function isMeant(name: string, typed: string): boolean {
  const [first = "", ...rest] = typed.toLowerCase();
  const small = name.toLowerCase();
  const isStart = (at: number) => at === 0 || name[at] !== small[at] || !/\p{L}/u.test(name[at - 1] ?? "");
  let at = small.indexOf(first);
  while (at >= 0 && !isStart(at)) at = small.indexOf(first, at + 1);
  for (const letter of rest) if (at >= 0) at = small.indexOf(letter, at + 1);
  return at >= 0;
}

const rankOf = ({ sortText, label }: CompletionItem) => sortText ?? label;
const byRank = (one: CompletionItem, other: CompletionItem) =>
  Number(rankOf(one) > rankOf(other)) - Number(rankOf(one) < rankOf(other));

/** The last lists of a server, which tells more of an offer only when it gets back all that it has said of it. */
export class Offers {
  readonly #lists = new Map<number, CompletionItem[]>();
  #last = 0;

  /** Answers those that fit the letters before the cursor. What is left out comes when more are typed. */
  add(found: CompletionList | CompletionItem[] | null, typed: string): OfferList {
    const { items, isIncomplete } =
      Array.isArray(found) || !found ? { items: found ?? [], isIncomplete: false } : found;
    const meant = items
      // In plain scripts, words of the text would pass for members.
      .filter(({ kind }) => kind !== CompletionItemKind.Text)
      .filter(({ filterText, label }) => isMeant(filterText ?? label, typed))
      .sort(byRank);
    const shown = meant.slice(0, MOST_OFFERS);
    this.#last += 1;
    this.#lists.set(this.#last, shown);
    this.#lists.delete(this.#last - KEPT_LISTS);
    return {
      list: this.#last,
      items: shown.map(({ documentation: _, commitCharacters: __, data: ___, ...item }) => item),
      isIncomplete: isIncomplete || shown.length < meant.length,
    };
  }

  find(list: number, index: number): CompletionItem | undefined {
    return this.#lists.get(list)?.[index];
  }
}
