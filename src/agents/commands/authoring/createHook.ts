/** Adds a lifecycle hook that a model has written to the project's hooks. */

import { isRecord } from "../../../lib/isRecord.ts";
import { jsonInText } from "../../../lib/modelText.ts";
import { chatOnce } from "../../../services/controlPlane/chat.ts";
import { changeFile } from "../../../services/orchestrator/index.ts";
import { agreeToHook, withHook } from "../../hooks/hooksFile.ts";

/**
 * Path from the project's root, given to changeFile and shown in both the success and the failure
 * message.
 */
export const HOOKS_FILE = ".tarnwick/hooks.json";

const INSTRUCTION =
  'You author Tarnwick/Cursor agent hooks. Output ONLY minified JSON of the shape {"event":"<event>","hook":{...}}. `event` is one of beforeShellExecution, afterShellExecution, afterFileEdit, beforeSubmitPrompt, sessionStart, sessionEnd, stop. `sessionEnd` runs when an agent has finished, `stop` when the user stops one; neither can refuse. The `hook` is either a command hook {"command":"./script.sh","matcher":"<regex>","failClosed":true} or a prompt hook {"type":"prompt","prompt":"<gate>"}. No prose, no code fences.';

/**
 * Turns a throw from the parser into null, so that an answer without usable JSON ends in the
 * "Could not parse" message and not in a rejected command.
 */
function readAnswer(answer: string): unknown {
  try {
    return jsonInText(answer);
  } catch {
    return null;
  }
}

/** Answers the text to show. */
export async function createHookFromDescription(args: string): Promise<string> {
  const description = args.trim() || "guard dangerous shell commands";
  const answer = await chatOnce([
    { role: "system", content: INSTRUCTION },
    { role: "user", content: `Author a hook that will: ${description}` },
  ]);
  const written = readAnswer(answer);
  if (!written) return "Could not parse the generated hook — try again with a clearer description.";
  // JSON that isn't a record, such as a bare number, gives two undefined fields here and so ends
  // as incomplete just below.
  const { event, hook } = isRecord(written) ? written : {};
  const eventName = typeof event === "string" ? event.trim() : "";
  if (!eventName || !isRecord(hook))
    return "The generated hook was incomplete — try again with a clearer description.";

  // Called before the file is changed, so that the agreement doesn't trail behind the hook once
  // the file holds it.
  agreeToHook(eventName, hook);
  // The callback receives the file's text and puts the hook in, so what already stands there is
  // the starting point. A falsy result means that nothing was added.
  if (!(await changeFile(HOOKS_FILE, undefined, (text) => withHook(text, eventName, hook))))
    return `${HOOKS_FILE} is not valid, so it was left as it is. Mend it, then try again.`;
  return `Added a ${eventName} hook to ${HOOKS_FILE}`;
}
