/** Hosts that the user works on over SSH, and the command lines that reach them. */
import { createListeners } from "../lib/listeners.ts";
import { quoteShellArg } from "../lib/quoteShellArg.ts";

export interface SshTarget {
  user?: string;
  host: string;
  port?: number;
  /** The host as the user wrote it. */
  raw: string;
  /** The host's name on screen, for example "ada@devbox:2222". */
  label: string;
}

const requests = createListeners<SshTarget>();

/** Asks for a terminal on the host. Nothing waits for a listener that comes later. */
export const requestSshTerminal = requests.notify;
export const onSshTerminalRequest = requests.add;

/** Null for what can't be a host, and for names that ssh would read as an option: options can run commands here. */
export function parseSshTarget(text: string): SshTarget | null {
  const raw = text.trim();
  const address = raw.replace(/^ssh:\/\//i, "");
  const at = address.lastIndexOf("@");
  const user = at > 0 ? address.slice(0, at) : undefined;
  const place = address.slice(at + 1);
  const colon = place.lastIndexOf(":");
  const number = colon < 0 ? 0 : Number(place.slice(colon + 1));
  const port = Number.isInteger(number) && number > 0 && number < 65_536 ? number : undefined;
  const host = (port ? place.slice(0, colon) : place).trim();
  if (!host || /\s/.test(host) || host.startsWith("-") || address.startsWith("-")) return null;
  const label = `${user ? `${user}@` : ""}${host}${port && port !== 22 ? `:${port}` : ""}`;
  return { ...(user && { user }), host, ...(port && { port }), raw, label };
}

/** ssh would read a name that begins with "-" as an option. */
function destinationOf({ user, host }: SshTarget): string {
  const destination = user ? `${user}@${host}` : host;
  if (!host || host.startsWith("-") || destination.startsWith("-"))
    throw new Error(`“${destination}” is no usable host name.`);
  return destination;
}

interface SshOptions {
  /** How long to wait for the host. Default: 12. */
  seconds?: number;
  /** Further options of ssh. */
  options?: readonly string[];
  /** The user's own command: it may bring their keys and screen along, where their settings say so. */
  isUsers?: boolean;
}

/** Arguments that lead to the host, without those for what to do there. */
function sshArgs(target: SshTarget, { seconds = 12, options = [], isUsers = false }: SshOptions): string[] {
  const own = isUsers ? [] : ["-a", "-x"];
  const connect = ["-o", "StrictHostKeyChecking=accept-new", "-o", `ConnectTimeout=${seconds}`];
  const port = target.port ? ["-p", String(target.port)] : [];
  return [...own, ...options, ...connect, ...port, destinationOf(target)];
}

/** A line that was cut while the computer slept would otherwise look alive for a quarter of an hour. */
export const NOTICE_CUT_LINE = ["-o", "ServerAliveInterval=10", "-o", "ServerAliveCountMax=3"];

/** Arguments of ssh for a terminal in which the user works; default: with the login shell. */
export const sshTerminalArgs = (target: SshTarget, command?: string): string[] => [
  ...sshArgs(target, { options: ["-tt", ...NOTICE_CUT_LINE], isUsers: true }),
  ...(command ? ["--", command] : []),
];

/** Arguments of ssh that never ask anything. */
export const sshBatchArgs = (target: SshTarget, { options = [], ...rest }: SshOptions = {}): string[] =>
  sshArgs(target, { ...rest, options: ["-o", "BatchMode=yes", ...options] });

/** A shell line that runs one command on the host, without any question. */
export const sshWrapCommand = (target: SshTarget, command: string, options?: SshOptions): string =>
  `${["ssh", ...sshBatchArgs(target, options)].map(quoteShellArg).join(" ")} -- ${quoteShellArg(command)}`;
