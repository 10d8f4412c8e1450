/** The model server as whoever runs this control plane chooses it in the application. */
import { HTTPException } from "hono/http-exception";
import type { Price } from "../../src/lib/modelChat/usage.ts";
import type { ModelServerChoice } from "../../src/lib/models/records.ts";
import { isInside } from "../../system/wayOut.ts";
import { isLocalName, type Settings } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { changeModelsFile, type KeptKeys } from "./keptKeys.ts";
import { requestModelEvents } from "./modelEvents.ts";
import { httpModelServer, type ModelServer } from "./modelServer.ts";

/** A local model may have to be loaded first. */
const TRY_MS = 60_000;
const MOST_TRIED = 6;
/** Among more than these, the first one is hardly what somebody wants to work with. */
const MOST_UNCHOSEN = 20;

/** "api.example.com" is as good as its whole address, and "http//" is a slip. */
export function addressOf(typed: string): string {
  const text = typed.trim().replace(/^(https?):?\/+/i, "$1://");
  if (!text) return "";
  const isWhole = /^https?:/i.test(text);
  const plain = URL.parse(isWhole ? text : `http://${text}`);
  // Servers in the house rarely have a certificate.
  const isNear = plain && (isLocalName(plain.hostname) || isInside(plain));
  const url = isWhole || isNear ? plain : URL.parse(`https://${text}`);
  if (!url) throw failure(400, `“${text}” is no address. One looks like https://api.example.com/v1.`);
  return url.href.replace(/\/$/, "");
}

/** A key goes only to the server that it was set for. */
export const keyFor = (stored: { url: string; key: string }, url: string, key: string | undefined) =>
  key ?? (URL.parse(stored.url)?.origin === URL.parse(url)?.origin ? stored.key : "");

/** Has the server say a word: a list of models alone says nothing about the key. */
export async function tryModelServer(
  settings: Settings,
  keys: KeptKeys,
  choice: ModelServerChoice,
): Promise<{ name: string; model: string; models: string[] }> {
  const url = addressOf(choice.url);
  if (!url) throw failure(400, "Enter the server's address first.");
  const key = await keys.open(keyFor(settings.models, url, choice.key));
  const server = httpModelServer({ url, key, isTried: true });
  const listed = await server.models().catch((error: unknown) => {
    // Some servers list nothing, but answer.
    if (choice.model) return [];
    throw error;
  });
  const models = listed.map(({ id }) => id);
  const candidates = choice.model ? [choice.model] : models.slice(0, MOST_TRIED);
  if (candidates.length === 0)
    throw failure(
      424,
      `${server.name} answers, but lists no model there. Check the address, name a model, or load one first.`,
    );
  const signal = AbortSignal.timeout(TRY_MS);
  for (;;) {
    const model = candidates.shift() as string;
    try {
      await sayOk(server, model, signal);
      return { name: server.name, model, models };
    } catch (error) {
      if (signal.aborted) throw failure(504, `${server.name} took too long to answer.`);
      // Lists hold all kinds of models, and say of few what they are for.
      const isAboutModel = error instanceof HTTPException && [400, 404, 422].includes(error.status);
      if (isAboutModel && choice.model && models.length > 0 && !models.includes(model))
        throw failure(404, `${server.name} has no model “${model}”, but ${shortList(models)}.`);
      if (!isAboutModel || candidates.length === 0) throw error;
    }
  }
}

const SHOWN_MODELS = 5;
const shortList = (models: readonly string[]): string =>
  models.slice(0, SHOWN_MODELS).join(", ") +
  (models.length > SHOWN_MODELS ? ` and ${models.length - SHOWN_MODELS} others` : "");

/** Asks the model to say OK. Its first word is enough: some think for minutes about it. */
async function sayOk(server: ModelServer, model: string, signal: AbortSignal): Promise<void> {
  const request = { model, messages: [{ role: "user" as const, content: "Say OK." }], stream: true };
  const options = { onCutOff() {} };
  for await (const _ of await requestModelEvents(server, request, signal, () => {}, options)) return;
}

export async function storeModelServer(
  settings: Settings,
  keys: KeptKeys,
  choice: ModelServerChoice,
): Promise<void> {
  const url = addressOf(choice.url);
  const key = url && keyFor(settings.models, url, choice.key);
  if (url && !choice.model) {
    const server = httpModelServer({ url, key: await keys.open(key) });
    const { length } = await server.models().catch(() => []);
    if (length > MOST_UNCHOSEN) {
      throw failure(
        409,
        `${server.name} has ${length} models. Press Test, then choose the one that shall answer.`,
      );
    }
  }
  const { default: _, ...others } = settings.models.map;
  const map = { ...others, ...(choice.model && { default: choice.model }) };
  await storeModelSettings(settings, { url, key: await keys.seal(key), map });
}

export async function storeModelPrice(settings: Settings, model: string, price: Price | null): Promise<void> {
  const { [model]: _, ...others } = settings.models.prices;
  await storeModelSettings(settings, { prices: { ...others, ...(price && { [model]: price }) } });
}

/** Into the settings file, beside what else stands there. */
export async function storeModelSettings(
  settings: Settings,
  models: Partial<Settings["models"]>,
): Promise<void> {
  settings.models = { ...settings.models, ...models };
  if (settings.dataFolder)
    await changeModelsFile(settings.dataFolder, async (stored) => ({ ...stored, ...models }));
}
