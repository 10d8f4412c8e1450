import { isInstalled, runDetached } from "./run.ts";

/** Says why the application ends before it has a window: also to who started it from a menu, without a terminal. */
export function sayFatal(text: string): void {
  console.error(text);
  if (process.stderr.isTTY || process.env.TARNWICK_HEADLESS === "1") return;
  const ways: [string, string[]][] = [
    ["zenity", ["--error", "--no-markup", "--title=Tarnwick", `--text=${text}`]],
    ["kdialog", ["--title", "Tarnwick", "--error", text]],
    ["notify-send", ["Tarnwick", text]],
    ["osascript", ["-e", "on run argv", "-e", "display alert (item 1 of argv)", "-e", "end run", text]],
  ];
  const way = ways.find(([program]) => isInstalled(program));
  if (way) void runDetached(...way);
}
