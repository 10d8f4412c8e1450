/** The shell's own handlers over real files and processes, reached through the bridge as a page reaches them. */
import { mkdirSync } from "node:fs";
import { registerHookIpc } from "../../../desktop/ipc/hooks.ts";
import { registerNotifyIpc } from "../../../desktop/ipc/notify.ts";
import { registerSessionIpc } from "../../../desktop/ipc/sessions.ts";
import { registerUserFsIpc } from "../../../desktop/ipc/userFs.ts";
import { createFakeHost } from "../../../desktop/testing/fakePlatform.ts";
import { bridgeTable } from "../../lib/bridge.ts";

export interface TestShell {
  /** The user's home folder. */
  home: string;
  /** Where the shell keeps its own files. */
  userData: string;
  /** Titles and texts of the desktop notices so far. */
  notices: { title: string; body: string; silent: boolean }[];
  /** Calls by channel and first argument: "sessions:write agent-1". */
  calls: string[];
  /** Resolves once every call has its answer, also those that are made meanwhile. */
  settled(): Promise<void>;
  remove(): void;
}

interface Entry {
  kind?: string;
  channel: string;
}
type Tree = { [name: string]: Tree | Entry };
const isEntry = (node: Tree | Entry): node is Entry => typeof (node as Entry).kind === "string";

export function installTestShell(userData: string): TestShell {
  const host = createFakeHost({ userData });
  const home = host.platform.app.folder("home");
  mkdirSync(home, { recursive: true });
  const open = new Set<Promise<unknown>>();
  const shell: TestShell = {
    home,
    userData,
    notices: [],
    calls: [],
    async settled() {
      while (open.size > 0) {
        await Promise.allSettled(open);
        // Whoever waited for the answer has its turn to ask the next.
        await new Promise((resolve) => setImmediate(resolve));
      }
    },
    remove: () => Reflect.deleteProperty(globalThis, "tarnwick"),
  };
  host.platform.notifications = {
    isSupported: () => true,
    show: ({ title, body, silent }) => void shell.notices.push({ title, body, silent: silent ?? false }),
  };
  registerHookIpc(host.platform);
  registerUserFsIpc(host.platform);
  registerSessionIpc(host.platform);
  registerNotifyIpc(
    host.platform,
    () => null,
    () => undefined,
  );
  const build = (node: Tree): object =>
    Object.fromEntries(
      Object.entries(node).map(([name, child]) => [
        name,
        isEntry(child)
          ? (...args: unknown[]) => {
              shell.calls.push(`${child.channel} ${typeof args[0] === "string" ? args[0] : ""}`.trim());
              const answer = Promise.resolve(
                host.invoke(null, child.channel, ...(structuredClone(args) as unknown[])),
              );
              open.add(answer);
              const close = () => open.delete(answer);
              answer.then(close, close);
              return answer;
            }
          : build(child),
      ]),
    );
  Object.assign(globalThis, { tarnwick: build(bridgeTable as unknown as Tree) });
  return shell;
}
