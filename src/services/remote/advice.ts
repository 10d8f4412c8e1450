/** What ssh and the host say when something is in the way, with the way on. */
import type { SshTarget } from "../ssh.ts";

type Place = Pick<SshTarget, "host" | "port">;
/**
 * The first pattern that matches decides, so the order counts: when a host's key has changed, ssh
 * also prints "Host key verification failed", and the advice for an unknown host would hide the
 * right one.
 */
const ADVICE: readonly [RegExp, (place: Place) => string][] = [
  [
    /REMOTE HOST IDENTIFICATION HAS CHANGED/,
    ({ host, port }) =>
      `The host has another key than before. If you know why, run in a terminal: ssh-keygen -R ${port ? `"[${host}]:${port}"` : host}`,
  ],
  [
    /Host key verification failed/,
    ({ host, port }) =>
      `Connect once in a terminal and confirm the host's key, also that of a host on the way: ssh ${port ? `-p ${port} ` : ""}${host}`,
  ],
  [
    /Permission denied \(/,
    () =>
      "The host takes none of your keys. One with a passphrase has to be unlocked first, in a terminal: ssh-add",
  ],
  [
    /No space left on device|Disk quota exceeded/,
    () => "The host has no room left for the server: it takes some 250 MB in ~/.tarnwick-server.",
  ],
];

/**
 * The output stays whole in front of the advice, so callers can still search it for their markers.
 * An empty one comes back empty, which lets them fall back on words of their own.
 */
export function withAdvice(output: string, place: Place): string {
  const advice = ADVICE.find(([said]) => said.test(output))?.[1](place);
  return advice ? `${output}\n\n${advice}` : output;
}
