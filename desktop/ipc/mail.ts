/*
 * Passes the UI's mail requests to a mail service that is loaded and created at the first of them.
 * Handlers share that one service, and closeMail reaches it through the module's own variable when
 * the connections are to be ended.
 */
import { handle } from "../bridge.ts";
import type { Mail } from "../mail/mail.ts";
import type { Platform } from "../platform/types.ts";

/**
 * Stays null until mail is first used, so closing doesn't load the libraries just to log out of
 * nothing.
 */
let opened: Promise<Mail> | null = null;

export function registerMailIpc(platform: Platform): void {
  const { ipc } = platform;
  let service: Promise<Mail> | null = null;
  // The mail libraries are large, and most starts of the application don't need them at once.
  const mail = () => {
    // Keeps the promise, not the finished service, so requests that arrive during loading wait for
    // the same one and no second service is created.
    service ??= import("../mail/mail.ts").then(({ createMail }) =>
      createMail(platform.app.folder("userData"), platform.safeStorage),
    );
    opened = service;
    return service;
  };

  handle(ipc, "mail:accounts", async () => (await mail()).accounts());
  handle(ipc, "mail:add", async (_event, input) => (await mail()).add(input));
  handle(ipc, "mail:list", async (_event, request) => (await mail()).list(request));
  handle(ipc, "mail:read", async (_event, request) => (await mail()).read(request));
  handle(ipc, "mail:password", async (_event, request) => {
    await (await mail()).renewPassword(request);
    return true as const;
  });
  handle(ipc, "mail:remove", async (_event, id) => {
    await (await mail()).remove(id);
    return true as const;
  });
  handle(ipc, "mail:flags", async (_event, request) => {
    await (await mail()).flags(request);
    return true as const;
  });
  handle(ipc, "mail:archive", async (_event, request) => {
    await (await mail()).archive(request);
    return true as const;
  });
  handle(ipc, "mail:send", async (_event, request) => {
    return (await mail()).send(request);
  });
}

/** Logs out of every server. */
export async function closeMail(): Promise<void> {
  // Waits for a service that is still loading, then closes it.
  await (await opened)?.close();
}
