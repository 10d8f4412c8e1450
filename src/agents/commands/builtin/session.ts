/*
 * Commands that act on the session itself. The host hands its session functions over in the
 * context, and some hosts lack them, so the commands check for a function before using it or call
 * it optionally. What comes back is a notice, a titled info text, or HANDLED when there is nothing
 * to say.
 */
import { HANDLED, info, notice, type SlashCommand } from "../types.ts";

const group = "Session";

export const SESSION_COMMANDS: SlashCommand[] = [
  {
    name: "clear",
    aliases: ["new-chat", "new-agent", "reset"],
    group,
    summary: "Start a fresh agent / clear the composer",
    run({ clearSession }) {
      // A host without clearSession still gets HANDLED, so the text is not passed on as a prompt.
      clearSession?.();
      return HANDLED;
    },
  },
  {
    name: "fork",
    aliases: ["branch"],
    group,
    summary: "Fork the active session into a new branch",
    run({ activeSessionId, forkSession }) {
      // Both are needed: a host may be able to fork and yet have no session open.
      if (!activeSessionId || !forkSession) return notice("Open a session first, then /fork to branch it.");
      return notice(
        forkSession() ? "Forked the session — you're now editing the copy." : "Couldn't fork this session.",
      );
    },
  },
  {
    name: "resume",
    aliases: ["sessions", "history"],
    group,
    argHint: "[query]",
    summary: "Resume a previous session (by name, or list them)",
    run({ args, resumeSession }) {
      // Empty args ask for the list. The fallback covers a missing function as well as an answer
      // of null or undefined.
      const answer = resumeSession?.(args.trim()) ?? "No sessions to resume yet.";
      // A line break marks a list, which gets a titled info; a single line is shown as a notice.
      return answer.includes("\n") ? info("Sessions", answer) : notice(answer);
    },
  },
  {
    name: "compact",
    aliases: ["compress"],
    group,
    summary: "Summarize the active session to free up context",
    async run({ activeSessionId, compactSession }) {
      if (!activeSessionId || !compactSession)
        return notice("Open a session first, then /compact to summarize its context.");
      return notice(await compactSession());
    },
  },
  {
    name: "usage",
    aliases: ["cost", "stats"],
    group,
    summary: "Show plan + session usage",
    run: ({ usageStats }) => info("Usage", usageStats?.() ?? "Usage stats are unavailable here."),
  },
];
