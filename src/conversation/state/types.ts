/** What the thread view is given by the view that shows it. */
import type { ReactNode } from "react";
import type { AgentSession, FileMarkChanges, SessionChoices, SessionHead } from "../../agents/types.ts";
import type { PromptImage } from "../../lib/orchestratorApi.ts";
import type { QuestionAnswer } from "../../lib/sessionEvents.ts";
import type { ImageAttachment, ImageThumbnail } from "../../services/images.ts";

/** Present when the session runs in the cloud. */
export interface CloudThreadInfo {
  branch: string;
  prUrl?: string;
  /** Default: in the system's browser. */
  onOpenPullRequest?: (url: string) => void;
  /** US dollars. */
  costUsd?: number;
  duration?: string;
  /** Where it was started. */
  origin?: string;
  /** Runs the session again. */
  onResume?: () => void;
  onMoveLocal?: () => void;
  /** Under which the cloud knows the run. */
  sessionId: string;
  /** It still goes on. */
  live: boolean;
  /** Only whoever started the run may share its pages. */
  mayShare?: boolean;
  videoUrl?: string | null;
  screenshots?: readonly string[];
  /** The application that it started, still running. */
  demoUrl?: string | null;
}

/** What an extension page is opened on. */
export interface MarketplaceFilter {
  kind?: string;
  /** Words to search for: the marketplace opens at once. */
  query?: string;
}

type SendFollowUp = (
  text: string,
  images?: PromptImage[],
  previews?: ImageThumbnail[],
) => void | Promise<void>;

/** Without a callback, its control is left out. */
export interface AgentThreadProps {
  session: AgentSession;
  onOpenFile?: (path: string) => void;
  onCancel?: () => void;
  /** At once: an agent at work leaves what it does. */
  onFollowUp?: SendFollowUp;
  /** Waits for an agent at work. Default: `onFollowUp`. */
  onFollowUpWhenFree?: SendFollowUp;
  onConfigure?: (choices: SessionChoices) => void;
  onQueue?: (text: string, images?: ImageAttachment[]) => void;
  onReorderQueued?: (from: number, to: number) => void;
  onRemoveQueued?: (index: number) => void;
  /** Hands a queued message to the running agent; answers whether it took it. */
  onSteerQueued?: (index: number) => Promise<boolean>;
  onMultitaskQueued?: () => void;
  onSideChat?: (text: string) => void;
  /** Goes on in the cloud; answers a message for the user. */
  onInCloud?: (text: string) => Promise<string>;
  onHandoff?: () => void;
  onCompact?: () => void;
  onFindIssues?: () => void;
  onKeepCompared?: () => void;
  /** In the folder in which the agent works. */
  onOpenTerminal?: (folder: string) => void;
  onOpenChanges?: () => void;
  onOpenBrowser?: (url: string) => void;
  onOpenMarketplace?: (filter?: MarketplaceFilter) => void;
  /** Goes back to before a turn; the events before it are counted. */
  onRestore?: (turn: number, eventCount: number) => void;
  onForkAt?: (turn: number, eventCount: number) => void;
  onAnswerQuestion?: (cardId: string, answers: QuestionAnswer[]) => void;
  /** Sessions that share the worktree. */
  tabs?: readonly SessionHead[];
  activeTabId?: string;
  onSelectTab?: (id: string) => void;
  onNewSubSession?: () => void;
  onOpenToSide?: (id: string) => void;
  onRename?: (name: string) => void;
  onSetPinned?: (on: boolean) => void;
  onSetUnread?: (on: boolean) => void;
  onSetArchived?: (on: boolean) => void;
  onSetReviewed?: (marks: FileMarkChanges) => void;
  onSetReverted?: (marks: FileMarkChanges) => void;
  onFork?: () => void;
  onExport?: () => void;
  cloud?: CloudThreadInfo;
  /** Further controls at the end of the header. */
  headerTools?: ReactNode;
  /** Further controls of the status bar at the bottom. */
  footerTools?: ReactNode;
}
