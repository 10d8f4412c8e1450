/** What the assistant may do on this computer. Only the person at it can change this. */
import { createLocalStore } from "./localStore.ts";

/**
 * The `as const` keeps the ids as literal types, from which Autonomy is derived. Reading the
 * stored settings accepts just these ids, so renaming one sends people who had chosen it back to
 * "ask_each".
 */
export const AUTONOMY_LEVELS = [
  {
    id: "ask_each",
    label: "Ask before every action",
    hint: "You approve each click, keystroke and app it opens.",
  },
  {
    id: "ask_risky",
    label: "Ask before anything that sends, deletes, buys or submits",
    hint: "Looking around, typing and moving between apps happen on their own.",
  },
  {
    id: "full",
    label: "Full autonomy",
    hint: "VARO acts without asking. You can stop it at any time with ⌘⇧Esc or the Stop button.",
  },
] as const;
export type Autonomy = (typeof AUTONOMY_LEVELS)[number]["id"];

export interface OperatorSettings {
  enabled: boolean;
  autonomy: Autonomy;
  /** Names of applications in which VARO does nothing. */
  blockedApps: readonly string[];
  maxSteps: number;
}

const BLOCKED_APPS = [
  "1Password",
  "Keychain Access",
  "Passwords",
  "Bitwarden",
  "LastPass",
  "Dashlane",
  "System Settings",
];
/**
 * Names beyond this count are dropped when the settings are read.
 */
const MOST_BLOCKED_APPS = 50;
const USUAL_STEPS = 40;

const settings = createLocalStore<OperatorSettings>({
  key: "tarnwick.varo.operator",
  read(stored) {
    // What is stored may have any shape, so each field is checked by itself, and one bad value
    // doesn't cost the others. Nothing stored gives the defaults throughout.
    const { enabled, autonomy, blockedApps, maxSteps } = (stored ?? {}) as Record<string, unknown>;
    // Only a literal true enables. An empty stored list stays empty; the usual names return only
    // where no list is stored. Steps end up from 5 to 100: 3 becomes 5, 200 becomes 100, and 0 or
    // text that is no number becomes 40.
    return {
      enabled: enabled === true,
      autonomy: AUTONOMY_LEVELS.find(({ id }) => id === autonomy)?.id ?? "ask_each",
      blockedApps: Array.isArray(blockedApps)
        ? blockedApps.slice(0, MOST_BLOCKED_APPS).map(String)
        : BLOCKED_APPS,
      maxSteps: Math.min(100, Math.max(5, Number(maxSteps) || USUAL_STEPS)),
    };
  },
});

export const loadOperatorSettings = settings.get;
export const saveOperatorSettings = (next: OperatorSettings): void => settings.set(next);
export const onOperatorSettingsChange = settings.subscribe;
