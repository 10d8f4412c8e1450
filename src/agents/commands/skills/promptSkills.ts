/** Ready-written prompts: what the agent is told when the user types the skill's name. */

export const AUTOMATE = `# Skill: automate

Create a Tarnwick Automation: a saved agent task that is started by hand, after any file save, or on a schedule. It is local only, and fires only while Tarnwick runs.

1. Clarify what the automation should do on each run. Ask when the task leaves that open.
2. Pick the trigger: \`manual\`, \`onSave\`, or \`schedule\` with a cadence in words such as "every weekday at 9".
3. Write it down in \`.tarnwick/automations/<slug>.json\`, a JSON object with
   - \`name\`: a short name,
   - \`prompt\`: the full agent prompt of each run; the agent knows nothing of this conversation,
   - \`trigger\`: one of the three,
   - \`schedule\`: the cadence, for the schedule trigger only.
4. Tell the user that it stands on the Automations page of the agents window ("Open Automations" in the command palette). It starts to work when they add it there; they can then run or delete it.`;

/**
 * The state of the work is kept in `.tarnwick/goal.md` and not in the conversation: it is written
 * before the first step and read again after each one, so progress doesn't depend on what the
 * agent remembers. There are two ways to end, with every item ticked and proven or with a message
 * that starts with "BLOCKED:". Steps 1 and 2 must go on naming the same path.
 */
export const GOAL = `# Skill: goal

Hold one long-lived objective until it is fully met. Don't stop at the first plausible point.

1. Before you start, write \`.tarnwick/goal.md\`: the objective, a checklist of what "met" means, and for each item how it will be proven. Keep the file updated.
2. After each step, read \`.tarnwick/goal.md\` again and take the next item that is not met.
3. Tick an item only when its proof has been run: the tests, the build, the failing case that now passes.
4. Finish only when every item is ticked and the proving commands have been run. Put that evidence into your final message.
5. When something outside your control blocks an item, stop with a final message that starts with "BLOCKED:" and says exactly what is needed. Don't mark the item as met.

While items are unchecked and you are not blocked, finishing is refused.`;

/**
 * The order of the steps protects the user's work: the backup branch comes first, so the original
 * commits stay reachable while slices are cut. The approval in step 4 is what the description in
 * `SKILL_COMMANDS` promises with "asks before changing git", so the two have to change together. A
 * slice that depends on another is branched from that one and not from the base.
 */
export const SPLIT_PRS = `# Skill: split-prs

Split this branch's changes into smaller pull requests that can be reviewed on their own.

1. Back up first: create a branch named "backup/split-" followed by the current Unix time.
2. Read the diff against the base branch, and this conversation, to understand what was changed and why.
3. Group the changes into slices of one concern each. Keep slices independent where possible; stack one on another only where it truly depends on it.
4. Show the proposed split: each slice's title, its files and what it depends on. Ask the user to approve or adjust it, and don't touch git before they have.
5. For each approved slice: create a branch from the base (or from the slice it depends on), bring over only that slice's changes, run the tests that concern them, push, and open a pull request with \`gh pr create\` that says what it contains and what it depends on.
6. Finish with the list of pull-request links and the name of the backup branch.`;

/**
 * Steps 2 to 5 form a loop that ends on two conditions, green checks and no open change request.
 * Conflicts come before failing checks, so that fixes are made on code that already contains the
 * base. The closing ban matters for step 2, since a rebased branch that was pushed before can only
 * be pushed again by force. The skill's name is also one of the default pins in `pinnedSkills.ts`.
 */
export const BABYSIT = `# Skill: babysit

Keep a pull request merge-ready until it is green. Use git and gh.

1. Find the pull request of the current branch: \`gh pr view --json number,title,state,mergeable,statusCheckRollup,reviewDecision\`.
2. Merge conflicts with the base: fetch, then rebase or merge the base. Resolve as little as needed and keep the intent of both sides.
3. Failing checks: read the logs of the failing jobs, fix the root cause in the code and commit.
4. Requested review changes: address each comment with a focused edit.
5. Run lint, build and tests locally before you push. Push, then report the new status.
6. Repeat, and stop when the checks are green and no change request is open.

Never force-push a shared branch, and never merge the pull request, without explicit instruction.`;

/**
 * The artifact has to carry all it needs: no imports, since the hooks are in scope already, and no
 * requests, since nothing is fetched or built for it. The language tag of the code block says
 * which of the four kinds it is. The description in `SKILL_COMMANDS` names the same four, so a new
 * kind belongs in both places.
 */
export const CANVAS = `# Skill: canvas

Build a Canvas: a live, self-contained artifact that the conversation shows inline.

1. Answer with one fenced code block that is tagged with its language:
   - \`jsx\`: a default-exported component. Import nothing; the hooks (useState, useEffect, useMemo, useRef and the others) are already in scope.
   - \`html\`, \`svg\` or \`mermaid\` where that fits better.
2. No network or CDN requests and no build step. Write styles inline.
3. Prefer a single component, named after the artifact and exported as default.
4. Keep it focused and runnable as it is.`;
