/** Nobody loses running work to a key or a click: closing the window and quitting ask first. */
import type { RunningWork } from "../src/lib/bridgeTypes.ts";
import { nameCommands } from "../src/lib/format/runningCommands.ts";
import { listen } from "./bridge.ts";
import type { Terminals } from "./ipc/pty.ts";
import type { CloseGuard, HostWindow, Platform } from "./platform/types.ts";

const counted = (count: number, name: string) =>
  count > 0 ? [count === 1 ? `one ${name}` : `${count} ${name}s`] : [];

export function registerWorkGuard(
  platform: Platform,
  getWindow: () => HostWindow | null,
  terminals: Terminals,
): void {
  let work: RunningWork = { agents: 0, commands: 0 };
  let question: Promise<boolean> | null = null;

  async function ask(ended: string[]): Promise<boolean> {
    const running = new Intl.ListFormat("en").format(ended);
    const window = getWindow();
    window?.show();
    const answer = await platform.dialogs.message(window, {
      title: "Quit Tarnwick",
      message: "Something is still running",
      detail: `If Tarnwick closes now, it stops ${running} in the middle of the work.`,
      // The first one has the focus, and the key that asked may be pressed twice.
      buttons: ["Keep Running", "Stop and Close"],
    });
    return answer === 1;
  }
  const guard: CloseGuard = async () => {
    const inTerminals = nameCommands(await terminals.running());
    const ended = [
      ...counted(work.agents, "agent"),
      ...counted(work.commands, "command"),
      ...counted(platform.downloads(), "download"),
      ...inTerminals,
    ];
    if (ended.length === 0) return null;
    return () => {
      question ??= ask(ended).finally(() => {
        question = null;
      });
      return question;
    };
  };

  // Each page tells of its work as soon as it is there.
  listen(platform.ipc, "window:setWork", (_event, sent) => {
    const { agents, commands } = (sent ?? {}) as Partial<RunningWork>;
    work = { agents: Number(agents) || 0, commands: Number(commands) || 0 };
    getWindow()?.setCloseGuard(guard);
  });
}
