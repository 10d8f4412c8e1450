/*
 * Gives a window its hold on a project: it registers roots, lists, reads, writes and watches
 * files, and runs commands. Roots and paths from requests are resolved through the shared `roots`
 * before files are read or written. Commands go two ways. Those under /commands are started by one
 * request and followed, stopped or forgotten by others, by their id. One sent to /exec is bound to
 * its own request, passes through the change recorder unless it is streamed, and may carry an
 * action name by which /exec/stop ends it.
 */
import { upgradeWebSocket } from "@hono/node-server";
import { type Context, Hono } from "hono";
import { getMimeType } from "hono/utils/mime";
import { z } from "zod";
import type { GitOrder } from "../../src/lib/gitOrders.ts";
import { isRecord } from "../../src/lib/isRecord.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import {
  type CommandResult,
  type ExecRequest,
  type FileContent,
  type FolderNews,
  MAX_FILES_AT_ONCE,
  type UserCommandEvent,
  type UserCommandRequest,
} from "../../src/lib/orchestratorApi.ts";
import type { ChangeRecorder } from "../changes/changeRecorder.ts";
import { allowInProject } from "../permissions/permissionFile.ts";
import { RequestError } from "../requestError.ts";
import { CommandRun } from "../workspace/commandRun.ts";
import { execCommand, needsNamedRoot } from "../workspace/exec.ts";
import { readFileStyle } from "../workspace/fileStyle.ts";
import { aloneWith, codingOf, listFolder, readBytes, readText, writeText } from "../workspace/files.ts";
import { watchFolder } from "../workspace/folderWatch.ts";
import { belongsTo, isPartOf } from "../workspace/gitFolders.ts";
import { noteTrusted, prepareLook } from "../workspace/gitLooks.ts";
import type { ProjectPrograms } from "../workspace/projectPrograms.ts";
import { isInside, isReallyInside, type WorkspaceRoots } from "../workspace/roots.ts";
import { runToEnd } from "../workspace/runToEnd.ts";
import { runShell } from "../workspace/shell.ts";
import { runInTerminal } from "../workspace/terminalRun.ts";
import { lacksWatches } from "../workspace/treeWatch.ts";
import { UserActions } from "../workspace/userActions.ts";
import { UserCommands } from "../workspace/userCommands.ts";
import { readBody } from "./json.ts";
import { whileConnected } from "./whileConnected.ts";

/**
 * That is 1,048,576 bytes, for each file of a /files request and not for all together. A single
 * read through /file passes no such limit.
 */
const MAX_SURVEYED_BYTES = 1024 * 1024;

const rootBody = z.object({ root: z.string() });
/**
 * `replaces` stays nullish on purpose: null and left out mean different things to writeText, so
 * null must not be folded into undefined on the way.
 */
const writeBody = z.object({
  path: z.string().min(1),
  content: z.string(),
  root: z.string().default(""),
  /** Writes only where the file still holds this; null: where there is none. */
  replaces: z.string().nullish(),
});
/**
 * One path too many refuses the whole request, before any file is read.
 */
const manyFilesBody = z.object({
  paths: z.array(z.string().min(1)).max(MAX_FILES_AT_ONCE),
  root: z.string().default(""),
});
const rulesBody = z.object({ root: z.string(), rules: z.array(z.string()) });

/**
 * Ends each value with a line break, so a reader can split the stream by lines: { code: 0 }
 * becomes {"code":0} and a break. Breaks within strings are escaped by JSON.stringify and can't
 * split a value.
 */
const encode = (value: unknown) => new TextEncoder().encode(`${JSON.stringify(value)}\n`);

/**
 * A browser sends a request once more when the connection ends before any answer: a command would run again after
 * this service has died. So nothing runs before the answer has begun. `act` may write all the time.
 */
function answerFirst(
  context: Context,
  type: string,
  act: (write: (value: unknown) => void) => Promise<void>,
): Response {
  // The highWaterMark of 0 is what holds `act` back: a stream with the default of 1 calls pull as
  // soon as it is made, and the command would start before the answer.
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>(
    {
      // Runs `act` just once: a stream doesn't pull again while an earlier pull is pending, and
      // afterwards it is closed. Should `act` reject, the body breaks off with an error instead of
      // closing.
      async pull(controller) {
        await act((value) => controller.enqueue(encode(value)));
        controller.close();
      },
    },
    { highWaterMark: 0 },
  );
  // With this header the server sends its first bytes before it asks the body for any.
  return context.body(body, 200, { "content-type": type, "transfer-encoding": "chunked" });
}

/**
 * `trusted` has no default because its absence counts: the exec route treats any string, even an
 * empty one, as given. Of `program` only its being a record is checked.
 */
const execBody: z.ZodType<ExecRequest> = z.object({
  cmd: z.string(),
  cwd: z.string().default(""),
  root: z.string().default(""),
  tty: z.boolean().default(false),
  stream: z.boolean().default(false),
  isUsers: z.boolean().default(false),
  trusted: z.string().optional(),
  runsHooks: z.boolean().default(false),
  changesFiles: z.boolean().default(false),
  keepsFiles: z.boolean().default(false),
  action: z.string().default(""),
  program: z.custom<GitOrder>(isRecord).optional(),
  textOf: z.string().optional(),
});
const stopBody = z.object({ action: z.string() });

/**
 * Media keep their type; anything else is bytes. Some media hold scripts, so the policy goes with all of them: nothing
 * ever runs under the service's address.
 */
function rawHeaders(file: string): Record<string, string> {
  // A name without a known type gives an empty string, which fits no pattern below. So a.png stays
  // image/png, while a.html and an unknown ending both go out as plain bytes.
  const type = getMimeType(file) ?? "";
  const shown = /^(image|video|audio|font)\/|^application\/pdf$/.test(type);
  return {
    "content-type": shown ? type : "application/octet-stream",
    "content-security-policy": "sandbox; default-src 'none'; style-src 'unsafe-inline'",
  };
}

/** Tells each event as it comes. The command ends with its reader. */
function followCommand(
  cmd: string,
  options: { cwd: string; tty: boolean },
  signal: AbortSignal,
  tell: (event: UserCommandEvent) => void,
): Promise<void> {
  // Settles only once the command has ended, also after an abort, so the body that answerFirst
  // writes isn't closed while the command still runs.
  return new Promise((resolve) => {
    const run = new CommandRun(cmd, options, {
      // Once the reader is gone the stream behind `tell` is closed, and writing to it would throw.
      onOutput: (stream, text) => !signal.aborted && tell({ stream, text }),
      onEnd(code) {
        if (!signal.aborted) tell({ code });
        resolve();
      },
    });
    signal.addEventListener("abort", () => run.stop(), { once: true });
    // A signal that was aborted before the listener was added doesn't fire again, so that case is
    // handled by hand.
    if (signal.aborted) run.stop();
  });
}

const commandBody: z.ZodType<UserCommandRequest> = z.object({
  cmd: z.string().min(1),
  cwd: z.string().default(""),
  root: z.string().min(1),
  source: z.string().default(""),
});

function commandRoutes(commands: UserCommands, roots: WorkspaceRoots): Hono {
  const routes = new Hono();
  routes.get("/", (context) => context.json(commands.list()));
  routes.post("/", async (context) => {
    // `cwd` is taken out because it only serves to resolve the folder; the rest, root included,
    // goes to the command list as it came.
    const { cwd, ...request } = await readBody(context, commandBody);
    return context.json(commands.start(request, roots.resolveFolder(request.root, cwd)));
  });
  routes.post("/:id/stop", (context) => {
    commands.stop(context.req.param("id"));
    return context.body(null, 204);
  });
  routes.post("/:id/forget", (context) => {
    commands.forget(context.req.param("id"));
    return context.body(null, 204);
  });
  routes.get(
    "/:id/stream",
    upgradeWebSocket((context) => {
      // Does nothing until subscribe has returned, so a socket that closes early, or whose
      // subscription failed, can still call it.
      let leave = () => {};
      return {
        onOpen(_, socket) {
          try {
            // An event with a code is the command's end, so the socket is closed normally right
            // after it is sent.
            leave = commands.subscribe(context.req.param("id") ?? "", (event) => {
              socket.send(JSON.stringify(event));
              if ("code" in event) socket.close(1000);
            });
          } catch {
            // Ended with an earlier service.
            socket.close(1000);
          }
        },
        onClose: () => leave(),
        onError: () => leave(),
      };
    }),
  );
  return routes;
}

export function workspaceRoutes(
  roots: WorkspaceRoots,
  changes: ChangeRecorder,
  projectPrograms: ProjectPrograms,
): Hono {
  const routes = new Hono();
  // Shared by /exec and /exec/stop: a stop finds its command by action name only in the same
  // instance.
  const actions = new UserActions();
  routes.route("/commands", commandRoutes(new UserCommands(), roots));

  routes.post("/roots", async (context) => {
    await roots.register((await readBody(context, rootBody)).root);
    return context.body(null, 204);
  });

  routes.get("/tree", async (context) => {
    const { root = "", path = "" } = context.req.query();
    return context.json(await listFolder(roots.resolvePath(root, path), path));
  });

  routes.get(
    "/watch",
    whileConnected(async (context, send) => {
      // Asks lacksWatches anew for each message. Where it says no, the member is left out
      // altogether, as spreading false adds nothing.
      const tell = (news: FolderNews) =>
        send(JSON.stringify({ ...news, ...(lacksWatches() && { lacksWatches: true }) } satisfies FolderNews));
      const folder = roots.resolve(context.req.query("root") ?? "");
      // Missing paths count as a change, an empty list doesn't: undefined and a length of 1 both
      // differ from 0, and only [] gives changed: false.
      const stop = await watchFolder(folder, ({ paths, ignoredFolders }) =>
        tell({ changed: paths?.length !== 0, ignoredFolders }),
      );
      // What happened before isn't known.
      tell({ changed: true, ignoredFolders: [] });
      const leave = roots.show(folder);
      // whileConnected calls this when the socket closes or fails, and also right after this setup
      // if the client left while watchFolder was still pending. Both the showing and the watching
      // have to end here, or they would outlive the client.
      return () => {
        leave();
        return stop();
      };
    }),
  );

  routes.get("/file", async (context) => {
    const { root = "", path = "" } = context.req.query();
    const file = roots.resolvePath(root, path);
    const folder = roots.resolve(root);
    // Marks a file that lies in the folder by its path but not in reality. One that is outside by
    // its path already isn't marked.
    const leadsOut = isInside(folder, file) && !isReallyInside(folder, file);
    const content = await readText(file, path);
    return context.json({ path, content, ...(leadsOut && { leads_out: true }) } satisfies FileContent);
  });

  routes.get("/style", async (context) => {
    const { root = "", path = "" } = context.req.query();
    return context.json(await readFileStyle(roots.resolvePath(root, path), roots.resolve(root)));
  });

  // For those who look through a project: what can't be read, or is too large to be read by the hundred, is left out.
  routes.post("/files", async (context) => {
    const { root, paths } = await readBody(context, manyFilesBody);
    // Resolving happens inside the async function, so a path that is refused there rejects only
    // its own entry, just as a failed read does.
    const read = await Promise.allSettled(
      paths.map(async (path) => ({
        path,
        content: await readText(roots.resolvePath(root, path), path, MAX_SURVEYED_BYTES),
      })),
    );
    // Keeps the order of the request but not its positions: if the second of three paths fails,
    // two entries remain. Callers have to match them by path, not by index.
    const files = read.flatMap((file) => (file.status === "fulfilled" ? [file.value] : []));
    return context.json(files satisfies FileContent[]);
  });

  routes.put("/file", async (context) => {
    const { root, path, content, replaces } = await readBody(context, writeBody);
    const file = roots.resolvePath(root, path);
    // Comparing with `replaces` and writing are one call within aloneWith, which goes by the
    // resolved file, so that no other write through this route comes between them.
    await aloneWith(file, () => writeText(file, content, path, replaces));
    return context.body(null, 204);
  });

  routes.post("/allowed-commands", async (context) => {
    const { root, rules } = await readBody(context, rulesBody);
    await allowInProject(roots.resolve(root), rules);
    return context.body(null, 204);
  });

  routes.get("/raw", async (context) => {
    const { root = "", path = "" } = context.req.query();
    return context.body(await readBytes(roots.resolvePath(root, path), path), 200, rawHeaders(path));
  });

  routes.get("/is-part", (context) => {
    const { root = "", above = "" } = context.req.query();
    // Without a folder in `above` the answer is false, and isPartOf isn't asked.
    return context.json(above !== "" && isPartOf(above, roots.resolve(root)));
  });

  routes.post("/exec", async (context) => {
    const request = await readBody(context, execBody);
    const { cmd, cwd, root, tty, stream, isUsers, changesFiles, keepsFiles, action, program, textOf } =
      request;
    const { trusted, runsHooks } = request;
    // What is refused with a status of its own has to be refused before answerFirst. After that
    // the answer is already a 200, and a failure can only be told in the body.
    if (root === "" && needsNamedRoot(cmd)) {
      throw new RequestError(400, "Open a folder first: this command would change files and names none.");
    }
    const folder = roots.resolveFolder(root, cwd);
    // The user is asked before: this is a second lock.
    if (action && trusted !== undefined)
      throw new RequestError(403, "Nothing is changed in a folder that the user doesn't trust.");
    const look = trusted === undefined ? null : await prepareLook(folder, belongsTo(trusted));
    // Reached with an action only if `trusted` was left out, since the check above has thrown
    // otherwise.
    if (action) noteTrusted(folder);
    const { signal } = context.req.raw;
    if (stream)
      return answerFirst(context, "application/x-ndjson", (write) =>
        followCommand(cmd, { cwd: folder, tty }, signal, write),
      );
    // The order matters: what the look sets comes last and wins over the PATH of the project's
    // programs. Parts that don't apply spread to nothing.
    const env = {
      ...(isUsers && { PATH: await projectPrograms.pathFor(folder, runsHooks) }),
      ...look?.env,
    };
    const options = { cwd: folder, keepBackground: true, isUsers, env };
    const coding = textOf ? await codingOf(roots.resolvePath(root, textOf), textOf) : undefined;
    const line = coding ? await coding.encode(cmd) : cmd;
    // Only a function so far: nothing may start until answerFirst calls for it. A run with an
    // action gets the signal that `actions` hands out, which is how /exec/stop can reach it; the
    // others go by the request's signal alone.
    const start = () =>
      action
        ? actions.run(action, signal, (stopped) => runToEnd(line, { ...options, program }, stopped))
        : execCommand(tty ? runInTerminal(cmd, folder) : runShell(line, options), signal, coding);
    // Plain commands such as "mv" keep the rights of files themselves.
    const git = { keeps: keepsFiles === true, changes: changesFiles === true && action !== "" };
    // Wraps `start` and is itself wrapped in duringUserAction below when files change, so the
    // recorder is in place before the command begins. With changesFiles but no action, `changes`
    // is false here, while the outer recording still takes place.
    const run = () => changes.duringGit(folder, git, start);
    return answerFirst(context, "application/json", async (write) => {
      const ended = changesFiles ? changes.duringUserAction(folder, run) : run();
      const failed = (error: unknown) => ({ code: 1, stdout: "", stderr: messageOf(error) });
      // The status has been sent by now, so an error becomes a result with code 1 and its message
      // in stderr.
      const result: CommandResult = await ended.catch(failed);
      write(look ? { ...result, stdout: look.tell(result.stdout) } : result);
    });
  });

  routes.post("/exec/stop", async (context) => {
    actions.stop((await readBody(context, stopBody)).action);
    return context.body(null, 204);
  });

  return routes;
}
