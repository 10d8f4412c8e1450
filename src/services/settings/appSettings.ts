/** The user's settings: every key with its default, one stored object, one change event. */
import { isRecord } from "../../lib/isRecord.ts";
import { createLocalStore } from "../localStore.ts";

export type PrivacyMode = "standard" | "privacy" | "ghost";
export type CommitAction = "commit" | "commit-push" | "branch-commit-push" | "commit-push-pr";
export type AutoCommit = Exclude<CommitAction, "commit-push-pr">;

export const SETTINGS_EPOCH = 2;

export const DEFAULT_SETTINGS = {
  // General, notifications and privacy
  systemNotifications: true,
  warningNotifications: false,
  menuBarIcon: true,
  completionSound: false,
  privacyMode: "standard" as PrivacyMode,
  /** True whenever the privacy mode is not "standard"; change both through `privacyFlags`. */
  privacyStrict: false,
  /** Share the code around Tab suggestions; ignored while `privacyStrict` is on. */
  contributeTrainingData: false,
  remoteControl: false,
  /** Keep the computer awake while remote control is on. */
  keepAwake: false,
  /** Mask the e-mail address where the account is shown. */
  hideEmail: false,
  showMetrics: true,
  /** "early": pre-release builds. */
  updateAccess: "default" as "default" | "early",

  // Appearance
  /** 0 to 360. */
  accentHue: 217,
  /** Saturation in percent. */
  accentIntensity: 84,
  reduceTransparency: false,
  /** Pixels, 10 to 20. */
  uiFontSize: 13,
  /** Empty: the system font. */
  uiFontFamily: "",
  fontSmoothing: true,
  reduceMotion: "system" as "system" | "on" | "off",
  /** Detail shown for each tool call, 0 (compact) to 100. */
  toolCallDensity: 30,
  themedDiffBackgrounds: true,

  // Agents and composer
  /** Always in an agent's context. */
  userRules: "",
  /** Enter alone then starts a new line. */
  submitWithCmdEnter: false,
  /** What sending does while an agent runs. */
  queueMessages: "after-current" as "after-current" | "immediately" | "off",
  agentAutocomplete: true,
  agentTips: true,
  /** "auto" or a model id. */
  exploreSubagentModel: "auto",
  webSearchTool: true,
  autoAcceptWebSearch: false,
  webFetchTool: true,
  /** Apply the ignore files of every parent folder. */
  hierarchicalIgnore: false,
  ignoreSymlinks: false,
  /** Links for addresses in terminal output. */
  autoParseLinks: false,
  /** Spoken phrases that send a dictated message. */
  voiceSubmitKeywords: ["submit", "send it"],
  agentSpendWarningEnabled: true,
  /** Dollars per prompt after which the agent asks before it goes on. */
  agentSpendWarningUsd: 30,

  // Git, commits and pull requests
  /** Primary commit button of an agent's thread. */
  defaultCommitAction: "branch-commit-push" as CommitAction,
  /** "files": a list of the changed files, without a model call. */
  commitMessageSource: "ai" as "ai" | "files",
  /** Run when a session completes. */
  autoCommit: null as AutoCommit | null,
  commitAttribution: false,
  prAttribution: false,
  attributionStyle: "made-with" as "made-with" | "co-authored-by",
  /** Of branches that agents create. */
  branchPrefix: "varo/",
  /** A reviewed file's row in the changes bar. */
  reviewedFiles: "collapse" as "keep" | "collapse" | "hide",
  changesBar: "always" as "always" | "hide-when-reviewed",
  /** What a session's line counts cover. */
  sessionDiffStat: "total" as "total" | "unreviewed" | "off",
  /** What an unknown host of a repository is taken for when a pull request is opened. */
  prDestination: "github" as "github" | "gitlab" | "bitbucket",
  prQuery: "",
  issueQuery: "",
  // biome-ignore lint/suspicious/noTemplateCurlyInString: a template that the user edits
  issueBranchTitle: "${user}/issue-${number}-${title}",
  useBranchForIssues: true,

  // Tab autocomplete
  /** AI autocomplete while typing. */
  cursorTab: true,
  /** Accept a suggestion word by word. */
  partialAccepts: false,
  suggestionsWhileCommenting: true,
  /** Allow suggestions that only change indentation. */
  whitespaceSuggestions: false,
  tabImports: false,
  /** Glob patterns of files where Tab is off. */
  tabIgnoredFiles: "",

  // Worktrees, tools, indexing, network and beta
  /** The oldest agent worktrees beyond this count are pruned. */
  maxWorktrees: 25,
  maxWorktreeSizeGb: 50,
  /** Load the rules and skills of installed plugins. */
  includeThirdParty: true,
  waitForMcpAuth: true,
  /** Where the browser actions of agents run. */
  browserAutomation: "browser-tab" as "browser-tab" | "system-browser" | "off",
  /** Open localhost addresses in the built-in browser. */
  showLocalhostLinks: true,
  /** Open external links in the built-in browser. */
  openWebLinksInBrowser: false,
  indexNewFolders: true,
  epoch: SETTINGS_EPOCH,
};
export type AppSettings = typeof DEFAULT_SETTINGS;

/** Keys whose stored value is dropped when it was saved before the epoch, so that its new default applies. */
export const RETIRED_SETTINGS: Record<number, readonly (keyof AppSettings)[]> = {
  1: ["reviewedFiles"],
  // This setting was on for everybody, and had no effect.
  2: ["submitWithCmdEnter"],
};

export const PRIVACY_MODE_DESCRIPTIONS: Record<PrivacyMode, string> = {
  standard:
    "Standard — whatever agents, chats and Tab read goes to the model server that you have connected, and only there. Tarnwick counts how its features are used; code around Tab suggestions is shared only if you switch that on below.",
  privacy:
    "Privacy Mode — code around Tab suggestions is never shared for training. Requests go to the model server that you have connected, as before: what that server keeps is up to its operator.",
  ghost:
    "Ghost Mode — everything Privacy Mode does, and nothing about your use of Tab and of other features is reported. Your phone can't watch agents. Requests still go to the model server that you have connected.",
};

const store = createLocalStore<AppSettings>({
  key: "tarnwick.settings",
  windowEvent: "tarnwick.settings.changed",
  read: (stored) =>
    isRecord(stored) ? { ...DEFAULT_SETTINGS, ...migrate(stored) } : { ...DEFAULT_SETTINGS },
});

export const loadSettings = (): Readonly<AppSettings> => store.get();
/** Replaces the whole object: merge an edit into `loadSettings()` first. */
export const saveSettings = (settings: AppSettings): void => store.set({ ...settings });
export const updateSettings = (patch: Partial<AppSettings>): void =>
  store.set((settings) => ({ ...settings, ...patch }));
export const onSettingsChange = (listener: (settings: AppSettings) => void): (() => void) =>
  store.subscribe(listener);

/** "folded": one line for the steps of a finished turn; "steps": each of them; "all": with what it did. */
export type ToolDetail = "folded" | "steps" | "all";

export function toolDetailOf(density: AppSettings["toolCallDensity"]): ToolDetail {
  if (density < 40) return "folded";
  return density < 75 ? "steps" : "all";
}

/** The keys that change together with the privacy mode. */
export const privacyFlags = (mode: PrivacyMode): Pick<AppSettings, "privacyStrict"> => ({
  privacyStrict: mode !== "standard",
});

function migrate(stored: Partial<AppSettings>): Partial<AppSettings> {
  const kept = { ...stored, epoch: SETTINGS_EPOCH };
  // Attributions were on by default before they had a style.
  if (!stored.attributionStyle) {
    delete kept.commitAttribution;
    delete kept.prAttribution;
  }
  const storedEpoch = typeof stored.epoch === "number" ? stored.epoch : 0;
  for (let epoch = storedEpoch + 1; epoch <= SETTINGS_EPOCH; epoch += 1)
    for (const key of RETIRED_SETTINGS[epoch] ?? []) delete kept[key];
  return kept;
}
