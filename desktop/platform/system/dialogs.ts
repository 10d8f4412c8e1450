/** File choosers and message boxes of the user's own desktop. */
import os from "node:os";
import path from "node:path";
import type { OpenDialogOptions, SaveDialogOptions } from "../types.ts";
import { isInstalled, type Outcome, run } from "./run.ts";
import type { DesktopWindow } from "./x11Desktop.ts";

export interface SystemDialogs {
  /** The dialog stays in front of its owner, where the desktop can do that. */
  open(options: OpenDialogOptions, owner?: DesktopWindow | null): Promise<string[]>;
  save(options: SaveDialogOptions, owner?: DesktopWindow | null): Promise<string | null>;
}

/** Choosers begin in the user's home, not where the application was started. */
const START = os.homedir() + path.sep;

/**
 * Any exit code but 0, as after a cancelled dialog or a program that couldn't start, gives an
 * empty list. The filter drops the empty piece behind the last line break, so two lines of output
 * give two paths, not three.
 */
const lines = ({ code, stdout }: Outcome) => (code === 0 ? stdout.split("\n").filter(Boolean) : []);
/**
 * The extensions png and jpg become `*.png *.jpg`.
 */
const patterns = (extensions: string[]) => extensions.map((extension) => `*.${extension}`).join(" ");

type Owner = DesktopWindow | null | undefined;
const attachTo = (owner: Owner) => (owner ? [`--attach=${owner.id}`] : []);
/** Zenity's own way of attaching a dialog to a window leaves choosers of files out. */
const runZenity = (args: string[], title: string, owner: Owner) =>
  run("zenity", args, {}, (pid) => void owner?.holdDialog(title, pid).catch(() => {}));

/**
 * The title is used twice: as zenity's argument and, with the process id, for `holdDialog` as soon
 * as the process has started. If holding fails, the dialog goes on and its answer still counts.
 */
const zenity: SystemDialogs = {
  async open({ title, kind, multiple, filter }, owner) {
    // Zenity would part several paths with a bar; the line break is what `lines` splits on.
    // `START` ends with a separator, so the chooser opens inside the home folder instead of
    // selecting it in its parent.
    const args = [
      "--file-selection",
      "--modal",
      ...attachTo(owner),
      `--title=${title}`,
      "--separator=\n",
      `--filename=${START}`,
    ];
    if (kind === "folder") args.push("--directory");
    if (multiple) args.push("--multiple");
    // A filter named Images for png and jpg gives `Images | *.png *.jpg`.
    if (filter) args.push(`--file-filter=${filter.name} | ${patterns(filter.extensions)}`);
    return lines(await runZenity(args, title, owner));
  },
  async save({ title, defaultName, filter }, owner) {
    const args = [
      "--file-selection",
      "--modal",
      ...attachTo(owner),
      "--save",
      "--confirm-overwrite",
      `--title=${title}`,
    ];
    // Joined without a separator, because `START` already ends with one: `/home/me/` and
    // `notes.txt` make `/home/me/notes.txt`.
    args.push(`--filename=${START}${defaultName}`);
    if (filter) args.push(`--file-filter=${filter.name} | ${patterns(filter.extensions)}`);
    // A cancelled dialog leaves an empty list, whose missing first entry becomes null.
    return lines(await runZenity(args, title, owner))[0] ?? null;
  },
};

const kdialog: SystemDialogs = {
  async open({ title, kind, multiple, filter }, owner) {
    // Here `--attach` alone ties the dialog to its owner; `holdDialog` isn't called.
    const args = [...attachTo(owner), "--title", title];
    if (kind === "folder") args.push("--getexistingdirectory", START);
    else
      args.push("--getopenfilename", START, filter ? `${filter.name} (${patterns(filter.extensions)})` : "");
    // Several choices are possible for files only, unlike with zenity. `--separate-output` puts
    // each path on its own line, as `lines` expects.
    if (multiple && kind === "file") args.push("--multiple", "--separate-output");
    return lines(await run("kdialog", args));
  },
  async save({ title, defaultName, filter }, owner) {
    const types = filter ? `${filter.name} (${patterns(filter.extensions)})` : "";
    const args = [...attachTo(owner), "--title", title, "--getsavefilename", START + defaultName, types];
    return lines(await run("kdialog", args))[0] ?? null;
  },
};

// Titles and names are arguments or variables of the scripts, never part of their text.
const appleScript = (...script: string[]) => script.flatMap((line) => ["-e", line]);
const macOS: SystemDialogs = {
  async open({ title, kind, multiple, filter }) {
    // Extensions do become part of the script's text, so they are quoted: png and jpg give ` of
    // type {"png", "jpg"}`.
    const types = filter
      ? ` of type {${filter.extensions.map((name) => JSON.stringify(name)).join(", ")}}`
      : "";
    const many = multiple ? " with multiple selections allowed" : "";
    // A single choice comes back as a bare item, so it is wrapped into a list before the loop. The
    // linefeed delimiter then prints one path per line for `lines`. `argv` holds what follows the
    // script lines, here the title.
    const script = appleScript(
      "on run argv",
      `set chosen to choose ${kind}${kind === "file" ? types : ""} with prompt (item 1 of argv)${many}`,
      "if class of chosen is not list then set chosen to {chosen}",
      "set paths to {}",
      "repeat with one in chosen",
      "set end of paths to POSIX path of one",
      "end repeat",
      "set AppleScript's text item delimiters to linefeed",
      "return paths as text",
      "end run",
    );
    // Folders come with a slash at the end.
    return lines(await run("osascript", [...script, title])).map((chosen) => path.resolve(chosen));
  },
  async save({ title, defaultName }) {
    const script = appleScript(
      "on run argv",
      "return POSIX path of (choose file name with prompt (item 1 of argv) default name (item 2 of argv))",
      "end run",
    );
    return lines(await run("osascript", [...script, title, defaultName]))[0] ?? null;
  },
};

/**
 * The output is set to UTF-8 because `run` decodes it as such; other letters than ASCII would
 * suffer in paths otherwise. Texts travel in `env`, so quotes or dollar signs in a title can't
 * change the script.
 */
const powerShell = (script: string, env: NodeJS.ProcessEnv) => {
  const prepare =
    "[Console]::OutputEncoding = [Text.Encoding]::UTF8; Add-Type -AssemblyName System.Windows.Forms;";
  return run("powershell.exe", ["-NoProfile", "-STA", "-Command", `${prepare} ${script}`], env);
};
/**
 * Windows wants the patterns parted by semicolons: Images with png and jpg becomes
 * `Images|*.png;*.jpg`.
 */
const windowsFilter = (filter: OpenDialogOptions["filter"]) =>
  filter ? `${filter.name}|${patterns(filter.extensions).replaceAll(" ", ";")}` : "";
const windows: SystemDialogs = {
  async open({ title, kind, multiple, filter }) {
    const env = { DIALOG_TITLE: title, DIALOG_FILTER: windowsFilter(filter) };
    // The boolean is written behind a dollar sign to make PowerShell's `$true` or `$false`; a
    // missing `multiple` counts as false. Nothing is printed unless the user confirms, which gives
    // an empty list.
    const script =
      kind === "folder"
        ? "$d = New-Object Windows.Forms.FolderBrowserDialog; $d.Description = $env:DIALOG_TITLE; if ($d.ShowDialog() -eq 'OK') { $d.SelectedPath }"
        : `$d = New-Object Windows.Forms.OpenFileDialog; $d.Title = $env:DIALOG_TITLE; $d.Filter = $env:DIALOG_FILTER; $d.Multiselect = $${Boolean(multiple)}; if ($d.ShowDialog() -eq 'OK') { $d.FileNames }`;
    // PowerShell ends lines with a carriage return too, which splitting at the line feed leaves on
    // each path.
    return lines(await powerShell(script, env)).map((chosen) => chosen.trimEnd());
  },
  async save({ title, defaultName, filter }) {
    const env = { DIALOG_TITLE: title, DIALOG_NAME: defaultName, DIALOG_FILTER: windowsFilter(filter) };
    const script =
      "$d = New-Object Windows.Forms.SaveFileDialog; $d.Title = $env:DIALOG_TITLE; $d.FileName = $env:DIALOG_NAME; $d.Filter = $env:DIALOG_FILTER; if ($d.ShowDialog() -eq 'OK') { $d.FileName }";
    return lines(await powerShell(script, env))[0]?.trimEnd() ?? null;
  },
};

/** null where the desktop has none that can be called. */
export function findSystemDialogs(): SystemDialogs | null {
  if (process.platform === "darwin") return macOS;
  if (process.platform === "win32") return windows;
  const isKde = /kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? "");
  // The first installed program wins, so the order is the preference: kdialog leads on KDE, zenity
  // elsewhere, and the other one remains as a fallback.
  const known: [string, SystemDialogs][] = [
    ["zenity", zenity],
    ["kdialog", kdialog],
  ];
  if (isKde) known.reverse();
  return known.find(([program]) => isInstalled(program))?.[1] ?? null;
}
