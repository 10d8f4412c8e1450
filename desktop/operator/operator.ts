/** Starts, steers and stops runs of computer use; at most one at a time. */
import type { OperatorState } from "../../src/lib/bridgeTypes.ts";
import { emit } from "../bridge.ts";
import type { HostWindow, PagePort, Platform } from "../platform/types.ts";
import type { ComputerControl } from "./control.ts";
import { createHud } from "./hud.ts";
import { type Decision, type RunOptions, runOperator } from "./run.ts";

const STOP_ACCELERATOR = "CommandOrControl+Shift+Escape";
/** The system draws a window's way out of sight. */
const HIDE_MS = 250;
/**
 * Counted in characters after trimming; a longer task is cut, not refused.
 */
const MAX_TASK = 4000;
const DEFAULT_STEPS = 40;
const MAX_STEPS = 100;

export interface Operator {
  getState(): OperatorState;
  /** Fails with the reason when no run can start. */
  start(page: PagePort, options: unknown): Promise<OperatorState>;
  decide(choice: unknown): void;
  stop(): void;
  closeHud(): void;
}

export interface OperatorHost {
  platform: Platform;
  getWindow: () => HostWindow | null;
  rendererUrl: string;
  control: ComputerControl;
}

/**
 * The state, the current run and the open question live in this closure, shared by the methods
 * below. run is set exactly while a run is going, and answer exactly while one waits for the
 * person.
 */
export function createOperator({ platform, getWindow, rendererUrl, control }: OperatorHost): Operator {
  const hud = createHud(platform, rendererUrl);
  let state: OperatorState = { status: "idle", task: "", step: 0, maxSteps: 0, log: [] };
  let run: AbortController | null = null;
  let answer: ((decision: Decision) => void) | null = null;

  // Makes a new object at each change, so a state handed out earlier stays as it was. The
  // operator's own window and the main window both receive the whole state, not the patch.
  function publish(patch: Partial<OperatorState>): void {
    state = { ...state, ...patch };
    emit(hud.getWindow()?.page, "operator:state", state);
    emit(getWindow()?.page, "operator:state", state);
  }

  function waitForDecision(): Promise<Decision> {
    publish({ status: "waiting" });
    hud.show();
    return new Promise((resolve) => {
      answer = (decision) => {
        // Cleared before resolving, so a second answer to the same question finds nothing to call.
        answer = null;
        resolve(decision);
      };
    });
  }

  // The promise of waitForDecision doesn't watch the abort signal, so a waiting run must also be
  // answered, or it would stay at its question.
  function stop(): void {
    run?.abort();
    answer?.("stop");
  }

  async function begin(options: RunOptions): Promise<void> {
    const cancel = new AbortController();
    // Set before the first await, because assertIdle relies on it to refuse a second start.
    run = cancel;
    const { task, maxSteps } = options;
    publish({ status: "running", task, step: 0, maxSteps, log: [], current: undefined, message: undefined });
    platform.registerShortcut(STOP_ACCELERATOR, stop);
    hud.show();
    getWindow()?.minimize();
    await runOperator(options, {
      control,
      openUrl: platform.openExternal,
      stopped: cancel.signal,
      publish,
      log: (entry, patch) => publish({ ...patch, log: [...state.log, entry] }),
      waitForDecision,
      // Hides the operator's window while the work runs and shows it again even when the work
      // throws. showInactive leaves the keyboard focus with the application in front, where typed
      // text has to arrive.
      async outOfSight(work) {
        const window = hud.getWindow();
        window?.hide();
        await control.pause(HIDE_MS);
        try {
          return await work();
        } finally {
          window?.showInactive();
        }
      },
    });
    platform.unregisterShortcut(STOP_ACCELERATOR);
    run = null;
    bringBack(getWindow());
  }

  function assertIdle(): void {
    if (run) throw new Error("VARO is already working on something.");
  }

  return {
    getState: () => state,
    async start(page, request) {
      if (page.id !== getWindow()?.page.id) throw new Error("Start VARO from the main window.");
      assertIdle();
      if (!control.isSupported) throw new Error("Computer use is available on macOS for now.");
      const { screen, accessibility } = await control.permissions();
      if (screen !== "granted" || !accessibility) {
        throw new Error("Allow Screen Recording and Accessibility for Tarnwick first.");
      }
      const options = parseOptions(request);
      if (!options.task || !options.token) throw new Error("Describe the task.");
      // Another start may have passed the first check while the system was asked.
      assertIdle();
      // Not awaited, since a run may take minutes. begin publishes the new run before it first
      // waits, so the state returned below already belongs to it.
      void begin(options);
      return state;
    },
    // Values other than the three known choices are ignored, and so is an approval when no
    // question is open.
    decide(choice) {
      if (choice === "stop") stop();
      else if (choice === "approve" || choice === "skip") answer?.(choice);
    },
    stop,
    closeHud() {
      if (!run) hud.close();
    },
  };
}

function parseOptions(request: unknown): RunOptions {
  const options = (request ?? {}) as Record<string, unknown>;
  // Text that isn't a number, a missing value and 0 fall back to 40. Fractions are dropped, so 2.9
  // gives 2; a negative number survives here and is raised to 1 below.
  const steps = Math.trunc(Number(options.maxSteps)) || DEFAULT_STEPS;
  return {
    task: text(options.task).trim().slice(0, MAX_TASK),
    token: text(options.token),
    base: text(options.base),
    model: (options.model ?? {}) as Record<string, unknown>,
    autonomy: text(options.autonomy),
    blockedApps: Array.isArray(options.blockedApps) ? options.blockedApps.map(String) : [],
    maxSteps: Math.min(MAX_STEPS, Math.max(1, steps)),
  };
}

/**
 * A value of another type becomes empty text, which start then refuses for the task and the token.
 */
function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}

function bringBack(window: HostWindow | null): void {
  window?.restore();
  window?.show();
  window?.focus();
}
