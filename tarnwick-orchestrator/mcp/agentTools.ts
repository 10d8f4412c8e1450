/*
 * Turns the tools and resources of an MCP server into tools that an agent can call. Calls pass
 * through the `McpConnection` handed in, so a tool made once goes on working when that connection
 * starts its server anew. A run first asks for permission, then sends the request, and at last
 * flattens the reply into one text and a list of pictures. Failures after the permission come out
 * as `ToolError`, except an abort, which passes on the signal's own reason. Names are cut to what
 * models accept here, and made distinct over a whole list at the end.
 */
import { createHash } from "node:crypto";
import type {
  CallToolResult,
  ReadResourceResult,
  Tool as ServerTool,
} from "@modelcontextprotocol/sdk/types.js";
import { z } from "zod";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { EventImage } from "../../src/lib/sessionEvents.ts";
import { recordChanges } from "../agent/recordChanges.ts";
import { defineTool, type Tool, ToolError, type ToolResult, toolName } from "../agent/tool.ts";
import { decodeText } from "../workspace/encodings.ts";
import type { McpConnection } from "./connection.ts";

const MAX_CHARACTERS = 40_000;
const MOST_NAMED = 10;

const plainName = (qualified: string): string => qualified.replaceAll(/[^\w-]/g, "_");

/**
 * The result has at most 64 characters: 55 of the plain name, an underscore and 8 digits of the
 * hash. The hash is taken from the qualified name before its characters are replaced, so "a.b" and
 * "a_b" get different marks.
 */
const markedName = (qualified: string): string =>
  `${plainName(qualified).slice(0, 55)}_${createHash("sha1").update(qualified).digest("hex").slice(0, 8)}`;

/** Models accept few characters in a tool's name, and not many of them. */
function modelName(qualified: string): string {
  const plain = plainName(qualified);
  return plain.length <= 64 ? plain : markedName(qualified);
}

/** "a.b" and "a_b" are the same to models, whose servers refuse a request that holds a name twice. */
export function withOwnNames(tools: readonly Tool[]): Tool[] {
  // The order of the tools decides: the first keeps its usual name, a later one of the same name
  // gets the marked one. Where that is taken as well, the tool is left out.
  const taken = new Set<string>();
  return tools.flatMap((tool) => {
    const { definition, shownName = "" } = tool;
    const name = [toolName(tool), markedName(shownName)].find((candidate) => !taken.has(candidate));
    if (!name) return [];
    taken.add(name);
    return [{ ...tool, definition: { ...definition, function: { ...definition.function, name } } }];
  });
}

/** How the pictures begin that models take, in hexadecimal digits. */
const PICTURES: [type: string, beginning: RegExp][] = [
  ["image/png", /^89504e47/],
  ["image/jpeg", /^ffd8ff/],
  ["image/gif", /^47494638/],
  ["image/webp", /^52494646.{8}57454250/],
];

/**
 * The text of a file; a picture goes to the images. What it is called doesn't count: a model's server refuses the whole
 * request for a picture of another kind. Drawings in SVG are texts.
 */
function readBytes(data: string, shown: string, images: EventImage[]): string {
  const bytes = Buffer.from(data, "base64");
  // Twelve bytes are 24 hexadecimal digits, just what the longest pattern needs: WebP has 8
  // digits, then 8 of any value, then 8 more.
  const beginning = bytes.subarray(0, 12).toString("hex");
  const [media_type] = PICTURES.find(([, pattern]) => pattern.test(beginning)) ?? [];
  if (!media_type) return decodeText(bytes) ?? `(${shown}, which can't be shown here)`;
  images.push({ media_type, data });
  return "";
}

function readPlace(place: ReadResourceResult["contents"][number], images: EventImage[]): string {
  if ("text" in place) return place.text;
  const { uri, mimeType = "a file", blob } = place;
  return readBytes(blob, `${uri}: ${mimeType}`, images);
}

function asResult(text: string, images: EventImage[]): ToolResult {
  // An empty text never goes out as it is: the agent reads that there was an image, or no output.
  return { output: text || (images.length > 0 ? "An image." : "(no output)"), images };
}

export function readResult({ content, structuredContent, isError }: CallToolResult): ToolResult {
  const images: EventImage[] = [];
  const texts = content.map((part) => {
    if (part.type === "text") return part.text;
    if (part.type === "resource") return readPlace(part.resource, images);
    if (part.type === "resource_link") return `${part.name}: ${part.uri}`;
    if (part.type === "audio") return "(a sound, which can't be given here)";
    if (part.type === "image") return readBytes(part.data, part.mimeType, images);
    return "";
  });
  // Structured content counts only where the ordinary content is empty; otherwise it would tell
  // the same twice.
  const isElsewhere = content.length === 0 && structuredContent !== undefined;
  const text = isElsewhere ? JSON.stringify(structuredContent) : texts.filter(Boolean).join("\n");
  const result = asResult(text, images);
  if (isError) throw new ToolError(result.output);
  return result;
}

/** A server's tool as agents use it. Each use needs the user's word unless everything is allowed. */
export function agentTool(server: string, tool: ServerTool, connection: McpConnection): Tool {
  const qualified = `${server}__${tool.name}`;
  return {
    definition: {
      type: "function",
      function: {
        name: modelName(qualified),
        description: `${tool.description ?? tool.title ?? tool.name} (from the MCP server ${server})`,
        parameters: tool.inputSchema,
      },
    },
    shownName: qualified,
    hide: connection.hide,
    longest: MAX_CHARACTERS,
    goesOn: true,
    access: "run",
    async run(args, context) {
      const { permissions, ask, fillForm, signal } = context;
      const title = `Run ${tool.title ?? tool.name}?`;
      // Stands outside the `try`, so that a refusal reaches the caller unchanged instead of as a
      // `ToolError`.
      await permissions.check(
        `mcp ${qualified}`,
        { title, risk: "modifies_remote", tool: qualified, args },
        ask,
      );
      try {
        const call = () =>
          connection.callTool(tool.name, args, {
            signal,
            fillForm: (message, schema) => fillForm({ server, message, schema }),
          });
        // A tool that calls itself read-only runs directly; for others `recordChanges` wraps the
        // call.
        return readResult(await (tool.annotations?.readOnlyHint ? call() : recordChanges(context, call)));
      } catch (error) {
        // An abort must come first, or a stopped run would look like a tool that failed.
        signal.throwIfAborted();
        throw error instanceof ToolError ? error : new ToolError(messageOf(error));
      }
    },
  };
}

/** Servers also hand out texts by address, and their tools answer with such addresses. */
export function resourceTool(server: string, connection: McpConnection): Tool {
  const { resources, resourceTemplates } = connection;
  const places = [
    ...resources.map(({ uri, name }) => `${uri} (${name})`),
    ...resourceTemplates.map(({ uriTemplate, name }) => `${uriTemplate} (${name})`),
  ];
  // Resources come before templates, so with ten or more resources no template is named in the
  // description.
  const named = places.slice(0, MOST_NAMED).join(", ");
  const qualified = `${server}__read_resource`;
  const tool = defineTool({
    name: modelName(qualified),
    access: "run",
    description: `Reads what the MCP server ${server} has at an address, such as ${named}`,
    parameters: z.object({ uri: z.string().describe("The address, as the server gave it") }),
    async run({ uri }, { permissions, ask, signal }) {
      const title = `Read from ${server}?`;
      const args = { uri };
      await permissions.check(`mcp ${qualified}`, { title, risk: "read_only", tool: qualified, args }, ask);
      try {
        const images: EventImage[] = [];
        const places = await connection.readResource(uri, signal);
        // Places without text, such as pictures, are dropped here, so they leave no blank lines
        // between the others.
        const texts = places.map((place) => readPlace(place, images)).filter(Boolean);
        return asResult(texts.join("\n\n"), images);
      } catch (error) {
        signal.throwIfAborted();
        throw new ToolError(messageOf(error));
      }
    },
  });
  return { ...tool, shownName: qualified, hide: connection.hide, longest: MAX_CHARACTERS };
}
