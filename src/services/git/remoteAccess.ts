/** The one place that hands credentials to git. */
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { controlPlaneToken } from "../account.ts";
import { controlPlaneBase } from "../controlPlane/client.ts";
import { getGitHubToken } from "../github/connection.ts";
import { getGhCliToken } from "../github/ghCli.ts";
import { githubWebBase } from "../github/host.ts";
import { mayUseSignIns } from "../workspace/folderTrust.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { runQuery } from "./look.ts";

/**
 * A host that shows itself for the first time is taken, unless the user has set up another way to call ssh. It never
 * gets at the user's keys: a stranger's folder may have named it.
 */
const KNOW_NEW_HOSTS = `[ -n "$GIT_SSH_COMMAND$GIT_SSH$(git config core.sshCommand)" ] || export GIT_SSH_COMMAND='ssh -a -x -o StrictHostKeyChecking=accept-new -o ServerAliveInterval=30'; `;

interface SignIn {
  /** What git compares the address of a request with. */
  address: string;
  user: string;
  /** None for the user's `gh` login, of which git hears from `gh` itself. */
  token?: string;
}

async function signIns(): Promise<SignIn[]> {
  const all = [
    { address: githubWebBase(), user: "x-access-token", token: await getGitHubToken() },
    { address: `${controlPlaneBase()}/v1/core/git`, user: "tarnwick", token: controlPlaneToken() },
  ];
  const own = all.filter((one): one is Required<SignIn> => Boolean(one.token));
  const usesGh = !all[0]?.token && (await getGhCliToken());
  return usesGh ? [...own, { address: githubWebBase(), user: "" }] : own;
}

function leadsTo(address: string, place: string): boolean {
  const [url, base] = [URL.parse(address), URL.parse(place)];
  if (!url || !base || url.origin !== base.origin) return false;
  return `${url.pathname}/`.startsWith(`${base.pathname.replace(/\/$/, "")}/`);
}

/** A control plane on this computer goes to another port when its own is taken, and its repositories with it. */
const LOCAL_CORE = /^http:\/\/(?:127\.0\.0\.1|localhost):\d+\/v1\/core\/git\//;

/** What to read in place of what, as git's own settings say it, for addresses that lead to an earlier port. */
function movedAddresses(addresses: readonly string[]): [name: string, quotedValue: string][] {
  const now = `${controlPlaneBase()}/v1/core/git/`;
  const former = addresses.flatMap((url) => LOCAL_CORE.exec(url)?.[0] ?? []).filter((place) => place !== now);
  return LOCAL_CORE.test(now)
    ? [...new Set(former)].map((place) => [`url.${now}.insteadOf`, quoteShellArg(place)])
    : [];
}

/**
 * Where a command in the folder may lead: its remotes, as git understands them, and its submodules. `condition`: shell
 * text that fails where it leads nowhere.
 */
async function addressesIn(root: string, condition: string): Promise<string[]> {
  const list = "git remote -v; git config --file .gitmodules --get-regexp '[.]url$'; :";
  return ((await runQuery(`{ ${condition}; } >/dev/null || exit 0; ${list}`, root)) ?? "").split(/\s+/);
}

/**
 * Hooks run without what was added for git alone. Git's storage for large files sends them from a hook with the same
 * sign-in. So it is called before, wherever it has kept files: the hook may start other programs as well, and may be
 * one of a tool that calls the storage from elsewhere.
 */
const HOOK = `#!/bin/sh
hook=$(GIT_CONFIG_COUNT=$TARNWICK_OTHER_SETTINGS git rev-parse --git-path hooks)/$(basename "$0")
[ -x "$hook" ] || exit 0
if [ "\${0##*/}" = pre-push ] && [ -d "$(git rev-parse --git-common-dir)/lfs" ] && command -v git-lfs >/dev/null; then
  refs=$(mktemp) && cat >"$refs" || exit 1
  git lfs pre-push "$@" <"$refs" || { rm -f "$refs"; exit 1; }
  exec <"$refs"
  rm -f "$refs"
  export GIT_LFS_SKIP_PUSH=1
fi
while [ "$GIT_CONFIG_COUNT" -gt "$TARNWICK_OTHER_SETTINGS" ]; do
  GIT_CONFIG_COUNT=$((GIT_CONFIG_COUNT - 1))
  unset "GIT_CONFIG_KEY_$GIT_CONFIG_COUNT" "GIT_CONFIG_VALUE_$GIT_CONFIG_COUNT"
done
unset TARNWICK_SIGN_IN_0 TARNWICK_SIGN_IN_1 TARNWICK_OTHER_SETTINGS
exec "$hook" "$@"
`;
/** In the folder "$own_hooks", which goes with the script. */
const PLACE_HOOK = `trap 'rm -rf "$own_hooks"' EXIT
printf %s ${quoteShellArg(HOOK)} >"$own_hooks/.hook" && chmod +x "$own_hooks/.hook"`;
const SHIELD_HOOKS = `records=$(git rev-parse --absolute-git-dir)
# Of commands that were killed.
find "$records" -maxdepth 1 -name 'tarnwick-hooks-*' -mtime +0 -exec rm -rf {} + 2>/dev/null
own_hooks=$(mktemp -d "$records/tarnwick-hooks-XXXXXX") || exit 1
${PLACE_HOOK}
hooks=$(cd "$(git rev-parse --show-toplevel)" && cd "$(git rev-parse --git-path hooks)" 2>/dev/null && pwd)
for hook in "\${hooks:-$records/hooks}"/* "$records"/modules/*/hooks/*; do
  case $hook in *.sample) ;; *) if [ -x "$hook" ]; then ln -sf .hook "$own_hooks/\${hook##*/}"; fi ;; esac
done
`;

/** A clone runs these as well, of the user's template or settings. */
const SHIELD_NEW_HOOKS = `own_hooks=$(mktemp -d) || exit 1
${PLACE_HOOK}
for hook in post-checkout post-index-change reference-transaction; do ln -s .hook "$own_hooks/$hook"; done
`;
const OWN_HOOKS: [string, string] = ["core.hooksPath", '"$own_hooks"'];

/** For all that follows in the script. The environment may hold settings already. */
const withSettings = (settings: [name: string, quotedValue: string][]): string => `
export TARNWICK_OTHER_SETTINGS="\${GIT_CONFIG_COUNT:-0}" GIT_CONFIG_COUNT="\${GIT_CONFIG_COUNT:-0}"
add_setting() {
  export "GIT_CONFIG_KEY_$GIT_CONFIG_COUNT=$1" "GIT_CONFIG_VALUE_$GIT_CONFIG_COUNT=$2"
  GIT_CONFIG_COUNT=$((GIT_CONFIG_COUNT + 1))
}
${settings.map(([name, value]) => `add_setting ${quoteShellArg(name)} ${value}\n`).join("")}`;

/**
 * Put in front of a script in a subshell, which may take hooks out of the folder "$own_hooks": `ln -s .hook` brings one
 * back. The others run as ever.
 */
export const HOOKS_FROM_OWN_FOLDER = SHIELD_HOOKS + withSettings([OWN_HOOKS]);

/** Comes after the user's own helpers, and keeps nothing. */
const GH_HELPER = `!f() { if [ "$1" = get ]; then gh auth git-credential get; fi; }; f`;

/**
 * Git asks for them by the address that it has come to. A header would go along to wherever a server sends it on.
 * They stand in variables, since every user of the computer can read a helper's text.
 */
function withSignIns(signIns: readonly SignIn[], more: [string, string][] = []): string {
  const tokens = signIns.map(({ token }, index) =>
    token ? `export TARNWICK_SIGN_IN_${index}=${quoteShellArg(token)}; ` : "",
  );
  const helpers = signIns.flatMap(({ address, user, token }, index): [string, string][] => {
    if (!token) return [[`credential.${address}.helper`, quoteShellArg(GH_HELPER)]];
    const answer = `echo username=${user}; echo "password=$TARNWICK_SIGN_IN_${index}"`;
    const helper = `!f() { if [ "$1" = get ]; then ${answer}; fi; }; f`;
    const name = `credential.${address}.helper`;
    // The first one leaves out the user's own, which would answer before it and keep the token.
    return [
      [name, "''"],
      [name, quoteShellArg(helper)],
    ];
  });
  return tokens.join("") + withSettings([...more, ...helpers]);
}

/** Hooks have to be kept only from tokens. */
function giveTo(fitting: readonly SignIn[], shield: string, more: [string, string][] = []): string {
  if (fitting.some(({ token }) => token)) return shield + withSignIns(fitting, [OWN_HOOKS, ...more]);
  return fitting.length > 0 ? withSignIns(fitting) : "";
}

/** Put in front of a command that clones the address into a folder that the user has chosen. */
export async function cloneAccess(url: string, parent: string): Promise<string> {
  const fitting = hostOfFolder(parent)
    ? []
    : (await signIns()).filter(({ address }) => leadsTo(url, address));
  return KNOW_NEW_HOSTS + giveTo(fitting, SHIELD_NEW_HOOKS);
}

/** The sign-ins that belong to a remote of the folder. None ever goes to another computer. */
async function signInsFor(folder: string, condition = ":") {
  const all = hostOfFolder(folder) ? [] : await signIns();
  const addresses = all.length > 0 ? await addressesIn(folder, condition) : [];
  const moved = movedAddresses(addresses);
  const places = moved.length > 0 ? [...addresses, `${controlPlaneBase()}/v1/core/git/`] : addresses;
  return { fitting: all.filter(({ address }) => places.some((url) => leadsTo(url, address))), moved };
}

async function accessFor(folder: string, condition?: string): Promise<string> {
  if (!mayUseSignIns(folder)) return giveTo([], SHIELD_HOOKS);
  const { fitting, moved } = await signInsFor(folder, condition);
  return giveTo(fitting, SHIELD_HOOKS, moved);
}

/**
 * Put in front of a git command that talks to the remotes of a repository. For this script alone, git sends the
 * GitHub token to the connected GitHub host and the account's token to the repositories of the control plane, where
 * one of them is a remote. To all others, on other computers and in folders that the user doesn't trust, it goes with
 * the user's own credentials.
 */
export const remoteAccess = async (root?: string): Promise<string> =>
  KNOW_NEW_HOSTS + (await accessFor(root || getWorkspaceRoot()));

const LOADS_LATER = `[ -d "$(git rev-parse --git-common-dir)/lfs" ] || git config --get-regexp '^remote[.].*[.]promisor$'`;

/**
 * The same for a command that changes files: large ones, and what a partial clone lacks, git loads only when it writes
 * them.
 */
export const fileAccess = (root?: string): Promise<string> =>
  accessFor(root || getWorkspaceRoot(), LOADS_LATER);
