/** Any web page can make a link: the user sees what it reaches before anything goes out. */
import type { ReactNode } from "react";
import { confirmAction } from "../app/notices/notices.ts";
import { askAboutServer } from "../app/signIn/teamServer.tsx";
import type { MenuCommand } from "../lib/bridgeTypes.ts";
import type { McpServerDef } from "../services/mcp/index.ts";

/** What only links ask for and what leads out of the window. */
type Outward = Exclude<
  Extract<MenuCommand, { arg: object } | { command: "use-team-server" }>,
  { command: "open-files" }
>;
/**
 * Each command in Outward needs a question here, typed with its own argument. A new one without an
 * entry doesn't compile.
 */
type Questions = {
  [Name in Outward["command"]]: (arg: Extract<Outward, { command: Name }>["arg"]) => Promise<boolean>;
};

const ask = (title: string, message: ReactNode, confirmLabel: string) =>
  confirmAction({ title, message: <p>{message}</p>, confirmLabel });
const Place = ({ children }: { children: string }) => <strong className="selectable">{children}</strong>;

const QUESTIONS: Questions = {
  "clone-url": ({ url, ref }) =>
    ask(
      "Clone a repository?",
      <>
        A link asks to copy <Place>{url}</Place>
        {ref && ` (${ref})`} to this computer and to open it.
      </>,
      "Choose Folder…",
    ),
  "open-remote-repo": ({ owner, repo, ref }) =>
    ask(
      "Open a repository on GitHub?",
      <>
        A link asks to show <Place>{`${owner}/${repo}`}</Place>
        {ref && ` (${ref})`}.
      </>,
      "Open",
    ),
  "open-ssh": ({ host, folder }) =>
    ask(
      "Connect to another computer?",
      <>
        A link asks to connect to <Place>{host}</Place> over SSH{folder && ` and to open ${folder} there`}. Go
        on only if you know that computer: it learns who you are by your public keys.
      </>,
      "Connect",
    ),
  "install-mcp": async ({ name, def }) => {
    // Imported when the question is put, so that loading this module doesn't bring in the install
    // code.
    const { askToInstall } = await import("../connect/server/installLink.ts");
    return askToInstall(name, def as McpServerDef);
  },
  "use-team-server": askAboutServer,
};

/**
 * Shared by all questions: it is on from the moment that one is put until it is answered or fails.
 */
let isAsking = false;

/** One question at a time; what comes meanwhile is dropped. */
export async function agreesToLink({ command, arg }: MenuCommand): Promise<boolean> {
  // The cast admits what the exact type would hide: a command may have no entry, and the lookup
  // then gives undefined.
  const question = (QUESTIONS as Partial<Record<string, (arg: unknown) => Promise<boolean>>>)[command];
  // This stands before the test of isAsking, so commands that need no question go through even
  // while one is open.
  if (!question) return true;
  if (isAsking) return false;
  isAsking = true;
  try {
    return await question(arg);
  } finally {
    // Reached after a rejected question too. If the flag stayed on, later links would be refused
    // without being shown.
    isAsking = false;
  }
}
