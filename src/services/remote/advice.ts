/** What ssh says when it can't get in, with the way in. */
import type { SshTarget } from "../ssh.ts";

type Place = Pick<SshTarget, "host" | "port">;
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
];

export function withAdvice(output: string, place: Place): string {
  const advice = ADVICE.find(([said]) => said.test(output))?.[1](place);
  return advice ? `${output}\n\n${advice}` : output;
}
