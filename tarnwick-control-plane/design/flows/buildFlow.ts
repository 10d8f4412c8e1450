/** A flow from a sentence: the user's model names the steps, and which of them feeds which. */
import { z } from "zod";
import { FLOW_INPUT_TYPES, linkFlowNodes } from "../../../src/lib/design/flowGraph/graph.ts";
import { tidyFlowLayout } from "../../../src/lib/design/flowGraph/order.ts";
import type { FlowGraph, StudioTool } from "../../../src/lib/design/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { askForRecord } from "../../models/ask.ts";
import { writeOffer } from "../../models/offerPrompt.ts";
import { readCatalog } from "../studio/catalog.ts";

/**
 * `findProblem` enforces the rules told here about order, inputs and numbers of pictures, so the
 * two have to change together.
 */
export const FLOW_SYSTEM = `You plan workflows that make pictures and other media. A workflow is a list of steps. The type of a step is "image_input" (the user chooses a picture), "prompt" (a text that the user can change), "output" (shows what it gets), or the id of one of the tools given. "inputs" lists the ids of the steps that feed a step; steps come after those that feed them. Nothing feeds "image_input" and "prompt". A tool gets as many pictures as its "images" says, the least and the most, from "image_input" steps and other tools; its "text" says what it is to do. End with an "output" step. Say in the "note", in one sentence, when no tool can do a part of what was asked for. For example, "a cat in oil": {"name": "Cat in oil", "steps": [{"id": "a", "type": "prompt", "text": "a cat, oil painting"}, {"id": "b", "type": "generate", "inputs": ["a"]}, {"id": "c", "type": "output", "inputs": ["b"]}]}`;

export type OfferedTool = Pick<StudioTool, "id" | "label" | "summary" | "images" | "needs_text">;

export interface FlowStep {
  id: string;
  type: string;
  text?: string | undefined;
  inputs?: string[] | undefined;
}

/** Tools that a draft can't use: they fail until the user has set something, and a drafted step has only a text. */
const NEED_SETTINGS = ["outpaint", "search_replace", "recolor"];

/**
 * Reads the catalog, offers the model the tools that a draft can use, and turns its checked answer
 * into a graph. The schema is built anew in each call because the step types it allows depend on
 * that catalog.
 */
export async function buildFlow(
  services: Services,
  account: Account,
  description: string,
  signal: AbortSignal,
): Promise<{ name: string; graph: FlowGraph; note?: string | undefined }> {
  const tools = (await readCatalog(services)).tools
    .filter(({ id, mask }) => !mask && !NEED_SETTINGS.includes(id))
    .map(({ id, label, summary, images, needs_text }) => ({ id, label, summary, images, needs_text }));
  const step = z.object({
    id: z.string().regex(/^[A-Za-z0-9_-]{1,40}$/),
    type: z.enum([...FLOW_INPUT_TYPES, "output", ...tools.map(({ id }) => id)]),
    text: z.string().max(3000).optional(),
    inputs: z.array(z.string()).max(10).optional(),
  });
  const schema = z.object({
    name: z.string().trim().min(1).max(120),
    steps: z
      .array(step)
      .min(1)
      .max(20)
      .superRefine((steps, { addIssue }) => {
        // Checked as part of the schema, so steps that don't fit together make the answer invalid,
        // just as a wrong type does.
        const problem = findProblem(steps, tools);
        if (problem) addIssue(problem);
      }),
    note: z.string().max(1000).optional(),
  });
  // Name and note pass through as they are; the steps leave as a graph.
  const { steps, ...flow } = await askForRecord(services, account, {
    system: FLOW_SYSTEM,
    prompt: writeOffer(tools, description),
    schema,
    signal,
  });
  return { ...flow, graph: toGraph(steps) };
}

/** What would keep the flow from running. */
function findProblem(steps: readonly FlowStep[], tools: readonly OfferedTool[]): string | null {
  // A step is added at the end of its turn, so inputs can only be found among those before it.
  // That rules out loops and steps that feed themselves.
  const earlier = new Map<string, FlowStep>();
  for (const step of steps) {
    const { id, type, inputs = [] } = step;
    if (earlier.has(id)) return `Two steps have the id "${id}".`;
    const sources = inputs.map((input) => earlier.get(input));
    // An unknown id, a later one and the step's own all come out as undefined here.
    if (sources.includes(undefined)) return `Step "${id}" is fed by a step that doesn't come before it.`;
    if (sources.some((source) => source?.type === "output")) return `Step "${id}" is fed by an output.`;
    if (FLOW_INPUT_TYPES.includes(type) && sources.length > 0) return `Nothing can feed "${id}", a ${type}.`;
    const tool = tools.find((one) => one.id === type);
    // Prompts don't count, and a source named twice counts once, since the map returns the same
    // object for it. With "a" a prompt and "b" a picture, the inputs a, b, b make 1.
    const pictures = new Set(sources.filter((source) => source?.type !== "prompt")).size;
    // Both limits are included. Inputs and outputs are no tools, so they skip this check.
    if (tool && (pictures < tool.images[0] || pictures > tool.images[1])) {
      return `Step "${id}" gets ${pictures} pictures, but ${type} takes ${tool.images.join(" to ")}.`;
    }
    earlier.set(id, step);
  }
  return null;
}

/**
 * Nodes start at 0, 0 and get their places from `tidyFlowLayout` at the end, once the links are
 * in. The links are added one by one, each to the graph that the last one returned. For the cat in
 * the system prompt, the pairs are a to b and b to c.
 */
function toGraph(steps: readonly FlowStep[]): FlowGraph {
  // A missing or empty text leaves `data` without a `text` key.
  const nodes = steps.map(({ id, type, text }) => ({ id, type, x: 0, y: 0, data: text ? { text } : {} }));
  const links = steps.flatMap(({ id, inputs = [] }) => inputs.map((input) => [input, id] as const));
  return tidyFlowLayout(
    links.reduce<FlowGraph>((graph, [from, to]) => linkFlowNodes(graph, from, to), { nodes, edges: [] }),
  );
}
