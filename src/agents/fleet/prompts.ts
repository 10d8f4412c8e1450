import type { PromptImage } from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import type { ImageThumbnail } from "../../services/images.ts";
import { getSelectedModelId } from "../../services/models/index.ts";
import { continueSession, createSession, listTree, registerRoot } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { runHooks } from "../hooks/runHooks.ts";
import { loadPermissionRules } from "../permissions/rules.ts";
import { loadCloudNotes } from "../rules/index.ts";
import { newAgentId, titleFromGoal } from "../session/record.ts";
import { unheardPrompts } from "../session/turns.ts";
import type { AgentFleet, AgentLaunchOptions, AgentSession, SessionHead } from "../types.ts";
import { checkpointTurn } from "./checkpoints.ts";
import { bringBackWorktree } from "./clearUp.ts";
import {
  buildResumePrompt,
  commandLists,
  isSessionGoneError,
  modeForService,
  nextSession,
  sessionRoot,
  sessionSpec,
  singleAgent,
  turnOptions,
} from "./requests.ts";
import type { SessionRuns, Turn } from "./runs.ts";
import { type SessionList, withSlot } from "./sessionList.ts";
import { agreeOnPlace } from "./startPlace.ts";

interface Sending {
  images?: PromptImage[] | undefined;
  thumbnails?: ImageThumbnail[] | undefined;
  /** The message was the first of the queue; these are left. */
  queued?: string[];
  /** The prompt is the thread's newest one already, and was cut off. */
  isCut?: boolean;
}

const isVirtual = (root: string) => root.startsWith("github://");

/** What the user asks for: each prompt becomes a turn of a new thread or of one that is there. */
export function createPrompts(sessions: SessionList, runs: SessionRuns) {
  const launch = async (goal: string, options: AgentLaunchOptions = {}): Promise<string> => {
    await agreeOnPlace(options);
    const id = newAgentId();
    const at = Date.now();
    const root = sessionRoot(options);
    const extraRoots = (options.extraRoots ?? []).filter((r) => r && r !== root && !isVirtual(r));
    sessions.add({
      id,
      title: options.title || titleFromGoal(goal),
      goal,
      sessionId: null,
      status: "starting",
      events: [],
      lanes: {},
      createdAt: at,
      turnStartedAt: at,
      workspaceRoot: options.workspaceRoot || getWorkspaceRoot(),
      displayGoal: options.displayGoal,
      worktree: options.worktree,
      ...(extraRoots.length > 0 && { extraRoots }),
      mode: options.mode,
      parentId: options.parentId,
      compareGroup: options.compareGroup,
      permission: options.permission,
      reasoningEffort: options.reasoningEffort,
      contextSize: options.contextSize,
      maxMode: options.maxMode,
      ...(options.previews?.length && { promptImages: [options.previews] }),
    });
    const hook = hooksIn(root);
    const turn: Turn = {
      model: options.model || getSelectedModelId(),
      begin: async (model, message) => {
        const failed = turn.retried && sessions.getOpen(id);
        // A new agent would do again what this one has done.
        if (failed && hasWorkedAlone(failed))
          return continueOrResume(failed, goal, root, { model, message, again: true });
        const [rules, notes] = await Promise.all([
          loadPermissionRules({ root, force: true }),
          loadCloudNotes(root),
          ...[root, ...extraRoots].map(registerRoot),
        ]);
        const asked = turnOptions(options, model, options.images, notes);
        const spec = sessionSpec(goal, { root, extraRoots }, asked, rules, options);
        // What is shown as its level is the one that it has.
        if (!options.permission) sessions.patch(id, { permission: spec.permission });
        const { session_id } = await createSession({ ...spec, id: message });
        hook("sessionStart", { session_id, goal });
        return session_id;
      },
      watch: watchWithHooks(goal, hook),
    };
    runs.enter(id, turn);
    // The thread is there at once, however long the files of a large repository take.
    void runs.deliver(id, turn, async () => {
      await recordFiles(id, turn, root, 0);
      await runs.start(id, turn);
    });
    return id;
  };

  const followUp: AgentFleet["followUp"] = async (id, text, images, thumbnails) => {
    const prompt = text.trim();
    if (!sessions.getOpen(id)) await sessions.open(id);
    const earlier = runs.waiting(id);
    if (earlier && prompt && !images?.length) {
      sessions.update(id, (session) => ({ ...session, queued: [...(session.queued ?? []), prompt] }));
      return;
    }
    // The queue holds only words.
    if (earlier) await earlier;
    await goOn(id, text, { images, thumbnails });
  };

  /** Takes the first message off the queue and sends it. */
  const sendFirstQueued = async (id: string): Promise<void> => {
    const [text, ...queued] = sessions.get(id)?.queued ?? [];
    if (text !== undefined) await goOn(id, text, { queued });
  };

  /** The agent goes on with a message that its service has left unfinished. */
  const takeUpAgain = async (id: string): Promise<void> => {
    const session = sessions.get(id);
    if (session) await goOn(id, session.followUps?.at(-1) ?? session.goal, { isCut: true });
  };

  async function goOn(id: string, text: string, sending: Sending): Promise<void> {
    const { images, thumbnails, queued, isCut = false } = sending;
    const prompt = isCut ? text : text.trim();
    const open = sessions.getOpen(id);
    if (!prompt || !open) return;
    // The turn is kept for as long as the window, and the events may be many.
    const { events: _, ...before } = open;
    // This prompt itself may be among the unheard ones, when it is sent once more.
    const unheard = isCut ? [] : unheardPrompts(open).filter((earlier) => earlier !== prompt);
    const followUps = isCut ? (before.followUps ?? []) : [...(before.followUps ?? []), prompt];
    const number = followUps.length;
    const wasQueued = queued !== undefined || isCut;
    const root = sessionRoot(before);
    const turn: Turn = {
      model: getSelectedModelId(),
      begin: (model, message) =>
        continueOrResume(before, prompt, root, {
          model,
          message,
          images,
          unheard,
          again: turn.retried || isCut,
        }),
      wasQueued,
      ...(number === 0 && { watch: watchWithHooks(prompt, hooksIn(root)) }),
    };
    const { stopped } = runs.stop(id, "to go on");
    runs.enter(id, turn);
    sessions.updateOpen(id, (session) => ({
      ...session,
      status: "running",
      finishedAt: undefined,
      turnStartedAt: Date.now(),
      followUps,
      fromQueue: wasQueued,
      // By the name of the one before, the next window would take this one for delivered.
      messageId: crypto.randomUUID(),
      ...(queued && { queued }),
      ...(thumbnails?.length && { promptImages: withSlot(session.promptImages, number, thumbnails) }),
    }));
    await runs.deliver(id, turn, async () => {
      await stopped;
      await bringBackWorktree(before);
      if (!isCut) await recordFiles(id, turn, root, number);
      await runs.start(id, turn);
    });
  }

  /** Takes time in a large repository, in which the next prompt may come already. */
  async function recordFiles(id: string, turn: Turn, root: string, prompt: number): Promise<void> {
    const asked = sessions.get(id);
    const checkpoint = asked && (await checkpointTurn(asked, root, prompt));
    turn.remark = checkpoint?.remark;
    sessions.update(id, (session) => ({
      ...session,
      checkpoints: withSlot(session.checkpoints, prompt, checkpoint?.ref ?? null),
    }));
  }

  async function continueOrResume(
    session: SessionHead,
    text: string,
    root: string,
    { model, message, images, unheard, again }: Attempt,
  ): Promise<string> {
    const [rules, notes] = await Promise.all([
      loadPermissionRules({ root, force: true }),
      loadCloudNotes(root),
    ]);
    const options = turnOptions(session, model, images, notes);
    const mode = modeForService(session);
    const known = nextSession(session);
    if (known) {
      try {
        const request = {
          ...options,
          ...mode,
          ...commandLists(rules),
          id: message,
          ...(unheard?.length && { unheard }),
          ...(again && { again }),
        };
        return (await continueSession(known, text, request)).session_id;
      } catch (error) {
        if (!isSessionGoneError(error)) throw error;
      }
    }
    if (!isVirtual(root)) await registerRoot(root);
    const extraRoots = await openAgain(session.extraRoots);
    const events = (await sessions.open(session.id))?.events ?? [];
    const goal = buildResumePrompt({ ...session, events }, text);
    const agents = singleAgent(goal).map((agent) => ({ ...agent, ...mode }));
    const spec = sessionSpec(goal, { root, extraRoots }, options, rules, { agents });
    return (await createSession({ ...spec, id: message })).session_id;
  }

  return { launch, followUp, sendFirstQueued, takeUpAgain };
}

/** Opens the folders again, and answers those that are still there. */
async function openAgain(folders: readonly string[] = []): Promise<string[]> {
  const there: string[] = [];
  for (const folder of folders) {
    await registerRoot(folder);
    const isThere = await listTree("", folder).then(
      () => true,
      () => false,
    );
    if (isThere) there.push(folder);
  }
  return there;
}

interface Attempt {
  model: string;
  message: string;
  images?: PromptImage[] | undefined;
  unheard?: string[] | undefined;
  /** An earlier attempt has failed. */
  again?: boolean | undefined;
}

/** Only the members of a team are announced, not the helpers that an agent calls. */
const hasWorkedAlone = ({ events }: AgentSession): boolean =>
  events.some(({ type }) => type === "tool_call") && !events.some(({ type }) => type === "agent_spawned");

type RunHook = (name: string, payload: Record<string, unknown>) => void;
export const hooksIn =
  (folder: string): RunHook =>
  (name, payload) =>
    void runHooks(name, payload, { cwd: folder });

/** Tells the user's hooks what the agents do. */
export const watchWithHooks =
  (goal: string, hook: RunHook) =>
  (event: SessionEvent): void => {
    const { session_id } = event;
    switch (event.type) {
      case "agent_completed":
        hook("afterAgentResponse", { session_id, response: event.summary, agent: event.name });
        break;
      case "plan":
        hook("afterAgentThought", { session_id, steps: event.steps });
        break;
      case "tool_result":
        hook(event.ok ? "postToolUse" : "postToolUseFailure", {
          session_id,
          tool_name: event.tool,
          ok: event.ok,
          output: event.output,
        });
        break;
      case "session_completed":
        hook("sessionEnd", { session_id, goal });
        break;
    }
  };
