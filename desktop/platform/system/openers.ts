/** Handing addresses, files and folders to the user's own programs. */
import path from "node:path";
import { pathToFileURL } from "node:url";
import { isInstalled, run } from "./run.ts";

const OPENERS: Partial<Record<NodeJS.Platform, [program: string, ...args: string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32.exe", "url.dll,FileProtocolHandler"],
};

/** Answers "" on success, else what went wrong. */
async function open(target: string): Promise<string> {
  const [program, ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  if (program === "xdg-open" && !isInstalled(program)) {
    return `Nothing here opens ${target}: xdg-open is not installed (package xdg-utils).`;
  }
  const { code, stderr } = await run(program, [...args, target]);
  return code === 0 ? "" : stderr || `${program} ended with ${code}.`;
}

export async function openExternal(url: string): Promise<void> {
  const error = await open(url);
  if (error) throw new Error(error);
}

export const openPath = (file: string): Promise<string> => open(file);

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
