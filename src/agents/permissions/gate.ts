/** Decides whether a shell command that the user typed may run, asking where nothing else decides. */
import { pathOnHost } from "../../lib/folderAddress.ts";
import { createListeners } from "../../lib/listeners.ts";
import { recordsInText } from "../../lib/modelText.ts";
import { chatOnce } from "../../services/controlPlane/chat.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { getRunMode, loadProtections } from "./choices.ts";
import { protectionViolation } from "./protections.ts";
import { loadPermissionRules, matchCommandRules } from "./rules.ts";

export type ApprovalDecision = "skip" | "run" | "allow";
export interface ApprovalRequest {
  id: number;
  command: string;
  reason: string;
  /** The command breaks one of the user's protections. */
  isRisky: boolean;
  /** Offered as a pattern for the allowlist. */
  suggestion: string;
  resolve(decision: ApprovalDecision): void;
}
export type CommandCheckResult = { allowed: true } | { allowed: false; reason: string };

let lastId = 0;
/**
 * At most one request waits at a time. It changes through setPending alone, so that the listeners
 * hear of each change.
 */
let pending: ApprovalRequest | null = null;
const listeners = createListeners<ApprovalRequest | null>();

function setPending(request: ApprovalRequest | null): void {
  pending = request;
  listeners.notify(request);
}

/** The listener also gets the present request, at once. */
export function onCommandApproval(listener: (request: ApprovalRequest | null) => void): () => void {
  const stop = listeners.add(listener);
  listener(pending);
  return stop;
}

export function requestCommandApproval(
  command: string,
  reason: string,
  isRisky = false,
): Promise<ApprovalDecision> {
  // A request that still waits is answered with "skip", or its caller would wait forever.
  // Listeners therefore get null first and then the new request.
  pending?.resolve("skip");
  return new Promise((resolve) => {
    // The suggestion is the first two words: "git push origin main" offers "git push".
    const request: ApprovalRequest = {
      id: ++lastId,
      command,
      reason,
      isRisky,
      suggestion: command.trim().split(/\s+/).slice(0, 2).join(" "),
      resolve: (decision) => {
        // A late answer to a request that has been replaced must not clear the newer one. Its
        // promise is already settled, so answering again changes nothing.
        if (pending === request) setPending(null);
        resolve(decision);
      },
    };
    setPending(request);
  });
}

const CLASSIFIER_INSTRUCTION =
  'You gate shell commands for an AI coding agent. Reply with ONLY a JSON object {"safe": true|false}. A command is safe when it is read-only or trivially reversible (ls, cat, git status, git diff, npm test, type/lint checks). It is NOT safe when it deletes data, writes outside the workspace, installs/publishes, pushes, mutates git history, changes permissions, or touches the network/secrets.';

/**
 * Asks a model for a verdict. A failed call or one that exceeds 12 seconds counts as "ask", so
 * trouble with the service leads to a question and not to a run.
 */
export async function classifyCommandSafety(command: string): Promise<"allow" | "ask"> {
  try {
    const reply = await chatOnce(
      [
        { role: "system", content: CLASSIFIER_INSTRUCTION },
        { role: "user", content: command },
      ],
      AbortSignal.timeout(12_000),
    );
    const verdicts = recordsInText(reply).map((record) => (record as { safe?: unknown }).safe);
    // The length check matters because every() is true for an empty list: a reply without records
    // would otherwise allow the command. With several records, a single one that is not exactly
    // true means "ask".
    return verdicts.length > 0 && verdicts.every((safe) => safe === true) ? "allow" : "ask";
  } catch {
    return "ask";
  }
}

/**
 * The order decides: a deny rule ends the check without a question, then come the protections,
 * then an allow verdict, then the model, and last the user.
 */
export async function checkShellCommand(text: string): Promise<CommandCheckResult> {
  const command = text.trim();
  if (!command) return { allowed: false, reason: "Empty command." };
  const runMode = getRunMode();
  const verdict = matchCommandRules(await loadPermissionRules(), command, runMode);
  if (verdict === "deny") return { allowed: false, reason: `Blocked by a deny rule: "${command}".` };

  // Comes before the allow verdict is honoured, so a command that breaks a protection is asked
  // about even when the rules allow it.
  const violation = protectionViolation(command, loadProtections(), pathOnHost(getWorkspaceRoot()));
  if (violation) {
    const decision = await requestCommandApproval(command, violation, true);
    // "run" and "allow" count alike here; only "skip" stops the command.
    return decision === "skip"
      ? { allowed: false, reason: "Skipped by user (protection)." }
      : { allowed: true };
  }
  if (verdict === "allow") return { allowed: true };
  // The model is consulted in "auto-review" only, and its "ask" does not refuse the command but
  // passes it on to the user.
  if (runMode === "auto-review" && (await classifyCommandSafety(command)) === "allow")
    return { allowed: true };

  const decision = await requestCommandApproval(
    command,
    runMode === "allowlist"
      ? "This command is not in your allowlist."
      : "This command may modify your system.",
  );
  return decision === "skip" ? { allowed: false, reason: "Skipped by user." } : { allowed: true };
}
