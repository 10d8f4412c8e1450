/** Registers the application for its own links, `tarnwick://…`, and on Linux as one that can open texts. */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { isInstalled, run } from "./run.ts";

export interface LinkHandler {
  scheme: string;
  name: string;
  icon: string;
  /** Program and arguments; the link or the files follow them. */
  command: string[];
}

/** All kinds of source code are kinds of it. */
const TEXT = "text/plain";

/** Quoting of the desktop entry format: first the argument's own, then the file's. */
const quoteExec = (argument: string) =>
  `"${argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`.replaceAll("\\", "\\\\");

function desktopEntry({ scheme, name, icon, command }: LinkHandler): string {
  return `[Desktop Entry]
Type=Application
Name=${name}
Exec=${command.map(quoteExec).join(" ")} %U
Icon=${icon}
Terminal=false
Categories=Development;
StartupWMClass=${name}
MimeType=x-scheme-handler/${scheme};${TEXT};
`;
}

async function registerOnLinux(handler: LinkHandler): Promise<void> {
  if (!isInstalled("xdg-mime")) return;
  const dataFolder = process.env.XDG_DATA_HOME || path.join(os.homedir(), ".local", "share");
  const file = path.join(dataFolder, "applications", `${handler.scheme}.desktop`);
  const entry = desktopEntry(handler);
  if ((await readFile(file, "utf8").catch(() => "")) === entry) return;
  const name = path.basename(file);
  const opensTexts = (await run("xdg-mime", ["query", "default", TEXT])).stdout.trim();
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, entry);
  await run("xdg-mime", ["default", name, `x-scheme-handler/${handler.scheme}`]);
  // Where nobody has chosen an editor, the user's own entries go before the system's: texts must open where they did.
  if (opensTexts && opensTexts !== name) await run("xdg-mime", ["default", opensTexts, TEXT]);
  // File managers read this list of all entries.
  await run("update-desktop-database", [path.dirname(file)]);
}

async function registerOnWindows({ scheme, command }: LinkHandler): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const add = (subkey: string, ...value: string[]) => run("reg.exe", ["add", key + subkey, "/f", ...value]);
  await add("", "/ve", "/d", `URL:${scheme}`);
  await add("", "/v", "URL Protocol", "/d", "");
  const line = [...command, "%1"].map((argument) => `"${argument}"`).join(" ");
  await add("\\shell\\open\\command", "/ve", "/d", line);
}

/** macOS takes handlers from installed application bundles only. */
export async function registerLinkHandler(handler: LinkHandler): Promise<void> {
  if (process.platform === "linux") await registerOnLinux(handler);
  else if (process.platform === "win32") await registerOnWindows(handler);
}
