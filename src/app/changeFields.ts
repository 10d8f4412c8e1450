import { conflictIn } from "../services/controlPlane/client.ts";
import { confirmAction } from "./notices/notices.ts";

/**
 * For fields that are saved as soon as they are changed. `read`: what the change was based on. What somebody else has
 * made of the same meanwhile is replaced only when the user wants that.
 */
export async function changeFields<Read extends object>(
  change: object,
  read: Read,
  send: (read: Read) => Promise<unknown>,
): Promise<void> {
  try {
    await send(read);
  } catch (error) {
    const conflict = conflictIn<Read>(error);
    if (!conflict) throw error;
    const theirs = Object.entries(conflict.now)
      // Nobody reads an id.
      .filter(([name]) => name in change && !name.endsWith("_id"))
      .map(([, value]) => `“${String(value ?? "").replaceAll("_", " ")}”`);
    const isReplacing = await confirmAction({
      title: "Somebody else has changed this meanwhile",
      message: theirs.length > 0 && `It now says ${theirs.join(", ")}.`,
      confirmLabel: "Replace it",
      cancelLabel: "Keep theirs",
    });
    if (isReplacing) await changeFields(change, conflict.now, send);
  }
}
