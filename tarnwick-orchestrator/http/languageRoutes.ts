/*
 * Passes an editor's questions about a place in a text to the language server for that language
 * and folder, and shapes the answers for the window. Nearly all POST routes go through ask, which
 * restores the text, resolves the paths, finds the server, repeats the question once if the server
 * was lost, and turns failures into statuses. The texts sent earlier are shared by all these
 * questions, so a request may build on a former one. Health, news and replace deal with the
 * servers themselves and need no text.
 */
import path from "node:path";
import { fileURLToPath } from "node:url";
import { type Context, Hono } from "hono";
import type { CompletionItem, Definition, Hover, LocationLink } from "vscode-languageserver-protocol";
import { z } from "zod";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { OfferList } from "../../src/lib/orchestratorApi.ts";
import { BusyError, type LanguageServer, type TextPlace } from "../languages/languageServer.ts";
import type { LanguageServers } from "../languages/languageServers.ts";
import { lacksProjectCompiler } from "../languages/projectCompiler.ts";
import { SentTexts } from "../languages/sentTexts.ts";
import { findMissingTool } from "../languages/serverCommands.ts";
import { SilentError } from "../languages/silence.ts";
import { RequestError } from "../requestError.ts";
import { renewLoginEnvironment } from "../workspace/loginEnvironment.ts";
import { isInside, type WorkspaceRoots } from "../workspace/roots.ts";
import { readBody } from "./json.ts";
import { whileConnected } from "./whileConnected.ts";

/**
 * Enough to pick a server. trusted is false unless the caller says otherwise, so programs from the
 * project aren't allowed by omission.
 */
const serverBody = z.object({
  lang: z.string(),
  path: z.string().min(1),
  root: z.string().default(""),
  /** Programs that were installed into the project may run. */
  trusted: z.boolean().default(false),
});

/**
 * Line and character count from zero, as in the language server protocol.
 */
const positionBody = z.object({ line: z.int().min(0), character: z.int().min(0) });
const rangeBody = z.object({ start: positionBody, end: positionBody });

/**
 * The text comes either whole or as changes to a base sent before; SentTexts makes the full text
 * of it. The members after the position serve single routes and are ignored by the others.
 */
const placeBody = serverBody.extend({
  text: z.string(),
  base: z.string().optional(),
  changes: z.array(z.tuple([z.int().min(0), z.int().min(0), z.string()])).optional(),
  line: z.int().min(0),
  character: z.int().min(0),
  /** Texts of other files that the user has changed and not saved. */
  unsaved: z.array(z.object({ path: z.string().min(1), content: z.string() })).default([]),
  new_name: z.string().optional(),
  /** The character that has just been typed, where it asks for offers by itself. */
  trigger: z.string().optional(),
  /** One of the offers, of which the rest is asked for. */
  offer: z.object({ list: z.int(), index: z.int() }).optional(),
  /** What is to be formatted, and how it is indented. */
  range: rangeBody.optional(),
  tab_size: z.int().positive().default(2),
  uses_tabs: z.boolean().default(false),
});

/**
 * The protocol allows one part or several, each a string, a piece of code with its language, or
 * marked-up content. A part with language "ts" and value "let a" becomes a fenced ts block; parts
 * are joined by an empty line.
 */
function hoverMarkdown({ contents }: Hover): string {
  const parts = Array.isArray(contents) ? contents : [contents];
  return parts
    .map((part) => {
      if (typeof part === "string") return part;
      return "language" in part ? `\`\`\`${part.language}\n${part.value}\n\`\`\`` : part.value;
    })
    .join("\n\n");
}

type More = z.infer<typeof placeBody> & { folder: string };

interface DefinitionPlace {
  /** Relative to the root; "" for the file that was asked about. */
  path: string;
  line: number;
  character: number;
}

/**
 * Brings the protocol's forms of an answer to one list: null gives an empty one, a single location
 * a list of one.
 */
function definitionPlaces(
  found: Definition | LocationLink[] | null,
  root: string,
  file: string,
): DefinitionPlace[] {
  return [found ?? []].flat().map((location) => {
    // A link also tells the range of the whole definition; the selection range is taken, which is
    // where the name itself stands.
    const [uri, range] =
      "targetUri" in location
        ? [location.targetUri, location.targetSelectionRange]
        : [location.uri, location.range];
    const target = fileURLToPath(uri);
    // With the root /p, /p/src/a.ts becomes "src/a.ts", with slashes on Windows too. A target
    // outside the root, such as a library's, keeps its absolute path.
    const relative = isInside(root, target) ? path.relative(root, target).split(path.sep).join("/") : target;
    return { path: target === file ? "" : relative, ...range.start };
  });
}

/** The window tells them apart: what hangs has to be started anew, what is busy answers later. */
const statusOf = (error: unknown) =>
  error instanceof SilentError ? 504 : error instanceof BusyError ? 503 : 502;

export function languageRoutes(servers: LanguageServers, roots: WorkspaceRoots): Hono {
  const routes = new Hono();
  // Lives as long as the routes do. After a restart it is empty, and a request that builds on an
  // earlier text is refused with 409 until the text is sent whole.
  const sentTexts = new SentTexts();

  // The common path of the questions. question gets the server, the place with its full text and
  // unsaved neighbours, and the rest of the body for what only one route needs.
  async function ask<T>(
    context: Context,
    question: (server: LanguageServer, place: TextPlace, more: More) => Promise<T>,
  ): Promise<Response> {
    const body = await readBody(context, placeBody);
    const { lang, root, path: target, trusted, unsaved, line, character } = body;
    // Read once, before the first try, so that a repeated question uses the same text and doesn't
    // apply the changes again.
    const text = sentTexts.read(body);
    if (text === undefined) throw new RequestError(409, "The text isn't known any more. Send it whole.");
    const folder = roots.resolve(root);
    const file = roots.resolvePath(root, target);
    const others = unsaved.map(({ path, content }) => [roots.resolvePath(root, path), content] as const);
    const asked = { text, line, character, file, unsaved: new Map(others) };
    // Looks the server up anew at each try, since the one from before may be gone. The flag allows
    // a single repeat: answer(true) may call answer(false), which can only return or throw.
    const answer = async (mayLoseOne: boolean): Promise<T> => {
      const server = servers.get(lang, folder, trusted, file);
      if (!server) throw new RequestError(501, `No language server for ${lang} is installed.`);
      try {
        return await server.answerOf(question(server, asked, { ...body, folder }));
      } catch (error) {
        // Only a lost server is worth a second try. An error from one that still runs is reported
        // at once, with 504 for silence, 503 for busy and 502 for the rest.
        if (mayLoseOne && (await server.isLost())) return answer(false);
        throw new RequestError(statusOf(error), `The language server failed: ${messageOf(error)}`);
      }
    };
    return context.json((await answer(true)) as object);
  }

  routes.get("/health", async (context) => {
    const { lang = "", root = "", path: target = "", trusted } = context.req.query();
    const folder = roots.resolve(root);
    const file = path.resolve(folder, target);
    const isAvailable = () => servers.isAvailable(lang, folder, trusted === "1", file);
    // A tool may have been installed since the login environment was read, so it is renewed and
    // asked once more before the answer is no.
    const available = isAvailable() || (await renewLoginEnvironment().then(isAvailable));
    // The members that are undefined vanish from the JSON. needs_trust appears only if a server is
    // missing now but would be available with trust.
    return context.json({
      available,
      needs_trust: (!available && servers.isAvailable(lang, folder, true, file)) || undefined,
      has_failed: (!available && servers.hasFailed(lang, folder, trusted === "1", file)) || undefined,
      missing_tool: findMissingTool(lang, folder, trusted === "1"),
      project_version: servers.projectVersion(lang, folder, file),
      lacks_compiler: lang === "typescript" && lacksProjectCompiler(folder, file),
    });
  });
  // The message is empty: it tells only that something has changed, and the caller has to ask for
  // the state itself.
  routes.get(
    "/news",
    whileConnected((context, send) =>
      servers.onNews(roots.resolve(context.req.query("root") ?? ""), () => send("")),
    ),
  );
  // A server with nothing to say gives null, which is passed on as it is.
  routes.post("/hover", (context) =>
    ask(context, async (server, place) => {
      const hover = await server.hover(place);
      return hover && { contents: hoverMarkdown(hover) };
    }),
  );
  // With an offer, the rest of that one is fetched by its list and index; without, a new list is
  // made for the place.
  routes.post("/offers", (context) =>
    ask<CompletionItem | OfferList | null>(context, (server, place, { offer, trigger }) =>
      offer ? server.wholeOffer(offer.list, offer.index) : server.offers(place, trigger),
    ),
  );
  routes.post("/parameters", (context) => ask(context, (server, place) => server.parameters(place)));
  // Without a range nothing is asked of the server and the answer is null.
  routes.post("/format", (context) =>
    ask(context, async (server, place, { range, tab_size, uses_tabs }) => {
      const options = { tabSize: tab_size, insertSpaces: !uses_tabs };
      return range ? server.formatRange(place, range, options) : null;
    }),
  );
  routes.post("/definition", (context) =>
    ask(context, async (server, place, { folder }) =>
      definitionPlaces(await server.definition(place), folder, place.file),
    ),
  );
  routes.post("/diagnostics", (context) => ask(context, (server, place) => server.diagnostics(place)));
  routes.post("/rename", (context) =>
    ask(context, (server, place, { new_name = "" }) => server.rename(place, new_name)),
  );
  // A server that exists is replaced. If there is none, perhaps after failed starts, the folder is
  // cleared for another try instead.
  routes.post("/replace", async (context) => {
    const { lang, root, path: target, trusted } = await readBody(context, serverBody);
    const folder = roots.resolve(root);
    const server = servers.get(lang, folder, trusted, roots.resolvePath(root, target));
    if (server) servers.replace(server);
    else servers.tryAgain(folder);
    return context.json({});
  });
  routes.post("/imports", (context) => ask(context, (server, place) => server.missingImports(place)));
  return routes;
}
