/*
 * Composes, from a running control plane's settings and address, the lines of text that greet its
 * operator, and leaves showing them to the caller.
 */
import { needsFirstAccountCode } from "./accounts/firstAccount.ts";
import type { ControlPlane } from "./server.ts";
import { servesOneUser } from "./settings.ts";

/** What whoever starts a server by hand has to know. */
export function serverNotes({ url, services }: ControlPlane): string {
  const { settings, firstAccountCode } = services;
  // Links meant for others use the public address if there is one; "Listening" shows the server's
  // own regardless.
  const address = settings.publicUrl ?? url;
  const lines = [
    "Tarnwick's server is running.",
    `  Listening:   ${url}`,
    `  Data:        ${settings.dataFolder}`,
  ];
  if (needsFirstAccountCode(services))
    lines.push(`  Your code:   ${firstAccountCode}`, `  Begin here:  ${address}/auth/sign-up`);
  lines.push(
    servesOneUser(settings)
      ? `  Only this computer reaches it. How to let colleagues in: ${url}/docs/server`
      : `  Colleagues:  Invite them at ${address}/dashboard. Their link tells them how to go on.`,
  );
  return lines.join("\n");
}
