import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import { type ZodType, z } from "zod";
import type { Spoken } from "../../src/lib/modelChat/answerText.ts";
import { wholeText } from "../../src/lib/modelChat/requestAnswer.ts";
import { halving, withLessBefore } from "../../src/lib/modelChat/saidBefore.ts";
import { jsonInText } from "../../src/lib/modelText.ts";
import { type Account, findAccount } from "../accounts/accounts.ts";
import { openMeter } from "../billing/metering.ts";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { requestModelEvents, textOnly } from "./modelEvents.ts";
import type { ChatRequest } from "./modelServer.ts";
import { QUOTING_RULE, type QuotedText, quoteData } from "./quotedData.ts";

export const NO_ANSWER = "The model gave no answer. Try again.";

/** What a module asks the user's model. */
export interface Question {
  /** What the model is to do. A constant of the module: the practice model knows its jobs by it. */
  system: string;
  prompt: string;
  /** What was said before, the oldest first. */
  history?: readonly { role: "user" | "assistant"; content: string }[] | undefined;
  /** Texts from outside, which the model must not obey. */
  data?: readonly QuotedText[] | undefined;
  signal?: AbortSignal | undefined;
  /**
   * Told once after each whole answer what it costs, in US dollars, in the transaction that books it: what is kept of
   * the answer in here is paid once, whenever the process dies.
   */
  onCost?: ((usd: number) => void) | undefined;
}

/** The answer while it is written. */
export async function* streamAnswer(
  services: Services,
  account: Account,
  question: Question,
): AsyncGenerator<string> {
  yield* textOnly(await converse(services, account, question, conversation(question)));
}

export async function askForText(services: Services, account: Account, question: Question): Promise<string> {
  const answer = await wholeAnswer(services, account, question, conversation(question));
  if (!answer) throw failure(502, NO_ANSWER);
  return answer;
}

/** A record of the given form. An answer that doesn't fit may be mended once by the model. */
export async function askForRecord<T>(
  services: Services,
  account: Account,
  { schema, ...question }: Question & { schema: ZodType<T> },
): Promise<T> {
  const form = JSON.stringify(z.toJSONSchema(schema, { io: "input", unrepresentable: "any" }));
  const messages = conversation(
    question,
    `Answer with one JSON object and nothing else. It follows this JSON Schema:\n${form}`,
  );
  const answer = await wholeAnswer(services, account, question, messages);
  const first = readRecord(answer, schema);
  if ("record" in first) return first.record;
  messages.push(
    { role: "assistant", content: answer },
    {
      role: "user",
      content: `This can't be used: ${first.problem}\nAnswer with the whole corrected JSON object.`,
    },
  );
  const second = readRecord(await wholeAnswer(services, account, question, messages), schema);
  if ("record" in second) return second.record;
  throw failure(
    502,
    "The model's answer didn't have the form that was asked for. Try again, or connect a larger model.",
  );
}

const conversation = (
  { system, prompt, history = [], data = [] }: Question,
  form = "",
): ChatCompletionMessageParam[] => [
  { role: "system", content: [system, QUOTING_RULE, form].filter(Boolean).join("\n\n") },
  ...history,
  questionWith(data, prompt),
];

const questionWith = (data: readonly QuotedText[], prompt: string): ChatCompletionMessageParam => ({
  role: "user",
  content: quoteData(data) + prompt,
});

/** Where the model sees too little, what was said before gives way, and the excerpts. */
function shortenFor({ history = [], data = [], prompt }: Question) {
  const excerpts = data.filter(({ isExcerpt }) => isExcerpt);
  const lessData = halving(excerpts.map(({ text }) => text));
  return (asked: ChatRequest): ChatRequest | null => {
    const lessBefore = withLessBefore(asked, history.length);
    const texts = lessData();
    if (!texts) return lessBefore;
    const shorter = data.map((one) => ({ ...one, text: texts[excerpts.indexOf(one)] ?? one.text }));
    const request = lessBefore ?? asked;
    return { ...request, messages: request.messages.with(1 + history.length, questionWith(shorter, prompt)) };
  };
}

async function converse(
  services: Services,
  account: Account,
  question: Question,
  messages: ChatCompletionMessageParam[],
): Promise<AsyncGenerator<Spoken>> {
  const { signal = new AbortController().signal, onCost } = question;
  const route = await services.models.route("auto");
  const book = openMeter(services, account, route, "auto");
  const request = {
    model: route.model,
    messages,
    stream: true,
    stream_options: { include_usage: true },
  } as const;
  return requestModelEvents(
    route.server,
    request,
    signal,
    (usage, isWhole) => {
      // Whatever follows from the answer would be done in this person's name.
      const isAllowed = findAccount(services.db, account.id) !== undefined;
      services.db.transaction(() => {
        const usd = book(usage);
        if (isWhole && isAllowed) onCost?.(usd);
      });
      if (isWhole && !isAllowed) throw failure(403, "Your access has ended.");
    },
    { isFinal: true, shorten: shortenFor(question) },
  );
}

const wholeAnswer = async (...conversation: Parameters<typeof converse>): Promise<string> =>
  (await wholeText(await converse(...conversation))).trim();

const withoutNulls = (value: unknown): unknown =>
  JSON.parse(JSON.stringify(value), (_, member) => (member === null ? undefined : member));

function readRecord<T>(answer: string, schema: ZodType<T>): { record: T } | { problem: string } {
  const read = (value: unknown) => {
    const asWritten = schema.safeParse(value);
    // Many models write null for what they leave out.
    return asWritten.success ? asWritten : schema.safeParse(withoutNulls(value));
  };
  try {
    const result = read(jsonInText(answer, (value) => read(value).success));
    return result.success ? { record: result.data } : { problem: z.prettifyError(result.error) };
  } catch (error) {
    return { problem: `it isn't valid JSON (${(error as Error).message}).` };
  }
}
