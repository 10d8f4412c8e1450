/** Handing addresses, files and folders to the user's own programs. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { isInstalled, run, runDetached } from "./run.ts";

const OPENERS: Partial<Record<NodeJS.Platform, [program: string, ...args: string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32.exe", "url.dll,FileProtocolHandler"],
};

/** The first window of a browser or file manager keeps its opener waiting until it is closed. */
const PATIENCE_MS = 1500;
const isTaken = () => delay(PATIENCE_MS, "", { ref: false });

/** Answers "" on success, else what went wrong. */
async function open(target: string): Promise<string> {
  const [program, ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  if (program === "xdg-open" && !isInstalled(program)) {
    return `Nothing here opens ${target}: xdg-open is not installed (package xdg-utils).`;
  }
  const code = await runDetached(program, [...args, target]);
  return code === 0 ? "" : `This computer has no program that opens ${target}.`;
}

export const openPath = (file: string): Promise<string> => Promise.race([open(file), isTaken()]);

/** `spareBrowser` is the command of a browser that takes the address when the system knows none. */
export async function openExternal(url: string, spareBrowser: string[] | null): Promise<void> {
  const opened = open(url).then((error) => {
    const [program, ...args] = spareBrowser ?? [];
    if (!error || !program) return error;
    void runDetached(program, [...args, url]);
    return "";
  });
  const error = await Promise.race([opened, isTaken()]);
  if (error) throw new Error(error);
}

/** Shows the file in its folder, selected where the file manager can do that. */
export async function revealFile(file: string): Promise<void> {
  if (process.platform === "darwin") await run("open", ["-R", file]);
  else if (process.platform === "win32") await run("explorer.exe", [`/select,${file}`]);
  else {
    const call = ["--session", "--print-reply", "--dest=org.freedesktop.FileManager1", "--type=method_call"];
    const method = ["/org/freedesktop/FileManager1", "org.freedesktop.FileManager1.ShowItems"];
    // A comma would part the list.
    const url = pathToFileURL(file).href.replaceAll(",", "%2C");
    const { code } = await run("dbus-send", [...call, ...method, `array:string:${url}`, "string:"]);
    if (code !== 0) await open(path.dirname(file));
  }
}
