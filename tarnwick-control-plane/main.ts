import { messageOf } from "../src/lib/messageOf.ts";
import { takeSecrets } from "../system/handedSecrets.ts";
import { HOPELESS_EXIT, HopelessError } from "../system/hopeless.ts";
import { isAlive } from "../system/processes.ts";
import { startControlPlane } from "./server.ts";
import { serverNotes } from "./serverNotes.ts";
import { readSettings } from "./settings.ts";

/** Nobody is left to use or stop this process when the application that started it has died. */
function watchParent(pid: number, end: () => void): void {
  setInterval(() => {
    if (!isAlive(pid)) end();
  }, 1000).unref();
}

let end = (): void => process.exit(0);
try {
  const parent = Number(process.env.TARNWICK_PARENT_PID);
  if (parent > 0) watchParent(parent, () => end());
  await takeSecrets();
  const settings = readSettings(process.env);
  const controlPlane = await startControlPlane(settings, () => {
    try {
      Object.assign(settings, readSettings(process.env));
    } catch (error) {
      console.error(`[control-plane] ${messageOf(error)}`);
    }
  });
  console.log(`[control-plane] listening on ${controlPlane.url}`);
  // Such as that of a timer: everybody else's work goes on.
  process.on("uncaughtException", (error) => console.error("[control-plane] unexpected:", error));
  end = () => {
    // A database that is busy for good must not keep the process.
    setTimeout(() => process.exit(1), 2000).unref();
    void controlPlane.close().then(() => process.exit(0));
  };
  process.once("SIGTERM", end);
  process.once("SIGINT", end);
  if (!(parent > 0)) console.log(serverNotes(controlPlane));
} catch (error) {
  const reason = error as NodeJS.ErrnoException;
  console.error(
    reason.code === "EADDRINUSE"
      ? `[control-plane] another program uses the port. If it is Tarnwick, it runs already. Otherwise choose another port${process.env.TARNWICK_PARENT_PID ? " in TARNWICK_CONTROL_PLANE_URL" : ": PORT=8300 ./tarnwick server"} (${reason.message})`
      : `[control-plane] ${reason.message}`,
  );
  process.exit(error instanceof HopelessError ? HOPELESS_EXIT : 1);
}
