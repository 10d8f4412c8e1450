/*
 * Commands that stand apart from any session's flow: they show build information, log feedback,
 * copy ids, toggle Vim keys and start a debugging agent. Most answer with a notice or info, while
 * troubleshoot returns a submit result that carries a composed goal. Clipboard and editor are
 * reached only through the context, and the feedback log is written through changeFile.
 */
import { capitalize } from "../../../lib/format/capitalize.ts";
import { formatAboutText, loadAboutInfo } from "../../../services/aboutInfo.ts";
import { changeFile } from "../../../services/orchestrator/index.ts";
import { info, notice, type SlashCommand, type SlashCommandContext } from "../types.ts";

const group = "Utility";
const FEEDBACK_LOG = ".tarnwick/feedback.log";

const TROUBLESHOOT =
  "Troubleshoot the following problem in this project. Reproduce it, inspect logs and recent changes, find the root cause, and propose (or apply) a fix.";
const NO_PROBLEM = "(the user didn't specify — ask what's failing, then investigate)";

async function copyId(kind: string, id: string, { copyText }: SlashCommandContext) {
  // The host may answer at once or with a promise. When copying fails, the id itself is shown so
  // that it can be copied by hand.
  const copied = await copyText(id);
  return notice(copied ? `Copied ${kind} id ${id}.` : `${capitalize(kind)} id: ${id}`);
}

/** All but /help, which looks into the registry and so belongs there. */
export const UTILITY_COMMANDS: SlashCommand[] = [
  {
    name: "about",
    aliases: ["version"],
    group,
    summary: "Show app version & build info",
    run: async () => info("About Tarnwick", formatAboutText(await loadAboutInfo())),
  },
  {
    name: "feedback",
    group,
    argHint: "<message>",
    summary: "Record feedback for the Tarnwick team",
    async run({ args }) {
      const message = args.trim();
      // Blank feedback ends here, before the log is touched.
      if (!message) return notice("Usage: /feedback <your message>");
      const line = `[${new Date().toISOString()}] ${message}\n`;
      // The new text is built from the earlier one inside the callback, so older entries stay;
      // with no log yet, the line becomes its whole content.
      await changeFile(FEEDBACK_LOG, undefined, (earlier) => (earlier ?? "") + line);
      return notice(`Thanks — your feedback was recorded in ${FEEDBACK_LOG}.`);
    },
  },
  {
    name: "copy-request-id",
    group,
    summary: "Copy the last model request id",
    run(context) {
      const id = context.lastRequestId();
      return id ? copyId("request", id, context) : notice("No request id captured yet — run a prompt first.");
    },
  },
  {
    name: "copy-conversation-id",
    aliases: ["copy-session-id"],
    group,
    summary: "Copy the active session id",
    run(context) {
      const id = context.activeSessionId;
      return id ? copyId("session", id, context) : notice("No active session — open one first.");
    },
  },
  {
    name: "vim",
    group,
    summary: "Toggle Vim keybindings in the editor",
    // toggleVim switches and returns the new state, so it is called just once, while the message
    // is made.
    run: ({ toggleVim }) =>
      notice(
        toggleVim ? `Vim mode ${toggleVim() ? "enabled" : "disabled"}.` : "Vim mode is unavailable here.",
      ),
  },
  {
    name: "troubleshoot",
    aliases: ["diagnose"],
    group,
    argHint: "<problem>",
    summary: "Launch a debugging agent to diagnose a problem",
    // Without args the goal still has a problem line, which tells the agent to ask first.
    run: ({ args }) => ({
      kind: "submit",
      mode: "debug",
      goal: `${TROUBLESHOOT}\n\nProblem: ${args.trim() || NO_PROBLEM}`,
    }),
  },
];
