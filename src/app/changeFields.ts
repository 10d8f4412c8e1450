import { sameValue } from "../lib/sameValue.ts";
import { conflictIn } from "../services/controlPlane/client.ts";
import { confirmAction } from "./notices/notices.ts";

/** The changes of each record go out in their order. */
const turns = new Map<string, Promise<unknown>>();
/** What this window has made of each record: pages show it only when they have loaded it again. */
const made = new Map<string, object>();

/**
 * For fields that are saved as soon as they are changed. `of` names the record, `read` is what the change was based on.
 * What somebody else has made of the same meanwhile is replaced only when the user wants that.
 */
export function changeFields<Read extends object>(
  of: string,
  change: object,
  read: Read,
  send: (read: Read) => Promise<unknown>,
): Promise<void> {
  const before = turns.get(of) ?? Promise.resolve();
  const turn = before.catch(() => {}).then(() => changeNow(of, change, read, send));
  turns.set(of, turn);
  return turn;
}

async function changeNow<Read extends object>(
  of: string,
  change: object,
  read: Read,
  send: (read: Read) => Promise<unknown>,
): Promise<void> {
  try {
    await send(read);
    made.set(of, { ...made.get(of), ...change });
  } catch (error) {
    const conflict = conflictIn<Read>(error);
    if (!conflict) throw error;
    const own = made.get(of) ?? {};
    const theirs = Object.entries(conflict.now).filter(
      ([name, value]) => name in change && !sameValue(value, own[name as keyof typeof own]),
    );
    if (theirs.length === 0 || (await wantsToReplace(theirs)))
      await changeNow(of, change, conflict.now, send);
  }
}

function wantsToReplace(theirs: [name: string, value: unknown][]): Promise<boolean> {
  const texts = theirs
    // Nobody reads an id.
    .filter(([name]) => !name.endsWith("_id"))
    .map(([, value]) => `“${String(value ?? "").replaceAll("_", " ")}”`);
  return confirmAction({
    title: "Somebody else has changed this meanwhile",
    message: texts.length > 0 && `It now says ${texts.join(", ")}.`,
    confirmLabel: "Replace it",
    cancelLabel: "Keep theirs",
  });
}
