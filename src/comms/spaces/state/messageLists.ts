/** Lists of messages, the oldest first. */
import type { SpacesMessage } from "../client.ts";

type Messages = readonly SpacesMessage[];

/** The very same list when none of its messages changed, so that nothing is drawn again. */
export function applyMessageChanges(list: Messages, changed: Messages): Messages {
  const copies = new Map(changed.map((message) => [message.id, message]));
  return list.some(({ id }) => copies.has(id))
    ? list.map((message) => copies.get(message.id) ?? message)
    : list;
}

/** A message that is in both lists is taken from the second. */
export function mergeMessagesById(list: Messages, added: Messages): Messages {
  if (added.length === 0) return list;
  const all = new Map([...list, ...added].map((message) => [message.id, message]));
  return [...all.values()].sort((a, b) => a.id - b.id);
}

/** Between the list and a newest page that doesn't reach back to it, messages would be missing. */
export function withNewestPage(list: Messages, page: Messages): Messages {
  const [first] = page;
  const last = list.at(-1);
  return first && last && last.id < first.id ? page : mergeMessagesById(page, list);
}
