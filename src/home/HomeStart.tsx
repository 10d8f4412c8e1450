/*
 * Gathers the ways to start an agent: typing a goal, picking an example or plan idea, and building
 * a saved plan. Prompts that are offered only fill the composer through `seed`, and the user still
 * has to send them. Goals from the composer and builds from the plans window go through the same
 * `launch`, which passes on the parent of a sub-session and ends that mode once an agent has
 * started. Plan builds also select the new agent, whereas the composer gets the id back and is
 * given the means to select by itself.
 */
import { type MouseEvent, type ReactNode, useState } from "react";
import type { AgentSession } from "../agents/types.ts";
import { IconButton } from "../app/controls/Button.tsx";
import { Icon } from "../app/icons/Icon.tsx";
import { showError } from "../app/notices/notices.ts";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import { useStored } from "../app/useStored.ts";
import { HomeComposer, type HomeComposerProps } from "../conversation/composer/HomeComposer.tsx";
import { requestSettings } from "../services/buses.ts";
import { fetchModelServer } from "../services/controlPlane/modelServer.ts";
import { isPracticeCatalog, onModelsChange } from "../services/models/index.ts";
import { loadSettings, onSettingsChange } from "../services/settings/appSettings.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../services/workspace/index.ts";
import type { HomeHost } from "./operations/homeHost.ts";
import { openInstructions } from "./operations/instructions.ts";
import { launchIfWanted } from "./operations/launch.ts";
import { resumeSession, usageStats } from "./operations/sessionCommands.ts";
import { PlansModal } from "./plans/PlansModal.tsx";
import { lastPlanBuild } from "./plans/planBuilds.ts";
import { buildPlan, buildPlanInParallel, rebuildPlan } from "./plans/planLaunch.ts";
import type { WindowTools } from "./threads/SessionThread.tsx";
import "./homeStart.css";

/**
 * `selected` repeats a phrase of `text` word for word, so a change to one belongs in the other as
 * well.
 */
const PLAN_IDEA = {
  text: "Plan a new feature: describe the goal, then break it into a concrete, step-by-step implementation plan with the files to touch and the risks.",
  selected: "describe the goal",
  mode: "plan",
} as const;

/** The practice model can follow them as well. */
const EXAMPLES = [
  "create hello.py that prints hi, then run `python3 hello.py`",
  "list the files",
  "make a plan for the login page",
];

/**
 * The parent session is owned by the caller; this component only reports that it is no longer
 * wanted.
 */
interface HomeStartProps {
  host: HomeHost;
  tools: WindowTools;
  /** The next agent works where this one does. */
  subSessionOf: AgentSession | null;
  /**
   * Called after a successful launch and when the user cancels the sub-session.
   */
  onSubSessionOver(): void;
  /** Below the composer. */
  children?: ReactNode;
}

/** Where new agents start. */
export function HomeStart({ host, tools, subSessionOf, onSubSessionOver, children }: HomeStartProps) {
  // Undefined until something is offered to the composer, so it starts without a seed.
  const [seed, setSeed] = useState<HomeComposerProps["seed"]>();
  const [arePlansOpen, setPlansOpen] = useState(false);
  // Read through a subscription, so the examples appear as soon as a folder is opened.
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  const hasTips = useStored(onSettingsChange, loadSettings).agentTips;
  // The time makes each seed differ from the one before, so that picking the same example twice is
  // still seen as a new request.
  const write = (text: string) => setSeed({ text, nonce: Date.now() });
  const launch: HomeComposerProps["onLaunch"] = async (goal, options) => {
    const id = await launchIfWanted(host, goal, options, subSessionOf);
    // Without an id nothing was started, so the sub-session stays set and the next try still has
    // its parent.
    if (id) onSubSessionOver();
    return id;
  };
  // For the plans window, which has no selecting of its own; it builds on `launch`, so a
  // sub-session ends here in the same way.
  const launchAndShow: typeof launch = async (goal, options) => {
    const id = await launch(goal, options);
    if (id) host.select(id);
    return id;
  };
  // Click handlers don't wait for the work, so a rejection has to be caught here to reach the user
  // as a notice.
  const run = (work: Promise<unknown>) => void work.catch(showError);
  const { onOpenFile, onOpenMarketplace } = tools;
  // Several parts depend on what the window can do: without `onOpenFile` the composer gets no
  // `openInstructions`, and without `onOpenBrowser` the hint leaves out the browser. The examples
  // need an open folder and an empty fleet, so they go away with the first agent.
  return (
    <div className="home-start">
      <div className="home-start-column">
        {subSessionOf && (
          <p className="home-sub">
            <span>
              New sub-session of <strong>{subSessionOf.name || subSessionOf.title}</strong> · shares its
              worktree
            </span>
            <IconButton icon="x" size={13} label="Cancel sub-session" onClick={onSubSessionOver} />
          </p>
        )}
        <HomeComposer
          onLaunch={launch}
          onSelect={host.select}
          onOpenToSide={host.openToSide}
          onOpenMarketplace={onOpenMarketplace}
          seed={seed}
          clearSession={() => host.select(null)}
          resumeSession={(query) => resumeSession(host, query)}
          usageStats={() => usageStats(host)}
          openInstructions={onOpenFile && ((kind) => openInstructions(kind, onOpenFile))}
        />
        <div className="home-chips">
          <button
            type="button"
            className="home-chip"
            onClick={() => setSeed({ ...PLAN_IDEA, nonce: Date.now() })}
          >
            <Icon name="wand" size={13} />
            Plan New Idea
          </button>
          <button type="button" className="home-chip" onClick={() => setPlansOpen(true)}>
            <Icon name="list" size={13} />
            Saved Plans
          </button>
        </div>
        {root && host.fleet.agents.length === 0 && (
          <p className="home-tries">
            Try for a start:
            {EXAMPLES.map((example) => (
              <button key={example} type="button" className="home-example" onClick={() => write(example)}>
                {example}
              </button>
            ))}
          </p>
        )}
        <ConnectModel />
        {hasTips && (
          <p className="home-hint">
            Use <code>/shell</code> to run commands in the terminal
            {tools.onOpenBrowser && (
              <>
                {" · "}Use <code>@browser</code> to inspect the integrated browser
              </>
            )}
          </p>
        )}
        {children}
      </div>
      {arePlansOpen && (
        <PlansModal
          onClose={() => setPlansOpen(false)}
          onBuild={(plan) => run(buildPlan(plan, launchAndShow))}
          onBuildParallel={(plan) => run(buildPlanInParallel(plan, launchAndShow))}
          onRefine={({ markdown }) => write(markdown)}
          canRestart={(plan) => lastPlanBuild(plan, host.fleet.agents) !== undefined}
          onRestart={(plan) => run(rebuildPlan(plan, host.fleet, launchAndShow))}
        />
      )}
    </div>
  );
}

/** Shown while only the practice model answers, to those who may connect another one. */
function ConnectModel() {
  // Follows changes of the models, so the line disappears by itself once a real one is connected.
  const isPractice = useStored(onModelsChange, isPracticeCatalog);
  const { data: server } = useCloudQuery(["model-server"], fetchModelServer, { refreshEvery: false });
  // No data means that the answer is still to come or that there is none for this user; either way
  // nothing is offered.
  if (!isPractice || !server) return null;
  // The focus moves before the settings are asked for, so that the composer is the element that
  // had it last. The search stays within the same start page, and the optional calls make it do
  // nothing if there is no text field.
  const connect = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // The button has gone by the time one comes back, to write the first goal.
    currentTarget.closest(".home-start")?.querySelector<HTMLElement>(".composer textarea")?.focus();
    requestSettings("models");
  };
  // The explicit space keeps the sentence apart from the button, as JSX drops the line break
  // between them.
  return (
    <p className="home-connect">
      The practice model answers, which is no AI.{" "}
      <button type="button" className="home-link" onClick={connect}>
        Connect a real model
      </button>
    </p>
  );
}
