/*
 * Matches what a step wants done with the tools a request offers, whatever they and their
 * parameters are called. Offered tools are reduced to a name and a schema; one is picked by a
 * table of known names, and its arguments are then built by walking its schema. Each declared
 * parameter is looked up among the step's facts, directly or through a table of synonyms, and
 * shaped to the declared type. Filling, converting and standing in call one another, so nested
 * lists and records are handled the same way.
 */
import type { ChatCompletionTool } from "openai/resources/chat/completions";
import { isRecord } from "../../src/lib/isRecord.ts";

interface Schema {
  type?: string | string[];
  properties?: Record<string, Schema>;
  required?: string[];
  items?: Schema;
  enum?: unknown[];
  anyOf?: Schema[];
}

export interface Tool {
  name: string;
  schema: Schema;
}

/** What a step wants done, by the names under which tools usually offer it, the best first. */
const TOOL_NAMES = {
  read: ["read_file", "view_file", "open_file", "read"],
  write: ["write_file", "create_file", "write"],
  edit: ["edit_file", "str_replace", "replace_in_file", "edit"],
  list: ["list_dir", "list_directory", "list_files", "ls"],
  search: ["grep", "search_files", "search", "grep_search"],
  run: ["shell", "run_command", "bash", "exec", "terminal"],
  todos: ["todos", "todo_write", "update_plan"],
  ask: ["ask_user", "ask_question", "ask_questions", "ask", "question", "questions"],
  changes: ["read_changes", "git_diff"],
  remember: ["memory", "remember", "save_memory"],
} as const;
/**
 * Taken from the table's keys, so a new kind of use is added there and nowhere else.
 */
export type ToolUse = keyof typeof TOOL_NAMES;

/** Parameter names with the same meaning. */
const MEANINGS: Record<string, readonly string[]> = {
  path: ["path", "file_path", "file", "filename", "dir", "directory", "target"],
  content: ["content", "contents", "file_text", "text"],
  from: ["old_string", "old_str", "old_text", "old", "search", "find", "from"],
  to: ["new_string", "new_str", "new_text", "new", "replace", "replacement", "to"],
  command: ["command", "cmd", "script"],
  pattern: ["pattern", "query", "regex", "q"],
  question: ["question", "prompt", "text", "message"],
  options: ["options", "choices", "answers"],
  label: ["label", "title", "text", "name", "value"],
  items: ["items", "todos", "tasks", "steps", "plan"],
  title: ["title", "text", "content", "task", "step", "label"],
  status: ["status", "state"],
  description: ["description", "reason", "explanation", "why"],
};

export type Facts = Record<string, unknown>;

/**
 * Tools of another type than function are dropped. A function without parameters gets an empty
 * schema, and so later an empty set of arguments.
 */
export function readTools(tools: readonly ChatCompletionTool[] | undefined): Tool[] {
  return (tools ?? []).flatMap((tool) =>
    tool.type === "function"
      ? [{ name: tool.function.name, schema: (tool.function.parameters ?? {}) as Schema }]
      : [],
  );
}

export function findTool(tools: readonly Tool[], use: ToolUse): Tool | undefined {
  // The order of the table decides, not that of the request: if both “bash” and “shell” are
  // offered, “shell” is taken.
  return TOOL_NAMES[use].map((name) => tools.find((tool) => tool.name === name)).find(Boolean);
}

/** Arguments in the form that the tool declares, made of what the step knows. */
export const fillArguments = (schema: Schema, facts: Facts) => fill(schema, facts) as Record<string, unknown>;

function fill(schema: Schema, facts: Facts): unknown {
  const entries = Object.entries(schema.properties ?? {}).flatMap(([name, property]) => {
    const fact = findFact(name, facts);
    if (fact !== undefined) return [[name, convert(property, fact)]];
    return schema.required?.includes(name) ? [[name, standIn(property, facts)]] : [];
  });
  return Object.fromEntries(entries);
}

function findFact(name: string, facts: Facts): unknown {
  // The exact name wins over synonyms. After that the first fact in the step's own order counts,
  // which matters for “text”, as it stands for several meanings. With path and content known,
  // “file_text” gets the content.
  if (name in facts) return facts[name];
  const meaning = Object.keys(facts).find((fact) => MEANINGS[fact]?.includes(name));
  return meaning && facts[meaning];
}

const typeOf = (schema: Schema) => (Array.isArray(schema.type) ? schema.type[0] : schema.type);

function convert(schema: Schema, value: unknown): unknown {
  // Lists are converted item by item, each against the schema for items.
  if (Array.isArray(value) && schema.items) return value.map((item) => convert(schema.items as Schema, item));
  if (!isRecord(value)) return value;
  // Where the tool wants a plain value, a record gives its first one: a label “Blue” becomes the
  // string “Blue”. The order of keys in a step's records therefore matters.
  return typeOf(schema) === "object" || schema.properties ? fill(schema, value) : Object.values(value)[0];
}

/** A required parameter that no fact names: often a list or record around the facts. */
function standIn(schema: Schema, facts: Facts): unknown {
  switch (typeOf(schema)) {
    case "array":
      // The facts become the single item of the list. A tool that requires “questions” as a list
      // of records thus gets one record, with the question and its options filled in.
      return schema.items ? [convert(schema.items, facts)] : [];
    case "object":
      return fill(schema, facts);
    case "boolean":
      return false;
    case "number":
    case "integer":
      return 0;
    default:
      // The first permitted value is used if there is a fixed choice, otherwise an empty string.
      return schema.enum?.[0] ?? "";
  }
}
