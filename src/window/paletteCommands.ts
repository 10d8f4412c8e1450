/** Everything that the command palette offers in the agents window, in the order of an empty query. */

import { AGENT_MODE_IDS, AGENT_MODES } from "../agents/modes/index.ts";
import type { PaletteCommand } from "../app/palette/CommandPalette.tsx";
import { resetZoom, zoomIn, zoomOut } from "../app/theme/zoom.ts";
import { corePlace } from "../cloud/hostedGit/places.ts";
import { spacesPanePlace } from "../comms/spaces/places.ts";
import { openConnect } from "../connect/openConnect.ts";
import { setDiffPrefs } from "../conversation/diffEditor/diffPrefs.ts";
import { isMac } from "../lib/keyNames.ts";
import { getAccount } from "../services/account.ts";
import { requestDockTool, requestSettings } from "../services/buses.ts";
import { copyToClipboard } from "../services/clipboard.ts";
import { webAppBase } from "../services/controlPlane/client.ts";
import { getDesktopBridge } from "../services/desktopBridge.ts";
import { visibleModelGroups } from "../services/models/index.ts";
import {
  isModuleVisible,
  MODULE_INFO,
  type ModuleId,
  moduleShortcutLabel,
  setToolShown,
  TOOL_MODULE_INFO,
  type ToolId,
} from "../services/modules/index.ts";
import { openExternalUrl } from "../services/openExternal.ts";
import { disconnectRemoteSsh, getRemoteConnection } from "../services/remote/index.ts";
import { requestUpdateCheck } from "../services/updates.ts";
import { getWorkspaceRoot } from "../services/workspace/index.ts";
import { SETTINGS_ENTRIES } from "../settings/navigation.ts";
import { getDock, setDockOpen } from "../workbench/index.ts";
import { codeCommands } from "./codeCommands.ts";
import { showMainView } from "./mainView.ts";
import { showRepositoryDialog } from "./RepositoryDialogs.tsx";
import { themeCommands } from "./themeCommands.ts";
import type { Frame } from "./useFrame.ts";
import { PAGES } from "./views.tsx";
import {
  forceReloadWindow,
  recordPerformanceTrace,
  reloadWindow,
  revealLogsFolder,
  revealUserDataFolder,
  toggleDeveloperTools,
  toggleFullScreen,
} from "./windowActions.ts";
import { recentWorkspaceCommands, workspaceCommands } from "./workspaceCommands.ts";

/**
 * What the commands need from the window. The callbacks run when a command is chosen, while
 * `skills` and the two counts are as they were when the list was built.
 */
export interface PaletteTargets {
  frame: Frame;
  /** Names of the skills that the user has installed. */
  skills: readonly string[];
  sessionCount: number;
  repoCount: number;
  showAbout(): void;
  showLanguageModels(): void;
}

/**
 * Kept apart because it joins the list only while a remote connection exists.
 */
const closeConnectionCommand: PaletteCommand = {
  id: "close-ssh",
  title: "Close Remote Connection",
  section: "Workspace",
  icon: "x",
  keywords: "ssh host disconnect",
  run: disconnectRemoteSsh,
};

/**
 * Builds a new list at each call, so modules, models, the connection and recent workspaces are
 * read at that moment; whoever keeps a list keeps that state too. The groups spread in here are
 * partly constants declared further down, so this must not be called while the module is still
 * loading: reading them before their declaration has run throws.
 */
export function paletteCommands(targets: PaletteTargets): PaletteCommand[] {
  const { frame } = targets;
  return [
    newAgentCommand(frame),
    ...pageCommands(frame),
    ...modeCommands(frame),
    ...modelCommands(frame),
    ...viewCommands,
    ...workspaceCommands("Workspace"),
    {
      id: "clone-github",
      title: "Clone from GitHub…",
      section: "Workspace",
      icon: "github",
      keywords: "repository repo git pull",
      run: () => showRepositoryDialog("clone"),
    },
    {
      id: "connect-ssh",
      title: "Connect via SSH…",
      section: "Workspace",
      icon: "server",
      keywords: "remote host shell",
      run: () => showRepositoryDialog("ssh"),
    },
    ...(getRemoteConnection() ? [closeConnectionCommand] : []),
    ...codeCommands(),
    ...recentWorkspaceCommands(),
    ...themeCommands(),
    ...diffCommands,
    ...settingsCommands(targets),
    ...(isModuleVisible("connect") ? connectCommands : []),
    {
      id: "about",
      title: "About Tarnwick",
      section: "Settings",
      icon: "info",
      keywords: "version credits",
      run: targets.showAbout,
    },
    {
      id: "documentation",
      title: "Documentation",
      section: "Settings",
      icon: "book",
      keywords: "docs help manual guide",
      run: () => void openExternalUrl(`${webAppBase()}/docs`),
    },
    {
      id: "keyboard-shortcuts",
      title: "Keyboard Shortcuts",
      section: "Settings",
      icon: "book",
      keywords: "keys bindings hotkeys help",
      run: () => void openExternalUrl(`${webAppBase()}/docs#keys`),
    },
    {
      id: "check-updates",
      title: "Check for Updates",
      section: "Settings",
      icon: "refresh",
      keywords: "update upgrade release version",
      run: () => void requestUpdateCheck(),
    },
    ...skillCommands(targets),
    ...developerCommands,
    {
      id: "copy-diagnostics",
      title: "Copy Diagnostics to Clipboard",
      section: "Developer",
      icon: "clipboard",
      keywords: "debug info support",
      // The text is put together when the command is chosen, so account and workspace root are
      // current then, but the counts come from the `targets` with which the list was built.
      run: () => void copyToClipboard(diagnostics(targets)),
    },
  ];
}

/**
 * Takes the frame as an argument because the command speaks to the composer through it; commands
 * that need no frame can be plain constants.
 */
const newAgentCommand = (frame: Frame): PaletteCommand => ({
  id: "new-agent",
  title: "New Agent",
  section: "Agent",
  icon: "sparkles",
  shortcut: "⌘N",
  keywords: "compose start prompt",
  tip: "Start a fresh agent — describe a task and hit Run.",
  run: () => frame.tellComposer({ type: "new-agent" }),
});

function modeCommands(frame: Frame): PaletteCommand[] {
  // The order of AGENT_MODE_IDS is the order in the palette. Label and hint come from AGENT_MODES,
  // so a mode that is added there and to the ids shows up here with no further change.
  return AGENT_MODE_IDS.map((mode) => {
    const { label, hint } = AGENT_MODES[mode];
    return {
      id: `mode-${mode}`,
      title: `${label} Mode`,
      section: "Mode",
      icon: "wand",
      keywords: hint,
      tip: `${label}: ${hint}`,
      run: () => frame.tellComposer({ type: "mode", mode }),
    };
  });
}

/** Pages that are opened by name; each shows as soon as its module or tool has a page. */
function pageCommands(frame: Frame): PaletteCommand[] {
  // Gives a list of one command or none, so that the caller can spread it and a hidden module
  // leaves no gap. The type keeps "build" out: it can't be offered by this way.
  const moduleCommand = (id: Exclude<ModuleId, "build">, keywords: string): PaletteCommand[] =>
    isModuleVisible(id)
      ? [
          {
            id: `open-${id}`,
            title: `Open ${MODULE_INFO[id].label}`,
            section: "Agent",
            icon: MODULE_INFO[id].icon,
            shortcut: moduleShortcutLabel(id),
            keywords,
            run: () => frame.openModule(id),
          },
        ]
      : [];
  // Other than for modules, the test is whether PAGES has a page for the tool, not whether the
  // tool is shown. A tool that the user has hidden can therefore still be found here.
  const toolCommand = (id: ToolId, keywords: string): PaletteCommand[] =>
    PAGES[id]
      ? [
          {
            id: `open-${id}`,
            title: `Open ${TOOL_MODULE_INFO[id].label}`,
            section: "Agent",
            icon: TOOL_MODULE_INFO[id].icon,
            keywords,
            run() {
              // Turns the tool on before its page is shown, since the command is also offered for
              // a tool that is hidden at the time.
              setToolShown(id, true);
              frame.show(id);
            },
          },
        ]
      : [];
  // Calls that give an empty list vanish in the spread, so the order written here holds for
  // whatever remains. The last entry depends on no module and is there in any case.
  return [
    ...toolCommand("chat", "talk ask conversation compare models"),
    ...toolCommand("mail", "inbox e-mail email"),
    ...toolCommand("automations", "schedule loop cron"),
    ...moduleCommand("connect", "customize plugins skills mcp marketplace connect integrations"),
    ...moduleCommand("core", "repository repo git hosting clone pull request review"),
    ...(isModuleVisible("core")
      ? [
          {
            id: "open-cloud-services",
            title: "Open Cloud Services",
            section: "Agent",
            icon: "cloud" as const,
            keywords: "cloud runs machines log background agents",
            run() {
              // The place is set before the module opens, so that "services" is already chosen
              // when its page is first drawn.
              corePlace.set({ name: "services" });
              frame.openModule("core");
            },
          },
        ]
      : []),
    ...moduleCommand("run", "team hire agents tasks workflows"),
    ...moduleCommand("design", "picture image board flow studio library brand"),
    ...moduleCommand("spaces", "messages channels"),
    ...(isModuleVisible("spaces") ? spacesCommands(frame) : []),
    ...moduleCommand("manage", "dashboards sales finance people projects data"),
    ...moduleCommand("varo", "assistant ask workspace"),
    {
      id: "open-cloud",
      title: "Cloud Agent Settings",
      section: "Settings",
      icon: "cloud",
      keywords: "background sandbox remote environment spend",
      run: () => requestSettings("cloud"),
    },
  ];
}

/**
 * Makes one command for each row of the table. `as const` keeps "drive" and "calendar" as literal
 * types, which the pane's place and the icon need; as plain strings they would be too wide. The
 * caller leaves these out when the module "spaces" is hidden.
 */
const spacesCommands = (frame: Frame): PaletteCommand[] =>
  (
    [
      ["drive", "Open Drive", "folder", "files documents upload"],
      ["calendar", "Open Calendar", "calendar", "meetings events week"],
    ] as const
  ).map(([pane, title, icon, keywords]) => ({
    id: `open-${pane}`,
    title,
    section: "Agent",
    icon,
    keywords,
    run() {
      // As with the cloud services, the pane is chosen first and the module opened second.
      spacesPanePlace.set(pane);
      frame.openModule("spaces");
    },
  }));

/**
 * Flattens the visible groups into one list and keeps their order. Two groups of three and two
 * models give five commands, all in the same section. A model that visibleModelGroups leaves out
 * has no command.
 */
function modelCommands(frame: Frame): PaletteCommand[] {
  return visibleModelGroups().flatMap(({ models }) =>
    models.map((model) => ({
      id: `model-${model.id}`,
      title: `New Agent with ${model.label}`,
      section: "New Agent with Model",
      icon: "sparkles",
      keywords: `${model.provider} ${model.hint}`,
      tip: `${model.label} · ${model.hint}`,
      run() {
        // Two messages in a fixed order: the model is chosen first, then the new agent is asked
        // for. The other way round, the request for the agent would go out before the choice of
        // its model.
        frame.tellComposer({ type: "model", id: model.id });
        frame.tellComposer({ type: "new-agent" });
      },
    })),
  );
}

/**
 * Built once, when the module loads. Values written directly into an entry, such as the full
 * screen shortcut that depends on isMac, are settled then; whatever can change later has to be
 * read inside `run`.
 */
const viewCommands: PaletteCommand[] = [
  {
    id: "toggle-panel",
    title: "Toggle Side Panel",
    section: "View",
    icon: "panel-right",
    shortcut: "⇧⌘B",
    keywords: "browser terminal dock drawer",
    // Reads the dock when the command is chosen, not when the list is made: an open dock gives
    // false and closes, a closed one gives true and opens.
    run: () => setDockOpen(!getDock().open),
  },
  {
    id: "open-browser",
    title: "Open Browser Tab",
    section: "View",
    icon: "globe",
    keywords: "web preview internet",
    run: () => requestDockTool("browser"),
  },
  {
    id: "new-terminal",
    title: "New Terminal",
    section: "View",
    icon: "terminal",
    shortcut: "⌘J",
    keywords: "shell console command toggle",
    run: () => requestDockTool("terminal"),
  },
  {
    id: "new-editor-tab",
    title: "New Editor Tab",
    section: "View",
    icon: "files",
    keywords: "code new file edit save",
    run: () => requestDockTool("editor"),
  },
  {
    id: "open-canvas",
    title: "Open Canvas Tab",
    section: "View",
    icon: "layers",
    keywords: "architecture map data flow docs pr review draw",
    run: () => requestDockTool("canvas"),
  },
  {
    id: "open-image",
    title: "Open Image Tab",
    section: "View",
    icon: "image",
    keywords: "picture photo viewer zoom",
    run: () => requestDockTool("image"),
  },
  {
    id: "open-memory",
    title: "Open Memory Tab",
    section: "View",
    icon: "book",
    keywords: "notes plan agent remember",
    run: () => requestDockTool("memory"),
  },
  {
    id: "editor-window",
    title: "Open Editor Window",
    section: "View",
    icon: "panel-left",
    shortcut: "⇧⌘N",
    keywords: "code return files tabs",
    // Switches the main window to its other face; no second window is opened, whatever the title
    // says.
    run: () => showMainView("editor"),
  },
  {
    id: "open-scm",
    title: "Source Control",
    section: "View",
    icon: "git-branch",
    keywords: "git changes commit stage branch push",
    run: () => requestDockTool("scm"),
  },
  {
    id: "fullscreen",
    title: "Toggle Full Screen",
    section: "View",
    icon: "maximize",
    shortcut: isMac() ? "⌃⌘F" : "F11",
    keywords: "maximize expand window",
    run: toggleFullScreen,
  },
  { id: "zoom-in", title: "Zoom In", section: "View", icon: "zoom-in", shortcut: "⌘=", run: zoomIn },
  { id: "zoom-out", title: "Zoom Out", section: "View", icon: "zoom-out", shortcut: "⌘-", run: zoomOut },
  {
    id: "reset-zoom",
    title: "Reset Zoom",
    section: "View",
    icon: "settings",
    shortcut: "⌘0",
    // Two zooms are reset: the one that the app's theme code keeps and the one of the desktop
    // window. Where there is no desktop bridge, as in a browser, the second step is skipped.
    run: () => {
      resetZoom();
      void getDesktopBridge()?.window.resetZoom();
    },
  },
];

/**
 * Two independent choices with two commands each: `scope` says how much of a file is shown,
 * `layout` how the two sides are placed. Each command passes only the field that it is about.
 */
const diffCommands: PaletteCommand[] = [
  {
    id: "diff-full",
    title: "Diff: Show Full File",
    section: "Appearance",
    icon: "files",
    keywords: "unchanged context whole",
    run: () => setDiffPrefs({ scope: "full" }),
  },
  {
    id: "diff-changes",
    title: "Diff: Show Changes Only",
    section: "Appearance",
    icon: "filter",
    keywords: "hide unchanged fold collapse",
    run: () => setDiffPrefs({ scope: "changes" }),
  },
  {
    id: "diff-split",
    title: "Diff: Side by Side",
    section: "Appearance",
    icon: "panel-left",
    keywords: "split two column",
    run: () => setDiffPrefs({ layout: "split" }),
  },
  {
    id: "diff-inline",
    title: "Diff: Inline",
    section: "Appearance",
    icon: "panel-left",
    keywords: "unified one column",
    run: () => setDiffPrefs({ layout: "inline" }),
  },
];

/**
 * paletteCommands adds these only while the module "connect" is visible, because both of them lead
 * into it.
 */
const connectCommands: PaletteCommand[] = [
  {
    id: "mcp-settings",
    title: "Open MCP Settings",
    section: "Settings",
    icon: "server",
    keywords: "model context protocol tools",
    run: () => openConnect({ kind: "mcp" }),
  },
  {
    id: "skills-settings",
    title: "Manage Skills",
    section: "Settings",
    icon: "book",
    keywords: "commands plugins",
    run: () => openConnect({ kind: "skill" }),
  },
];

/**
 * A constant of its own, placed by settingsCommands between the general settings and the language
 * models. Its long keywords let someone who types a provider's name find it, though the title
 * names none.
 */
const connectModelCommand: PaletteCommand = {
  id: "connect-model",
  title: "Connect a Model…",
  section: "Settings",
  icon: "plug",
  keywords: "api key server address openai anthropic claude gpt gemini ollama lm studio openrouter provider",
  run: () => requestSettings("models"),
};

/**
 * Fixed entries come first, then one for each page in SETTINGS_ENTRIES. The prefix keeps the ids
 * apart: a page with the id "general" becomes "settings-general" and doesn't clash with "settings"
 * above it.
 */
const settingsCommands = ({ showLanguageModels }: PaletteTargets): PaletteCommand[] => [
  {
    id: "settings",
    title: "Settings",
    section: "Settings",
    icon: "settings",
    shortcut: "⌘,",
    keywords: "preferences options configuration",
    run: () => requestSettings("general"),
  },
  connectModelCommand,
  {
    id: "language-models",
    title: "Language Models…",
    section: "Settings",
    icon: "layers",
    keywords: "custom add hide picker cost context",
    run: showLanguageModels,
  },
  ...SETTINGS_ENTRIES.map(
    ({ id, label, icon }): PaletteCommand => ({
      id: `settings-${id}`,
      title: `Settings: ${label}`,
      section: "Settings",
      icon,
      keywords: "preferences",
      // The id of the entry is also the name of the page that is asked for, so a page needs no
      // more than its line in SETTINGS_ENTRIES to be reachable from here.
      run: () => requestSettings(id),
    }),
  ),
];

/**
 * Keeps a long list of skills from filling the palette. Of twelve installed skills the first eight
 * get a command, and the other four are reached by browsing.
 */
const MOST_SKILLS = 8;

/**
 * The skills come in the order in which `targets` lists them, and the cut is made from the front,
 * so that order decides which ones are offered. With no skills installed, only the command for
 * browsing can remain.
 */
function skillCommands({ frame, skills }: PaletteTargets): PaletteCommand[] {
  const section = "Skills & Commands";
  // Its id begins with "skills-" and those of the skills with "skill-", so no name of a skill can
  // produce the same id.
  const browse: PaletteCommand = {
    id: "skills-more",
    title: "Browse all skills…",
    section,
    icon: "settings",
    run: () => openConnect({ kind: "skill" }),
  };
  // The tip shows the name as a slash command: "Code Review" is written /code-review, with each
  // run of spaces turned into one hyphen. That form is for reading only; the message to the
  // composer carries the name unchanged. Browsing needs the module "connect" and is left out while
  // that is hidden.
  return [
    ...skills.slice(0, MOST_SKILLS).map(
      (name): PaletteCommand => ({
        id: `skill-${name}`,
        title: name,
        section,
        icon: "book",
        keywords: "slash command skill",
        tip: `Insert /${name.replace(/\s+/g, "-").toLowerCase()} into the composer.`,
        run: () => frame.tellComposer({ type: "skill", name }),
      }),
    ),
    ...(isModuleVisible("connect") ? [browse] : []),
  ];
}

/**
 * Needs nothing from the frame or the targets, so one list serves every call of paletteCommands.
 * Entries either wrap their action to discard its result with `void` or hand the function over as
 * it is.
 */
const developerCommands: PaletteCommand[] = [
  {
    id: "reload",
    title: "Reload Window",
    section: "Developer",
    icon: "refresh",
    shortcut: "⇧⌘R",
    keywords: "refresh restart",
    run: () => void reloadWindow(),
  },
  {
    id: "force-reload",
    title: "Force Reload (Ignore Cache)",
    section: "Developer",
    icon: "refresh",
    keywords: "hard reload cache bust refresh restart",
    tip: "Reload the window, bypassing the HTTP and code cache.",
    run: () => void forceReloadWindow(),
  },
  {
    id: "toggle-devtools",
    title: "Toggle Developer Tools",
    section: "Developer",
    icon: "code",
    shortcut: "⌥⌘I",
    keywords: "inspect inspector console debug elements network",
    tip: "Open the browser engine's developer tools on this window.",
    run: toggleDeveloperTools,
  },
  {
    id: "open-logs",
    title: "Open Logs Folder",
    section: "Developer",
    icon: "folder-open",
    keywords: "log files diagnostics reveal finder",
    tip: "Reveal the app's log folder in your file manager.",
    run: revealLogsFolder,
  },
  {
    id: "open-userdata",
    title: "Open App Data Folder",
    section: "Developer",
    icon: "folder",
    keywords: "user data config storage secrets reveal finder support",
    tip: "Reveal the app's data folder (config, secrets, zoom) in your file manager.",
    run: revealUserDataFolder,
  },
  {
    id: "capture-trace",
    title: "Capture Performance Trace",
    section: "Developer",
    icon: "gauge",
    keywords: "trace profiler performance record cpu diagnostics",
    tip: "Record a 7-second performance trace and reveal the file.",
    run: recordPerformanceTrace,
  },
];

/**
 * One line for each fact, meant to be pasted into a report. It holds the account's email and the
 * path of the open folder as plain text, so think of who will read it before adding more.
 */
function diagnostics({ sessionCount, repoCount }: PaletteTargets): string {
  // The fallbacks use `||`, so an empty text counts as missing too: without an email the line
  // reads "account: local", and with an empty root "active: primary workspace". The counts need no
  // fallback, and 0 is printed as 0.
  return [
    "Tarnwick desktop shell",
    `account: ${getAccount()?.email || "local"}`,
    `repos: ${repoCount}`,
    `active: ${getWorkspaceRoot() || "primary workspace"}`,
    `agents: ${sessionCount}`,
    `userAgent: ${navigator.userAgent}`,
  ].join("\n");
}
