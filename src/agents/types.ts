/** The fleet's record of one agent thread, and the operations on it. */
import type { LineCounts } from "../app/diff/diffText.ts";
import type { AgentSpec, PermissionLevel, PromptImage } from "../lib/orchestratorApi.ts";
import type { QuestionAnswer, SessionEvent } from "../lib/sessionEvents.ts";
import type { ImageAttachment, ImageThumbnail } from "../services/images.ts";

export type AgentStatus = "starting" | "running" | "completed" | "failed";

export interface SessionLane {
  status: "spawned" | "working" | "completed" | "failed";
  summary?: string;
  error?: string;
}

export interface SessionUsage {
  /** Lane that reported. */
  agentId: string;
  sessionId: string;
  model?: string;
  input: number;
  output: number;
  total: number;
  /** Tokens in the context. */
  context: number;
  /** Size of the context window in tokens. */
  window: number;
  /** US dollars. */
  spend: number;
  reserved: number;
  system: number;
  toolDefs: number;
  messages: number;
  toolResults: number;
  files: number;
}

/** What is always at hand of a session, whatever it went through. Times in milliseconds. */
export interface SessionHead {
  id: string;
  title: string;
  /** The first prompt as it was sent, with everything put around the user's words. */
  goal: string;
  /** Session of the local service that ran the latest turn; null when the next turn needs a new one. */
  sessionId: string | null;
  /** Without a `sessionId`: one that knows the thread up to here and can go on with it. */
  past?: string | undefined;
  status: AgentStatus;
  /** By agent key; "_session" for events without one. */
  lanes: Record<string, SessionLane>;
  createdAt: number;
  turnStartedAt?: number;
  finishedAt?: number;
  /** The user's own words when `goal` was expanded. */
  displayGoal?: string;
  name?: string;
  worktree?: string;
  workspaceRoot?: string;
  /** Further folders in which its agents work. */
  extraRoots?: string[];
  mode?: string;
  parentId?: string;
  compareGroup?: string;
  permission?: PermissionLevel;
  reasoningEffort?: string;
  contextSize?: number;
  maxMode?: boolean;
  /** One slot per prompt. */
  promptImages?: (ImageThumbnail[] | null | undefined)[];
  /** One slot per prompt: a checkpoint ref, a commit id, or null when none could be taken. */
  checkpoints?: (string | null)[];
  pickedModelId?: string;
  followUps?: string[];
  /** Names the newest prompt, or its latest try, to the service. */
  messageId?: string;
  queued?: string[];
  /** Where the newest prompt has waited: the user counts on its being done without them. */
  fromQueue?: boolean;
  usage?: SessionUsage;
  pinned?: boolean;
  done?: boolean;
  archived?: boolean;
  unread?: boolean;
  /** Time of the newest change to a file that an automatic commit has taken, or told the user of. */
  committedUntil?: string;
  reviewed?: Record<string, FileMark>;
  reverted?: Record<string, FileMark>;
}

/** Stored as JSON, one file a session. */
export interface AgentSession extends SessionHead {
  events: SessionEvent[];
}

/**
 * One that does nothing and isn't shown: its events lie on the disk only, and may be many or few. Whoever needs them
 * opens it first.
 */
export interface RestingSession extends SessionHead {
  status: "completed" | "failed";
  events: null;
  /** By path. */
  changes: [path: string, lines: LineCounts][];
}

export type ListedSession = AgentSession | RestingSession;

export type FileMark = true | string | number;
export type FileMarkChanges = Record<string, FileMark | null>;

export interface AgentLaunchOptions {
  agents?: AgentSpec[];
  maxConcurrency?: number;
  displayGoal?: string;
  title?: string;
  mode?: string;
  permission?: PermissionLevel;
  reasoningEffort?: string;
  contextSize?: number;
  maxMode?: boolean;
  images?: PromptImage[];
  previews?: ImageThumbnail[];
  extraRoots?: string[];
  worktree?: string;
  workspaceRoot?: string;
  /** The agent starts by itself: nobody is asked about its folders. */
  unattended?: boolean;
  /** Model id or "auto". */
  model?: string;
  parentId?: string;
  compareGroup?: string;
}

export interface SessionChoices {
  permission?: PermissionLevel;
  reasoningEffort?: string;
  contextSize?: number;
  mode?: string;
}

export interface AgentFleet {
  /** Newest first. */
  agents: ListedSession[];
  /** With its events; null for one that is gone. Fails when the disk doesn't give them. */
  open(id: string): Promise<AgentSession | null>;
  /** Opens it, and keeps it open until the returned function is called. */
  show(id: string): { opened: Promise<AgentSession | null>; hide(): void };
  /** Fails with `StartDeclined` where the user doesn't want agents to work. */
  launch(goal: string, options?: AgentLaunchOptions): Promise<string>;
  /** At once: an agent at work leaves what it does. */
  followUp(id: string, text: string, images?: PromptImage[], thumbnails?: ImageThumbnail[]): Promise<void>;
  /** Pictures are described in words, since the queue holds nothing else. */
  enqueueFollowUp(id: string, text: string, pictures?: ImageAttachment[]): void;
  /** Sent at once, or queued, without its pictures, while the thread is at work. */
  followUpWhenFree: AgentFleet["followUp"];
  reorderQueued(id: string, from: number, to: number): void;
  removeQueued(id: string, index: number): void;
  /**
   * Another agent gets the first message, with its pictures described; it is first again when that one can't start.
   * Answers whether there was any.
   */
  handOverQueued(id: string, start: (text: string) => Promise<unknown>): Promise<boolean>;
  steerQueued(id: string, index: number): Promise<boolean>;
  cancel(id: string): void;
  remove(id: string): void;
  clearFinished(): void;
  rename(id: string, name: string): void;
  configure(id: string, choices: SessionChoices): void;
  setPinned(id: string, on: boolean): void;
  setDone(id: string, on: boolean): void;
  setArchived(id: string, on: boolean): void;
  setUnread(id: string, on: boolean): void;
  setReviewed(id: string, changes: FileMarkChanges): void;
  setReverted(id: string, changes: FileMarkChanges): void;
  fork(id: string, eventIndex?: number): Promise<string | null>;
  restoreToTurn(id: string, turn: number, eventCount: number): Promise<void>;
  revertRun(id: string): Promise<boolean>;
  forkAtTurn(id: string, turn: number, eventCount: number): Promise<string | null>;
  answerQuestion(id: string, questionId: string, answers: QuestionAnswer[]): void;
}
