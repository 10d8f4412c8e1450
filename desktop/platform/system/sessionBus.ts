/** The bus on which the programs of a Linux desktop talk to each other. */
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import type { MessageBus } from "dbus-native";

/** Loaded when it is first needed, after the window is on its way. */
export const loadDbus = () => createRequire(import.meta.url)("dbus-native") as typeof import("dbus-native");

export function findBus(): MessageBus | null {
  const socket = `/run/user/${process.getuid?.()}/bus`;
  const busAddress =
    process.env.DBUS_SESSION_BUS_ADDRESS || (existsSync(socket) ? `unix:path=${socket}` : "");
  if (process.platform !== "linux" || !busAddress) return null;
  const bus = loadDbus().sessionBus({ busAddress });
  bus.connection.on("error", () => {});
  return bus;
}

/** `rule` narrows the signals down further. */
export async function onSignal(
  bus: MessageBus,
  { path, name, member, rule = "" }: { path: string; name: string; member: string; rule?: string },
  listener: (body: unknown[]) => void,
): Promise<void> {
  bus.signals.on(bus.mangle(path, name, member), listener);
  await bus.addMatch(`type='signal',path='${path}',interface='${name}',member='${member}'${rule}`);
}
