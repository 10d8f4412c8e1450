/*
 * Loads the record of the server for images and voice and lets the user edit it. The section keeps
 * the record and mounts the form only once there is one, so the form's draft starts from loaded
 * values. The typed texts live in the draft, and the prices are parsed from them at each render. A
 * successful save hands the new record back to the section, which renews the label and the
 * placeholders, and then ends the draft.
 */
import { type FormEvent, useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import type { MediaServer } from "../../lib/models/records.ts";
import { keepAsking } from "../../services/controlPlane/keepAsking.ts";
import { fetchMediaServer, saveMediaServer } from "../../services/controlPlane/mediaServer.ts";
import { createPlace } from "../../services/places.ts";
import { isPrice, priceIn } from "./priceText.ts";
import { useServerDraft } from "./useServerDraft.ts";

const KEYWORDS =
  "image picture photo design studio speech voice dall-e flux stable diffusion tts api key price";

/** Where the pictures and voices of Design come from. */
export function MediaServerSection() {
  const [server, setServer] = useState<MediaServer | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  // What keepAsking returns becomes the effect's cleanup, and the empty dependency list starts the
  // asking once per mount. A problem replaces the description but leaves the form in place if a
  // record is already there.
  useEffect(() => keepAsking(fetchMediaServer, setServer, setProblem), []);
  return (
    <SettingsSection title="Images and Voice">
      <SettingsRow
        label={server ? sourceOf(server) : "Server for images and voice"}
        keywords={KEYWORDS}
        stacked
        description={
          problem ||
          "Any server with the OpenAI-compatible calls for images or speech. Prompts and pictures of Design go there."
        }
      >
        {server && <MediaForm server={server} onSaved={setServer} />}
      </SettingsRow>
    </SettingsSection>
  );
}

/**
 * Practice is checked first, so it wins even if the record has a name. With images ["a", "b"],
 * voice "v" and name "s" the result is "a and v at s"; without a voice it is "a at s".
 */
function sourceOf({ name, is_practice, images, voice }: MediaServer): string {
  if (is_practice) return "No image model is connected: there are practice pictures";
  if (!name) return "The server for images doesn't answer";
  return `${[images[0], voice].filter(Boolean).join(" and ")} at ${name}`;
}

/**
 * Created once for the module, so it outlives the form and is the same for each mount.
 */
const typedKey = createPlace("");

function MediaForm({ server, onSaved }: { server: MediaServer; onSaved(server: MediaServer): void }) {
  const { busy, error, run } = useAction();
  const [isSaved, setIsSaved] = useState(false);
  // The key starts empty because the form only learns from `has_key` that one is saved. A missing
  // price becomes an empty text, while a price of 0 stays "0".
  const { fields, change, end } = useServerDraft("media server", typedKey, {
    url: server.url,
    key: "",
    image_model: server.image_model,
    voice_model: server.voice_model,
    image_price: String(server.image_price ?? ""),
    voice_price: String(server.voice_price ?? ""),
  });
  // Props that tie a text field to the draft entry of that name. Any edit also takes away
  // "Saved.", which would no longer be true of what the form shows.
  const field = (name: keyof typeof fields) => ({
    value: fields[name],
    onChange: ({ target }: { target: HTMLInputElement }) => {
      change({ [name]: target.value });
      setIsSaved(false);
    },
  });
  // In practice mode the listed image model isn't offered as a placeholder, so the field falls
  // back to its general hint.
  const offered = server.is_practice ? undefined : server.images[0];
  // The same parsed values decide the error texts, whether Save is enabled and what is sent, so
  // these can't disagree.
  const prices = { image_price: priceIn(fields.image_price), voice_price: priceIn(fields.voice_price) };
  const save = async (event: FormEvent) => {
    event.preventDefault();
    // The order of the spreads matters: the parsed prices must come after the fields to replace
    // their texts. A key of nothing but spaces is passed as undefined, not as an empty key.
    const choice = { ...fields, ...prices, key: fields.key.trim() || undefined };
    // The record is handed on inside the action, so a rejected save never reaches onSaved.
    const isDone = await run(async () => onSaved(await saveMediaServer(choice)));
    setIsSaved(isDone);
    // The draft ends only after success; after a failure the typed texts stay for another try.
    if (isDone) end();
  };
  return (
    <form className="model-server is-media" onSubmit={(event) => void save(event)}>
      <TextField
        label="Address"
        placeholder="https://api.example.com/v1"
        hint="Empty: the model server above, if it makes images."
        {...field("url")}
      />
      <TextField
        label="API key"
        type="password"
        autoComplete="new-password"
        placeholder={server.has_key ? "•••••••• (saved)" : "None"}
        {...field("key")}
      />
      <TextField
        label="Image model"
        placeholder={offered ?? "What the server lists"}
        {...field("image_model")}
      />
      <TextField
        label="US dollars per image"
        inputMode="decimal"
        placeholder="Not counted"
        error={isPrice(prices.image_price) ? undefined : "Enter a number."}
        {...field("image_price")}
      />
      <TextField
        label="Voice model"
        placeholder={server.voice ?? "What the server lists"}
        {...field("voice_model")}
      />
      <TextField
        label="US dollars per million characters read"
        inputMode="decimal"
        placeholder="Not counted"
        error={isPrice(prices.voice_price) ? undefined : "Enter a number."}
        {...field("voice_price")}
      />
      <footer>
        <span className={error ? "set-problem" : ""} role={error ? "alert" : "status"}>
          {error ?? (isSaved && "Saved.")}
        </span>
        <Button
          type="submit"
          variant="primary"
          busy={busy}
          disabled={!isPrice(prices.image_price) || !isPrice(prices.voice_price)}
        >
          Save
        </Button>
      </footer>
    </form>
  );
}
