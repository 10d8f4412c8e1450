/** Gathers the calls of an answer from their pieces, however a server numbers them. */
import { type Members, mergeMembers } from "./members.ts";
import { RecordEnd } from "./recordEnd.ts";

export interface ToolCall {
  id: string;
  type: "function";
  function: { name: string; arguments: string };
}

interface Piece extends Members {
  index?: number | null;
  id?: string | null;
  function?: (Members & { name?: string | null; arguments?: unknown }) | null;
}

interface Call {
  index: number | null;
  id: string;
  name: string;
  arguments: string;
  end: RecordEnd;
  /** Each piece tells them from the beginning. */
  growsWhole: boolean;
  /** What else the server said of it, and wants back. */
  others: Members;
  functionOthers: Members;
}

export const argumentsText = (args: unknown): string =>
  typeof args === "string" ? args : args === null || args === undefined ? "" : JSON.stringify(args);

const lettersOf = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]/g, "");

/** Some leave marks of the model's own language around a name, or write it their way: "functions.read_file", "ReadFile". */
export function knownName(name: string, tools: readonly string[]): string {
  if (tools.includes(name)) return name;
  const bare = name.replace(/<\|[\s\S]*$/, "").trim();
  const last = bare.replace(/^(functions|default_api|tools?)[.:]/, "");
  const isMeant = (tool: string) => tool === bare || tool === last;
  return tools.find(isMeant) ?? tools.find((tool) => lettersOf(tool) === lettersOf(last)) ?? name;
}

export class CallGatherer {
  readonly #calls: Call[] = [];
  readonly #tools: readonly string[];

  constructor(tools: readonly string[] = []) {
    this.#tools = tools;
  }

  add({ index, id, type: _type, function: called, ...others }: Piece): void {
    const { name, arguments: args, ...functionOthers } = called ?? {};
    const piece = { index: index ?? null, id: id || "", name: name || "", arguments: argumentsText(args) };
    const call = this.#find(piece) ?? this.#begin(piece.index);
    const isRepeated = piece.id && piece.id === call.id && piece.arguments === call.arguments;
    if (isRepeated && call.end.isReached) return;
    call.id ||= piece.id;
    call.name = this.#isNamePart(call, piece) ? call.name + piece.name : call.name || piece.name;
    const isAnew = call.arguments !== "" && piece.arguments.startsWith(call.arguments);
    // Only as a value may a record begin within another.
    call.growsWhole ||= isAnew && !/[:,[]\s*$/.test(call.arguments);
    // Some begin with an empty record and then send the real one.
    if ((call.arguments === "{}" && piece.arguments) || (isAnew && call.growsWhole)) {
      call.arguments = "";
      call.end = new RecordEnd();
    }
    call.arguments += piece.arguments;
    call.end.add(piece.arguments);
    mergeMembers(call.others, others);
    mergeMembers(call.functionOthers, functionOthers);
  }

  calls(): ToolCall[] {
    const ids = new Set<string>();
    return this.#calls
      .filter(({ name }) => name)
      .map((call) => {
        const id = call.id && !ids.has(call.id) ? call.id : newCallId();
        ids.add(id);
        const named = {
          ...call.functionOthers,
          name: knownName(call.name, this.#tools),
          arguments: call.arguments,
        };
        return { ...call.others, id, type: "function" as const, function: named };
      });
  }

  /** Whether the piece goes on with the call's name: names, too, may come in pieces. */
  #isNamePart(call: Pick<Call, "name" | "arguments">, piece: Pick<Call, "name">): boolean {
    const isOpen = call.name !== "" && call.arguments === "" && !this.#tools.includes(call.name);
    return isOpen && piece.name !== "" && this.#tools.some((tool) => tool.startsWith(call.name + piece.name));
  }

  #begin(index: number | null): Call {
    const call: Call = {
      index,
      id: "",
      name: "",
      arguments: "",
      end: new RecordEnd(),
      growsWhole: false,
      others: {},
      functionOthers: {},
    };
    this.#calls.push(call);
    return call;
  }

  /** The call that a piece goes on with; none when it begins another. */
  #find(piece: Pick<Call, "index" | "id" | "name" | "arguments">): Call | undefined {
    const sameId = piece.id ? this.#calls.findLast(({ id }) => id === piece.id) : undefined;
    const call =
      piece.index === null
        ? (sameId ?? this.#calls.at(-1))
        : this.#calls.findLast(({ index }) => index === piece.index);
    if (!call?.name || !piece.name || this.#isNamePart(call, piece)) return call;
    const isOther = piece.name !== call.name || (piece.id && call.id && piece.id !== call.id);
    const isWholeAlready = call.end.isReached;
    // Some tell a call once more at the end.
    const isRepeated = !isOther && piece.id && piece.arguments === call.arguments;
    if (isWholeAlready ? isOther || (piece.arguments && !isRepeated) : isOther && !call.arguments)
      return undefined;
    return call;
  }
}

const LETTERS = "abcdefghijklmnopqrstuvwxyz0123456789";
/** Nine letters and figures: some servers take nothing else. */
export const newCallId = (): string =>
  Array.from(crypto.getRandomValues(new Uint8Array(9)), (byte) => LETTERS[byte % LETTERS.length]).join("");
