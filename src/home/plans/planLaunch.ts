/** Sends agents to build a plan. */
import { buildAgentPlan } from "../../agents/modes/index.ts";
import { titleFromGoal } from "../../agents/session/record.ts";
import type { AgentFleet } from "../../agents/types.ts";
import { showToast } from "../../app/notices/notices.ts";
import type { LaunchAgent } from "../../conversation/composer/newAgent/launchPrompt.ts";
import { splitPlan } from "./lanes.ts";
import { lastPlanBuild, rememberPlanBuild } from "./planBuilds.ts";
import type { PlanRecord } from "./planFiles.ts";

/**
 * Upper limit for maxConcurrency: five lanes run three at a time, two lanes both at once.
 */
const LANES_AT_ONCE = 3;

export async function buildPlan(plan: PlanRecord, launch: LaunchAgent): Promise<void> {
  const { goal, displayGoal, agents, maxConcurrency } = buildAgentPlan("build", plan.markdown);
  const id = await launch(goal, {
    agents,
    maxConcurrency,
    displayGoal,
    mode: "build",
    title: titleFromGoal(plan.title),
  });
  // A launch that gives no id leaves the earlier entry in place, so a later rebuild still finds
  // the build before it.
  if (id) rememberPlanBuild(plan, id);
}

/** Several agents at the same time where the plan can be split, else one. */
export async function buildPlanInParallel(
  { markdown, title: name }: PlanRecord,
  launch: LaunchAgent,
): Promise<void> {
  const endNotice = showToast({ text: "Looking for parts that can be built at the same time…", duration: 0 });
  // splitPlan turns a failed chat request into null instead of throwing, so the notice is also
  // ended in that case.
  const lanes = await splitPlan(markdown);
  endNotice();
  // The goal and its display text are used either way; the agents and their limit in single count
  // only when there are no lanes.
  const { goal, displayGoal, ...single } = buildAgentPlan("build", markdown);
  const title = titleFromGoal(name);
  await launch(goal, {
    displayGoal,
    ...(lanes
      ? {
          agents: lanes,
          maxConcurrency: Math.min(LANES_AT_ONCE, lanes.length),
          mode: "multitask",
          title: `Parallel: ${title}`,
        }
      : { agents: single.agents, maxConcurrency: single.maxConcurrency, mode: "build", title }),
  });
}

/** Takes back what the last build changed, then builds the plan as it reads now. */
export async function rebuildPlan(
  plan: PlanRecord,
  fleet: Pick<AgentFleet, "agents" | "revertRun">,
  launch: LaunchAgent,
): Promise<void> {
  const last = lastPlanBuild(plan, fleet.agents);
  // The order matters: the old changes have to be gone before new agents start, so a failed revert
  // throws before anything is launched. Without an earlier build to take back, the plan is simply
  // built.
  if (last && !(await fleet.revertRun(last.id)))
    throw new Error(
      "The changes of the last build could not be taken back, so the plan was not built again.",
    );
  await buildPlan(plan, launch);
}
