import { type KeyboardEvent, type RefObject, useState } from "react";
import {
  type CompletionToken,
  ComposerAutocompleteMenu,
  EMPTY_COMPLETION_TOKEN,
  type Suggestion,
} from "../../../agents/commands/index.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { listPeople } from "../../../services/controlPlane/people.ts";
import { listTeamMembers } from "../../../services/controlPlane/teamMembers.ts";
import { mentionAt, suggestMentions } from "./mentions.ts";

const VARO: Suggestion = { text: "@varo", hint: "answers from your workspace" };

/** A message can be written without knowing them. */
async function loadNames(): Promise<Suggestion[]> {
  // Each request catches its own failure, so when one list can't be loaded the names of the other
  // are still offered.
  const [people, members] = await Promise.all([
    listPeople().catch(() => []),
    listTeamMembers().catch(() => []),
  ]);
  return [
    ...people.filter(({ you }) => !you).map(({ name }) => ({ text: `@${name}` })),
    ...members
      .filter(({ status }) => status === "active")
      .map(({ name }) => ({ text: `@${name}`, hint: "team member" })),
    VARO,
  ];
}

/** Offers whom a message can name while "@" is typed. The field keeps the focus and the keys. */
export function useMentions(field: RefObject<HTMLTextAreaElement | null>, onChange: (text: string) => void) {
  const { data: names = [VARO] } = useCloudQuery(["mention-names"], loadNames);
  const [auto, setAuto] = useState<CompletionToken>(EMPTY_COMPLETION_TOKEN);
  const [chosen, setChosen] = useState(0);
  const suggestions = auto.kind ? suggestMentions(auto.token, names) : [];

  const close = () => setAuto(EMPTY_COMPLETION_TOKEN);
  const look = () => {
    const { value = "", selectionStart = 0, selectionEnd = 0 } = field.current ?? {};
    // A selected range has no single caret position, so it closes the list instead of completing
    // anything.
    const next = selectionStart === selectionEnd ? mentionAt(value, selectionStart) : null;
    // The same token at the same place leaves the state alone; otherwise each call would throw the
    // user's choice back to the first suggestion.
    if (next?.token === auto.token && next.start === auto.start) return;
    setAuto(next ?? EMPTY_COMPLETION_TOKEN);
    setChosen(0);
  };
  const pick = (name: string) => {
    const area = field.current;
    if (!area) return;
    // With a start of 3 and a token of 4 characters, characters 3 to 6 are replaced and the caret
    // lands behind the added space. A change made by script fires no input event, so onChange has
    // to be told by hand.
    area.setRangeText(`${name} `, auto.start, auto.start + auto.token.length, "end");
    onChange(area.value);
    close();
  };
  /** Answers whether the key was for the list. */
  const takesKey = (event: KeyboardEvent): boolean => {
    // With Shift held, keys keep their usual meaning in the field, such as Shift+Enter or
    // Shift+Tab.
    if (suggestions.length === 0 || event.shiftKey) return false;
    // Going up is a step of length - 1, so the remainder never gets negative: of 3 suggestions, up
    // from 0 gives (0 + 2) % 3 = 2.
    const step = { ArrowDown: 1, ArrowUp: suggestions.length - 1 }[event.key];
    const name = suggestions[chosen]?.text;
    if (step) setChosen((chosen + step) % suggestions.length);
    else if ((event.key === "Enter" || event.key === "Tab") && name) pick(name);
    else if (event.key === "Escape") close();
    else return false;
    // Without this, Enter or Tab would also act on the field, and an outer handler could take the
    // same Escape for itself.
    event.preventDefault();
    event.stopPropagation();
    return true;
  };
  const menu = (
    <ComposerAutocompleteMenu
      auto={auto}
      suggestions={suggestions}
      autoIdx={chosen}
      onPick={pick}
      direction="up"
      title="Mention"
    />
  );
  return { menu, look, close, takesKey };
}
