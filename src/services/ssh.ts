/** Hosts that the user works on over SSH, and the command lines that reach them. */
import { createListeners } from "../lib/listeners.ts";
import { quoteShellArg } from "./git/run.ts";

export interface SshTarget {
  user?: string;
  host: string;
  port?: number;
  /** As the user knows it, for example "ada@devbox:2222". */
  label: string;
}

const requests = createListeners<SshTarget>();

/** Asks for a terminal on the host. Nothing waits for a listener that comes later. */
export const requestSshTerminal = requests.notify;
export const onSshTerminalRequest = requests.add;

/** ssh would read a name that begins with "-" as an option, and options can run commands here. */
function destinationOf({ user, host }: SshTarget): string {
  const destination = user ? `${user}@${host}` : host;
  if (!host || host.startsWith("-") || destination.startsWith("-"))
    throw new Error(`“${destination}” is no usable host name.`);
  return destination;
}

const CONNECT_OPTIONS = ["-o", "StrictHostKeyChecking=accept-new", "-o", "ConnectTimeout=12"];
const portOptions = ({ port }: SshTarget) => (port && port !== 22 ? ["-p", String(port)] : []);

/** Arguments of ssh for a terminal in which the user works. */
export const sshTerminalArgs = (target: SshTarget): string[] => [
  "-tt",
  ...CONNECT_OPTIONS,
  ...portOptions(target),
  destinationOf(target),
];

/** A shell line that runs one command on the host, without any question. */
export const sshWrapCommand = (target: SshTarget, command: string): string =>
  [
    "ssh -o BatchMode=yes",
    ...CONNECT_OPTIONS,
    ...portOptions(target),
    quoteShellArg(destinationOf(target)),
    "--",
    quoteShellArg(command),
  ].join(" ");
