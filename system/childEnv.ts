/**
 * What programs get of the user's environment, whoever starts them: terminals, hooks, agents, git. Nothing that looks
 * like a secret: what they print is often read by others.
 */
import path from "node:path";

const SECRET_ENV_PATTERNS: readonly RegExp[] = [
  /TOKEN/i,
  /SECRET/i,
  /API[_-]?KEY/i,
  /PASSWORD/i,
  /PASSWD/i,
  /PRIVATE[_-]?KEY/i,
  /CREDENTIAL/i,
  /^AWS_(ACCESS_KEY_ID|SECRET_ACCESS_KEY|SESSION_TOKEN|SECURITY_TOKEN)$/i,
  /^STRIPE_/i,
  /^GH_(ENTERPRISE_)?TOKEN$/i,
  /^GITHUB_TOKEN$/i,
  /^TARNWICK_.*(TOKEN|KEY|SECRET)/i,
  /^OPENAI_/i,
  /^ANTHROPIC_/i,
  /^KIMI_/i,
  /^CSC_(LINK|KEY_PASSWORD)$/i,
  /^APPLE_(ID|APP_SPECIFIC_PASSWORD|TEAM_ID|API_KEY|API_ISSUER)$/i,
  // These open password managers.
  /^(BW|OP)_SESSION/i,
  /AUTH_CONFIG/i,
  /(_(PWD|PASS|PAT|AUTH|KEY|DSN|COOKIE)|^SSHPASS|PASSPHRASE|CONNECTION_?STRING)$/i,
];

/** Addresses and the like with a password in them, and tokens that say whose they are. */
const SECRET_VALUE =
  /:\/\/[^/\s]*:[^/\s]*@|^https?:\/\/[^/\s]+@|[?&;\s]password=|\b(gh[pousr]_|github_pat_|glpat-|xox[abeoprs]-)\w{10}/i;
/** Databases for development, which tests need. */
const AT_OWN_COMPUTER = /@(localhost|127\.0\.0\.1|\[::1\])([:/?#]|$)/i;
/** Without them programs reach nothing, and git stops where one of its settings is missing. */
const NEEDED = /^GIT_CONFIG_|_PROXY$/i;

export function isSecretVariable(name: string, value = ""): boolean {
  if (NEEDED.test(name)) return false;
  if (SECRET_ENV_PATTERNS.some((pattern) => pattern.test(name))) return true;
  return SECRET_VALUE.test(value) && !AT_OWN_COMPUTER.test(value);
}

export function withoutSecrets(env: Record<string, string | undefined>): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && !isSecretVariable(name, value)) kept[name] = value;
  }
  return kept;
}

const PLACES = /^(PATH|LD_LIBRARY_PATH|DYLD_(FALLBACK_)?LIBRARY_PATH|PYTHONPATH|PERL5LIB|NODE_PATH)$/i;
export const placesIn = (list = ""): string[] => list.split(path.delimiter);

/**
 * Keeps programs that work in a stranger's folder from finding others, or their own libraries, in it. Many people's lists
 * of places name whatever folder a program is started in: as "./node_modules/.bin", or by the empty entry that
 * "/opt/lib:$LD_LIBRARY_PATH" leaves where there was none before.
 */
export function withFixedPlaces(env: Record<string, string | undefined>): NodeJS.ProcessEnv {
  const fixed = Object.entries(env).map(([name, value]) => {
    if (!PLACES.test(name)) return [name, value];
    const places = placesIn(value).filter((place) => path.isAbsolute(place));
    return [name, places.join(path.delimiter) || undefined];
  });
  return Object.fromEntries(fixed);
}

const WAY_OUT =
  /^(\w+_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|\w+_CA_BUNDLE|PIP_CERT|NPM_CONFIG_(REGISTRY|CAFILE))$/i;

/** How programs reach the internet from here: in many companies only through a proxy, with certificates of its own. */
export const wayOutOf = (env: Record<string, string | undefined>): Record<string, string> =>
  Object.fromEntries(Object.entries(withoutSecrets(env)).filter(([name]) => WAY_OUT.test(name)));

/** For programs in a terminal of the application. */
export const redactEnv = (env: Record<string, string | undefined>) => ({
  ...withoutSecrets(env),
  TERM: "xterm-256color",
});

const OWN_COMPUTER = ["localhost", "127.0.0.1", "::1"];

/**
 * Keeps what is meant for this computer from the user's proxy, which could do nothing with it, and would read the
 * sign-ins in it. Git and Node.js ask a proxy for every address that isn't left out by name.
 */
export function withoutProxyToSelf(env: Record<string, string | undefined>): NodeJS.ProcessEnv {
  const [upper, lower] = [env.NO_PROXY, env.no_proxy];
  const extend = (names: string) =>
    names.trim() === "*"
      ? names
      : [...new Set([...names.split(","), ...OWN_COMPUTER])].filter(Boolean).join();
  return { ...env, NO_PROXY: extend(upper ?? lower ?? ""), no_proxy: extend(lower ?? upper ?? "") };
}
