/** What GitHub means when it refuses something: it tells the same by status, by header or in the text alone. */
import { retryAfterMs } from "./retryAfter.ts";

export type GithubRefusal =
  /** GitHub has trouble, or doesn't answer. What was asked for may have happened all the same. */
  | { kind: "busy" }
  /** Too many requests. `until`: in milliseconds since 1970; null where it isn't told. */
  | { kind: "limited"; until: number | null }
  /** The sign-in has ended, or there is none. */
  | { kind: "signedOut" }
  /** The organization wants its own sign-in first. `address`: "" where it isn't told. */
  | { kind: "sso"; address: string }
  /** The branch has rules: mostly it takes changes by pull request only. */
  | { kind: "protected" }
  | { kind: "noRight" }
  | { kind: "notThere" }
  | { kind: "other" };

interface Refused {
  /** 0: none is known. */
  status: number;
  header?(name: string): string | null | undefined;
  /** The whole answer, or what a program says of it. */
  text: string;
}

const SSO_PAGE = /https?:\/\/\S+\/sso\b[^\s"\\]*/;
const LIMITED = /rate limit|abuse detection|RATE_LIMIT/i;
const BUSY =
  /something went wrong while executing your query|may be the result of a timeout|error connecting to|timeout trying to|timed out|i\/o timeout|TLS handshake timeout|connection (?:refused|reset)|no such host|could not resolve host|(?:: |unexpected )EOF\b|invalid character '<'|": (?:bad gateway|service unavailable|gateway time-?out)\b/i;
const SIGNED_OUT = /bad credentials|requires authentication|gh auth login|token in \S+ is invalid/i;
const PROTECTED = /rule violations|protected[ -]branch|changes must be made through a pull request/i;
const NO_RIGHT = /\bFORBIDDEN\b|not accessible by|correct permissions/i;
const NOT_THERE = /\bNOT_FOUND\b|could not resolve to an?\b|no commit found for/i;

/** Of an answer that is a refusal. */
export function readGithubRefusal({ status: told, header = () => null, text }: Refused): GithubRefusal {
  const status = told || statusIn(text);
  const isLimited = header("x-ratelimit-remaining") === "0" || Boolean(header("retry-after"));
  const mayBeLimit = [0, 200, 403].includes(status) && LIMITED.test(text);
  if (status === 429 || (status === 403 && isLimited) || mayBeLimit)
    return { kind: "limited", until: endOfLimit(header) };
  if (status >= 500 || BUSY.test(text)) return { kind: "busy" };
  const [, address] = /required; url=(\S+)/.exec(header("x-github-sso") ?? "") ?? [];
  if (address || /\bSAML\b/.test(text))
    return { kind: "sso", address: address ?? SSO_PAGE.exec(text)?.[0] ?? "" };
  if (status === 401 || SIGNED_OUT.test(text)) return { kind: "signedOut" };
  if (PROTECTED.test(text)) return { kind: "protected" };
  if (status === 403 || NO_RIGHT.test(text)) return { kind: "noRight" };
  if (status === 404 || NOT_THERE.test(text)) return { kind: "notThere" };
  return { kind: "other" };
}

/**
 * As the `gh` program writes it, which may also quote the title of a pull request; the last way is that of merging, closing
 * and other changes.
 */
const STATUS = /(?:^|: )HTTP (\d{3})(?::|$)|\(HTTP (\d{3})\)$|\bOK status code: (\d{3})\b/m;
const statusIn = (text: string): number => Number(STATUS.exec(text)?.slice(1).find(Boolean) ?? 0);

function endOfLimit(header: NonNullable<Refused["header"]>): number | null {
  const wait = retryAfterMs(header("retry-after"));
  if (wait) return Date.now() + wait;
  const isUsedUp = header("x-ratelimit-remaining") === "0";
  return (isUsedUp && Number(header("x-ratelimit-reset")) * 1000) || null;
}

/** The body of a refusal by GitHub's interfaces. */
export interface GithubRefusalBody {
  /** Often but "Validation Failed", where `errors` tell why. */
  message?: string;
  errors?: string | (string | { message?: string })[];
}

/** Why, in GitHub's own words. */
export function githubReason({ message, errors = [] }: GithubRefusalBody): string | undefined {
  const reasons = [errors].flat().map((error) => (typeof error === "string" ? error : error.message));
  return reasons.filter(Boolean).join("\n") || message;
}

/** Whether GitHub may answer otherwise a little later. */
export const isPassing = ({ kind }: GithubRefusal): boolean => kind === "busy" || kind === "limited";

/** Whether the refusal tells nothing of what was asked for: neither that it is there, nor that it isn't. */
export const saysNothing = (refusal: GithubRefusal): boolean =>
  isPassing(refusal) || ["signedOut", "sso", "noRight"].includes(refusal.kind);

/** What the user can do about it; null when GitHub's own words say it best. */
export function refusalInWords(refusal: GithubRefusal): string | null {
  switch (refusal.kind) {
    case "busy":
      return "GitHub has trouble at the moment. Try again in a while.";
    case "limited": {
      const { until } = refusal;
      const end = until ? ` until ${new Date(until).toLocaleTimeString()}` : " for now";
      return `GitHub's request limit is used up${end}.`;
    }
    case "sso": {
      const { address } = refusal;
      return `The organization wants you to sign in with SSO first${address ? `: ${address}` : "."}`;
    }
    default:
      return null;
  }
}
