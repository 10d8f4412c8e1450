/*
 * Turns the user's notes on a thread into changes of its record in the shared SessionList. Plain
 * fields are patched, while file marks are merged by path into those already there. Reverting
 * files also adds events to the thread, which is why it needs the open record.
 */
import { appendSessionEvents } from "../session/events.ts";
import type { FileMark, FileMarkChanges, SessionChoices } from "../types.ts";
import { undoneEvents } from "../undo/agentEdits.ts";
import type { SessionList } from "./sessionList.ts";

/** Merges marks by path; null takes one away. */
function mergeMarks(
  marks: Record<string, FileMark> | undefined,
  changes: FileMarkChanges,
): Record<string, FileMark> {
  // The changes come last and win. With marks on a and b, a change of a to null leaves only b.
  const merged: FileMarkChanges = { ...marks, ...changes };
  return Object.fromEntries(
    Object.entries(merged).filter((entry): entry is [string, FileMark] => entry[1] !== null),
  );
}

/** What the user notes on a thread. None of it concerns the agent at work, but its next turn may. */
export function createMarks(sessions: SessionList) {
  const rename = (id: string, name: string): void => sessions.patch(id, { name: name.trim() });
  // Choices left undefined are dropped, so they don't wipe out what is stored.
  const configure = (id: string, choices: SessionChoices): void =>
    sessions.patch(
      id,
      Object.fromEntries(Object.entries(choices).filter(([, value]) => value !== undefined)),
    );
  const setPinned = (id: string, on: boolean): void => sessions.patch(id, { pinned: on });
  const setDone = (id: string, on: boolean): void => sessions.patch(id, { done: on });
  // Gives back the same object when nothing changes; a missing flag counts as false.
  const setUnread = (id: string, on: boolean): void =>
    sessions.update(id, (session) =>
      (session.unread ?? false) === on ? session : { ...session, unread: on },
    );
  const setReviewed = (id: string, changes: FileMarkChanges): void =>
    sessions.update(id, (session) => ({ ...session, reviewed: mergeMarks(session.reviewed, changes) }));
  const setReverted = (id: string, changes: FileMarkChanges): void =>
    sessions.updateOpen(id, (session) => {
      // Null means the mark is taken away, so that file's edits are back.
      const paths = (isBack: boolean) =>
        Object.keys(changes).filter((path) => (changes[path] === null) === isBack);
      const news = [
        ...undoneEvents(session.events, paths(false)),
        ...undoneEvents(session.events, paths(true), true),
      ];
      const reverted = mergeMarks(session.reverted, changes);
      return { ...session, reverted, events: appendSessionEvents(session.events, news) };
    });

  return { rename, configure, setPinned, setDone, setUnread, setReviewed, setReverted };
}
