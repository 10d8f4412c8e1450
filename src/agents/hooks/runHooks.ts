/** Runs the user's and the project's hooks at a moment of the workbench's life. */
import { showToast } from "../../app/notices/notices.ts";
import { projectOf } from "../../lib/agentWorktrees.ts";
import type { HookRunResult as CommandOutcome, HookRunArgs } from "../../lib/bridgeTypes.ts";
import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import { clipLine } from "../../lib/format/clip.ts";
import { recordOf } from "../../lib/isRecord.ts";
import { recordsInText } from "../../lib/modelText.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { chatOnce } from "../../services/controlPlane/chat.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { mayStartOwnPrograms } from "../../services/orchestrator/ownPrograms.ts";
import { exec, readFile } from "../../services/orchestrator/workspace.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { noteHookRun } from "./hookLog.ts";
import {
  enumerateHooks,
  type HookDefinition,
  type HookEntry,
  isForeign,
  isPromptHook,
  listFaultyHookFiles,
} from "./hooksFile.ts";

/**
 * Only for these events does a refusal change the result. For others, hooks still run and may add
 * context or input, but their permission is ignored.
 */
export const BLOCKING_HOOK_EVENTS = new Set([
  "beforeSubmitPrompt",
  "preToolUse",
  "beforeShellExecution",
  "beforeMCPExecution",
  "beforeReadFile",
  "beforeTabFileRead",
  "stop",
]);

type HookPermission = "allow" | "deny" | "ask";

interface HookDecision {
  permission: HookPermission;
  userMessage?: string;
  agentMessage?: string;
  additionalContext?: string;
  /**
   * Passed on as the hook wrote it, unchecked. Undefined means that the hook left the input alone.
   */
  updatedInput?: unknown;
}

export interface HookRunResult extends HookDecision {
  /**
   * False only after a refusal. It stays true for "ask", so whoever has to ask the user must look
   * at `permission` as well.
   */
  allow: boolean;
  /**
   * True once a matching hook was tried, even if it failed or timed out.
   */
  ran: boolean;
}

type HookPayload = Record<string, unknown>;
/**
 * "deny" stands for exit code 2 alone; a refusal in JSON is still a "reply". "error" is no
 * decision, and `failClosed` settles what it means.
 */
type HookOutcome = { kind: "reply"; reply: Record<string, unknown> } | { kind: "deny" } | { kind: "error" };

/**
 * An empty string counts as missing, so that the `??` chains below go on to the next spelling.
 */
const textOf = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);

/**
 * Picks the text that a matcher is tried on, the most specific field first: with both `command`
 * and `path`, the command counts. Only null and undefined are passed over, so an empty command
 * still wins and gives "".
 */
export function matchSubject(payload: HookPayload): string {
  const { command, file_path, path, tool_name, tool, prompt } = payload;
  return String(command ?? file_path ?? path ?? tool_name ?? tool ?? prompt ?? "");
}

/**
 * Brings the accepted spellings of a reply into one shape. A `permission` goes before `decision`
 * and `continue`, and case doesn't matter: "DENY" becomes "deny". A reply that says nothing of the
 * kind, such as {}, allows. `reason` fills in for either message that is missing.
 */
export function normalizeHookDecision(reply: Record<string, unknown>): HookDecision {
  const refused = reply.decision === "block" || reply.decision === "deny" || reply.continue === false;
  const reason = textOf(reply.reason);
  const own = (name: string, underscored: string) => textOf(reply[name]) ?? textOf(reply[underscored]);
  return {
    permission:
      (textOf(reply.permission)?.toLowerCase() as HookPermission | undefined) ?? (refused ? "deny" : "allow"),
    userMessage: own("userMessage", "user_message") ?? reason,
    agentMessage: own("agentMessage", "agent_message") ?? reason,
    additionalContext:
      own("additionalContext", "additional_context") ??
      textOf(recordOf(reply.hookSpecificOutput).additionalContext),
    updatedInput: reply.updatedInput,
  };
}

/** What came with a folder of another computer has no business on this one. */
async function runOnHost({
  command,
  cwd,
  stdin,
  timeoutMs,
}: Required<Omit<HookRunArgs, "env">>): Promise<CommandOutcome> {
  // The signal serves twice: it ends the call, and afterwards it tells a time-out from other
  // failures, which are thrown on to the caller.
  const signal = AbortSignal.timeout(timeoutMs);
  // `printf %s` leaves backslashes in the JSON as they are, which `echo` may not. The whole
  // command goes to one `sh -c`, so all its lines share the input, and the pipeline's exit code is
  // the hook's.
  const script = `printf %s ${quoteShellArg(stdin)} | sh -c ${quoteShellArg(command)}`;
  try {
    return { ...(await exec(script, "", cwd, { isUsers: true, signal })), timedOut: false };
  } catch (error) {
    if (!signal.aborted) throw error;
    return { code: null, stdout: "", stderr: "", timedOut: true };
  }
}

/**
 * Runs the command with the event as JSON on its input and reads the answer from its exit code
 * first, then from its output.
 */
async function runCommandHook(
  def: HookDefinition,
  input: HookPayload,
  { cwd, enter, command = def.command }: Place,
): Promise<HookOutcome> {
  const bridge = getDesktopBridge();
  if (!bridge || !def.command || !command) return { kind: "error" };
  // An empty `cwd` names no host, so a user's hook that is kept out of the folder runs through the
  // bridge, on this computer.
  const run = hostOfFolder(cwd) ? runOnHost : bridge.hooks.run;
  // If entering the folder fails, `exit` ends the shell with that failure, and the command never
  // starts in the wrong place. A missing or zero timeout becomes 30 seconds.
  const { code, stdout, stderr, timedOut } = await run({
    command: enter ? `${enter} || exit\n${command}` : command,
    cwd,
    stdin: JSON.stringify(input),
    timeoutMs: def.timeout || 30_000,
  });
  // Logged before the outcome is judged, so refusals and failures appear too, and with the command
  // as the user wrote it rather than as it was rewritten.
  noteHookRun({
    event: String(input.hook_event_name ?? ""),
    what: def.command,
    outcome: timedOut ? "timed out" : code === null ? "could not run" : `exit ${code}`,
    failed: timedOut || code !== 0,
    output: `${stdout}\n${stderr}`,
  });
  // Has to come before the general check for failures, which would take 2 for an error.
  if (code === 2) return { kind: "deny" };
  if (timedOut || code !== 0) return { kind: "error" };
  const output = stdout.trim();
  // A command that succeeds in silence has no objection: the empty reply is later read as "allow".
  if (!output) return { kind: "reply", reply: {} };
  try {
    return { kind: "reply", reply: recordOf(JSON.parse(output)) };
  } catch {
    // Output that isn't JSON is taken as context, so `pwd` adds the folder's path.
    return { kind: "reply", reply: { additionalContext: output } };
  }
}

const PROMPT_HOOK_INSTRUCTION =
  "You are a security/safety hook for a coding agent. Evaluate the event payload against the policy and reply with ONLY a JSON object " +
  '{"permission":"allow"|"deny"|"ask","agentMessage":"..."}. No prose.';

/**
 * {"allow": false} names none of the known fields and so isn't a decision. Neither is {"continue":
 * true}, as only a false one says something.
 */
const isDecision = ({ permission, decision, continue: goesOn }: Record<string, unknown>): boolean =>
  textOf(permission ?? decision) !== undefined || goesOn === false;

/** The strictest, where it names several. A guard that says anything else has not said yes. */
function promptDecision(text: string): Record<string, unknown> | null {
  // Models wrap their answer in prose or quote the event, so all JSON objects in the text are
  // collected and those without a decision dropped.
  const decisions = recordsInText(text).map(recordOf).filter(isDecision);
  const saying = (permission: HookPermission) =>
    decisions.find((reply) => normalizeHookDecision(reply).permission === permission);
  // If the text holds both an "allow" and a "deny", the refusal counts wherever it stands. Null
  // means that no decision was found.
  return saying("deny") ?? saying("ask") ?? decisions[0] ?? null;
}

export async function runPromptHook(def: HookDefinition, input: HookPayload): Promise<HookOutcome> {
  if (!def.prompt) return { kind: "error" };
  let output = "";
  let reply: Record<string, unknown> | null = null;
  try {
    output = await askPolicy(def, input);
    reply = promptDecision(output);
  } catch (error) {
    // Keeps the model's words if there are some already, else logs why the call failed.
    output ||= plainFailure(error);
  }
  noteHookRun({
    event: String(input.hook_event_name ?? ""),
    what: def.prompt,
    outcome: reply ? normalizeHookDecision(reply).permission : "no decision",
    failed: !reply,
    output,
  });
  // Without a decision this is an error, not a yes, so a `failClosed` policy refuses.
  return reply ? { kind: "reply", reply } : { kind: "error" };
}

/**
 * The hook's prompt goes in as the policy, beside the payload. The call is broken off after the
 * hook's timeout, or after 20 seconds, and then rejects.
 */
const askPolicy = (def: HookDefinition, input: HookPayload): Promise<string> =>
  chatOnce(
    [
      { role: "system", content: PROMPT_HOOK_INSTRUCTION },
      {
        role: "user",
        content: `Policy:\n${def.prompt}\n\nEvent payload:\n${JSON.stringify(input, null, 2)}`,
      },
    ],
    AbortSignal.timeout(def.timeout || 20_000),
    def.model ? { model_class: "chat-fast", model_override: def.model } : { model_class: "ostrel-vesko-1.0" },
  );

function matches(hook: HookEntry, subject: string): boolean {
  if (!hook.def.matcher) return true;
  try {
    // Not anchored: the matcher "rm " also hits "sudo rm x".
    return new RegExp(hook.def.matcher).test(subject);
  } catch {
    // A guard with a mistyped expression looks at everything rather than at nothing.
    return true;
  }
}

/** The folder in which a command runs, "" for the home folder, and shell text that leads on from there. */
interface Place {
  cwd: string;
  enter?: string;
  /** The hook's own, with its script called where that lies. */
  command?: string;
}

/** A formatter that is meant for the project would go through the whole home folder. */
const ENTER_EMPTY = `tarnwick_empty=$(mktemp -d) && trap 'rm -rf "$tarnwick_empty"' EXIT && cd "$tarnwick_empty"`;

/**
 * Finds the first relative path with a slash in it, at the start or after a blank or a quote:
 * "./hooks/guard.sh" in `sh "./hooks/guard.sh"`, or "./format". Absolute paths and bare program
 * names don't count.
 */
const SCRIPT = /(?:^|[\s"'])((?:\.\/)?\.?[\w-][\w./-]*\/[\w./-]+|\.\/[\w.-]+)/;

/** What stands before a script that is started; any other file that a command names is one to work on. */
const STARTS_SCRIPT = /^\s*(((ba|da|z)?sh|node|bun|tsx|python3?|ruby|perl)\s+(-\S+\s+)*)?["']?$/;

/**
 * An agent's own copy of a project has only what is committed. Another script of the project is called where it lies, and
 * works in the copy.
 */
async function callInProject(hook: HookEntry, script: string, copy: string): Promise<string | undefined> {
  // For a folder that is no copy, this is the folder itself. Then, as in every case without a
  // script to call, the result is undefined and the command runs as written.
  const project = projectOf(copy);
  const [before = ""] = hook.def.command?.split(script) ?? [];
  if (project === copy || !STARTS_SCRIPT.test(before) || !(await mayStartOwnPrograms(project))) return;
  for (const path of isForeign(hook) ? [script, `.cursor/${script}`] : [script])
    if (await readFile(path, project).catch(() => null)) {
      // Quotes around it end before the path and go on behind it.
      const quote = /["']$/.exec(before)?.[0] ?? "";
      // For `sh "./hooks/where.sh"`, `before` ends in a double quote. That quote is closed at
      // once, the quoted full path follows, and another one opens to pair with the quote that is
      // left over behind the script.
      const place = `${quote}${quoteShellArg(`${pathOnHost(project)}/${path}`)}${quote}`;
      return `${before}${place}${hook.def.command?.slice(before.length + script.length)}`;
    }
}

/** Another editor keeps a hook's script beside its file. */
async function placeOf(hook: HookEntry, folder: string): Promise<Place> {
  // The user's own run here: no folder on this computer stands for one on GitHub or on a host. In a stranger's they would
  // start what lies there, as a formatter does.
  const staysOut =
    hook.source === "user" &&
    folder !== "" &&
    !(folder.startsWith("/") && (await mayStartOwnPrograms(folder)));
  const cwd = staysOut ? "" : folder;
  const usual: Place = { cwd, ...(staysOut && { enter: ENTER_EMPTY }) };
  const [, script] = SCRIPT.exec(hook.def.command ?? "") ?? [];
  if (!script || (hook.source === "user" && !isForeign(hook))) return usual;
  // Paths of the user's hooks are looked up through the bridge, those of the project's in its
  // folder, which may lie on a host.
  const read = (path: string) =>
    hook.source === "user" ? getDesktopBridge()?.userFs.read(path) : readFile(path, cwd);
  // `read` gives undefined without a bridge, hence the wrapping. A path that can't be read counts
  // as not there.
  const isThere = async (path: string) => Boolean(await Promise.resolve(read(path)).catch(() => null));
  const isBeside = isForeign(hook) && (await isThere(`.cursor/${script}`));
  const enter = "cd .cursor";
  // With its script beside the file, a user's hook runs in .cursor under the home folder, even if
  // the event's folder is trusted.
  if (hook.source === "user") return isBeside ? { cwd: "", enter } : usual;
  // A script found from the project's root goes before one of the same name in .cursor.
  if (await isThere(script)) return usual;
  return isBeside ? { cwd, enter } : { cwd, command: await callInProject(hook, script, cwd) };
}

/** Milliseconds; files that another editor reads too count in seconds. */
function timeoutOf(hook: HookEntry): number | undefined {
  const { timeout } = hook.def;
  // A foreign 30 becomes 30000, while 1000 or more is taken as milliseconds already. Undefined
  // stays so, and the runner's default applies.
  return timeout && timeout < 1000 && isForeign(hook) ? timeout * 1000 : timeout;
}

/** A guard may stand where nothing can be read. */
async function tellUnread(folder: string): Promise<void> {
  for (const { path, fault } of await listFaultyHookFiles(folder).catch(() => []))
    showToast({
      kind: "error",
      text: `Hooks in ${path} don't run, so a guard there has checked nothing: ${fault}.`,
    });
}

/** Whoever relies on a guard has to know that it didn't look. */
function tellUnchecked({ event, def, path }: HookEntry): void {
  const what = def.command ?? def.prompt ?? event;
  showToast({
    kind: "error",
    text: `A hook for ${event} couldn't run, so it has checked nothing: ${clipLine(what, 80)} (${path}). Settings › Hooks shows why.`,
  });
}

/**
 * Runs the hooks in force for the event one after another and folds their answers into one result.
 * Without a matching hook the event is allowed and `ran` is false.
 */
export async function runHooks(
  event: string,
  payload: HookPayload,
  { cwd = getWorkspaceRoot() }: { cwd?: string } = {},
): Promise<HookRunResult> {
  const result: HookRunResult = { allow: true, permission: "allow", ran: false };
  const hooks = await enumerateHooks(true, cwd).catch(() => []);
  const blocking = BLOCKING_HOOK_EVENTS.has(event);
  // Tab completion asks at every pause.
  const isWatched = blocking && event !== "beforeTabFileRead";
  if (isWatched) await tellUnread(cwd);
  // The payload is spread last, so a `hook_event_name` of its own would replace the event's.
  const input = { hook_event_name: event, ...payload };
  const contexts: string[] = [];
  // Does nothing for events that can't be refused. The first message set is the one that the user
  // reads.
  const deny = (message: string) => {
    if (!blocking) return;
    result.allow = false;
    result.permission = "deny";
    result.userMessage ??= message;
  };

  // A refusal doesn't end the loop: later hooks still run, and their context is still gathered.
  for (const hook of hooks) {
    if (hook.event !== event || !matches(hook, matchSubject(payload))) continue;
    const def = { ...hook.def, timeout: timeoutOf(hook) };
    const run = isPromptHook(def)
      ? runPromptHook(def, input)
      : runCommandHook(def, input, await placeOf(hook, cwd));
    // Whatever is thrown while the hook runs, such as a lost connection, counts as its failure and
    // doesn't keep the others from running.
    const outcome = await run.catch((): HookOutcome => ({ kind: "error" }));
    result.ran = true;
    if (outcome.kind === "deny") {
      deny(`Blocked by hook (${event}).`);
      continue;
    }
    if (outcome.kind === "error") {
      if (def.failClosed) deny(`Hook failed (failClosed): ${event}.`);
      else if (isWatched) tellUnchecked(hook);
      continue;
    }
    const decision = normalizeHookDecision(outcome.reply);
    if (decision.additionalContext) contexts.push(decision.additionalContext);
    // The last hook to give an input wins, and hooks further on still see the original payload.
    if (decision.updatedInput !== undefined) result.updatedInput = decision.updatedInput;
    // From here on, whatever isn't "allow" or "deny" is treated as "ask", including words that
    // aren't known.
    if (!blocking || decision.permission === "allow") continue;
    if (decision.permission === "deny") {
      result.allow = false;
      result.permission = "deny";
      // "ask" never softens an earlier refusal, nor does its message get added to one, whereas a
      // later "deny" does override "ask".
      result.agentMessage ??= decision.agentMessage;
    } else if (result.allow) result.permission = "ask";
    else continue;
    result.userMessage ??= decision.userMessage;
  }
  if (contexts.length > 0) result.additionalContext = contexts.join("\n\n");
  return result;
}
