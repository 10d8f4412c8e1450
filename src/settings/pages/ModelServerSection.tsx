/*
 * Loads the record of the server that answers prompts and lets the user edit, test and save it.
 * The section holds the record and shows the form once it is there; the form keeps its unsaved
 * texts in a draft. Testing tries the typed values and fills the list of models without saving
 * anything. Saving stores them first, then renews the app's model catalog and finally tries the
 * saved server, so its message tells both whether it is saved and whether it works.
 */
import { type FormEvent, useEffect, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { ModelServer } from "../../lib/models/records.ts";
import { keepAsking } from "../../services/controlPlane/keepAsking.ts";
import {
  fetchModelServer,
  saveModelServer,
  testModelServer,
} from "../../services/controlPlane/modelServer.ts";
import { fetchModels } from "../../services/controlPlane/models.ts";
import { ingestRemoteModelCatalog } from "../../services/models/index.ts";
import { createPlace } from "../../services/places.ts";
import { arePrices, ModelPriceFields, type PriceTexts, priceTexts, readPrice } from "./ModelPriceFields.tsx";
import { useServerDraft } from "./useServerDraft.ts";

const KEYWORDS =
  "connect model api key address url openai anthropic claude gpt gemini ollama lm studio vllm openrouter azure provider price cost budget";

/** Where the answers come from, for everything that asks a model. */
export function ModelServerSection() {
  const [server, setServer] = useState<ModelServer | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  // The asking starts once per mount, and what keepAsking returns serves as the cleanup.
  useEffect(() => keepAsking(fetchModelServer, setServer, setProblem), []);
  return (
    <SettingsSection title="Model Server">
      <SettingsRow
        label={server ? sourceOf(server) : "Model server"}
        keywords={KEYWORDS}
        stacked
        description={
          problem ||
          "Any server with an OpenAI-compatible interface: a provider's, or one of your own. Your prompts, and what agents read for them, go there."
        }
      >
        {server && <ServerForm server={server} onSaved={setServer} />}
      </SettingsRow>
    </SettingsSection>
  );
}

/**
 * Without a chosen model the first listed one is named: an empty model, models ["a", "b"] and name
 * "s" give "Prompts go to a at s". If the list is empty too, only the server's name remains.
 */
function sourceOf({ is_practice, model, models, name }: ModelServer): string {
  if (is_practice) return "No model is connected: the practice model answers";
  // Whether it answers, only a test can tell.
  const chosen = model || models[0];
  return `Prompts go to ${chosen ? `${chosen} at ${name}` : name}`;
}

interface ServerFormProps {
  server: ModelServer;
  onSaved(server: ModelServer): void;
}

/**
 * Lives as long as the module, so it isn't lost when the form unmounts.
 */
const typedKey = createPlace("");

function ServerForm({ server, onSaved }: ServerFormProps) {
  // A unique id ties the Model field to its datalist, so the suggestions keep working if another
  // element uses a similar list.
  const list = useId();
  /** No price: as saved for the model. */
  const stored = { url: server.url, key: "", model: server.model, price: null as PriceTexts | null };
  const { fields, change, end } = useServerDraft("model server", typedKey, stored);
  // A typed price belongs to the model it was typed for: editing the model name sets the price
  // back to null, so it isn't sent for another model.
  const { url, key, model, price: typedPrice } = fields;
  // Without a saved address no models are suggested at first. The same rule applies again after a
  // save.
  const [models, setModels] = useState(server.url ? server.models : []);
  // The model whose price is shown: the typed one, or else the first in the list. If there is
  // neither, the empty name finds no price and the fields stay blank.
  const answering = model.trim() || models[0] || "";
  // Typed prices win over saved ones, even when all were cleared, since the draft then holds an
  // object of empty texts and not null.
  const price = typedPrice ?? priceTexts(server.prices[answering]);
  const { busy, doing, error, run: attempt } = useAction();
  const [note, setNote] = useState("");
  // An untouched price is left out altogether, while prices that were typed and then cleared are
  // sent as null. Both buttons use this one choice.
  const choice = {
    url: url.trim(),
    key: key.trim() || undefined,
    model: model.trim(),
    ...(typedPrice && { price: readPrice(typedPrice) }),
  };

  // Testing and saving share one action, so each is disabled while the other runs, and `doing`
  // tells which button shows as busy. The old note goes first: if the work fails, no earlier
  // success is left behind.
  const run = (what: "test" | "save", work: () => Promise<string>) =>
    attempt(async () => {
      setNote("");
      setNote(await work());
    }, what);
  const test = () =>
    run("test", async () => {
      const found = await testModelServer(choice);
      setModels(found.models);
      // With several models found, the one that answered is written into the field. With just one,
      // the field stays as typed and the placeholder names it.
      if (found.models.length > 1) change({ model: found.model });
      const works = `It works: ${found.model} at ${found.name} has answered.`;
      const others = found.models.length - 1;
      // `choice` is still the one from when the test began, so the change above doesn't affect it.
      // If no model was typed and 3 were found, `others` is 2 and the message speaks of "another
      // one of 3".
      return choice.model || others < 1 ? works : `${works} You can choose another one of ${others + 1}.`;
    });
  const save = (event: FormEvent) => {
    event.preventDefault();
    void run("save", async () => {
      // A failure here skips everything below, so the draft and the typed texts stay.
      const saved = await saveModelServer(choice);
      onSaved(saved);
      setModels(saved.url ? saved.models : []);
      // The draft ends before the catalog and the test, since the values are stored by then and a
      // later failure doesn't undo that.
      end();
      ingestRemoteModelCatalog(await fetchModels());
      // Without an address there is nothing to try, so the message promises no more than the save.
      if (!saved.url) return "Saved.";
      try {
        // The model comes from the submitted choice, as ending the draft doesn't change that
        // object.
        const found = await testModelServer({ url: saved.url, model: choice.model });
        return `Saved. It works: ${found.model} at ${found.name} has answered.`;
      } catch (error) {
        // The server may be started later.
        throw new Error(`Saved, but it doesn't work yet: ${messageOf(error)}`);
      }
    });
  };
  return (
    <form className="model-server" onSubmit={save}>
      <TextField
        label="Address"
        placeholder="https://api.example.com/v1"
        hint="Empty: a server on this computer, such as Ollama, is found by itself."
        spellCheck={false}
        value={url}
        onChange={(event) => change({ url: event.target.value })}
      />
      <TextField
        label="API key"
        type="password"
        autoComplete="new-password"
        placeholder={server.has_key ? "•••••••• (saved)" : "None"}
        value={key}
        onChange={(event) => change({ key: event.target.value })}
      />
      <TextField
        label="Model"
        placeholder={models[0] ?? "The server's first"}
        list={list}
        spellCheck={false}
        value={model}
        onChange={(event) => change({ model: event.target.value, price: null })}
      />
      <datalist id={list}>
        {models.map((name) => (
          <option key={name} value={name} />
        ))}
      </datalist>
      <ModelPriceFields texts={price} onChange={(price) => change({ price })} />
      <footer>
        <span className={error ? "set-problem" : ""} role={error ? "alert" : "status"}>
          {error || note}
        </span>
        <Button busy={doing === "test"} disabled={busy || !choice.url} onClick={() => void test()}>
          Test
        </Button>
        <Button type="submit" variant="primary" busy={doing === "save"} disabled={busy || !arePrices(price)}>
          Save
        </Button>
      </footer>
    </form>
  );
}
