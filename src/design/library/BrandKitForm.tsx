/*
 * Edits one brand kit, or makes a new one when none is given. The fields live in a draft in which
 * colours and fonts are plain text; TYPING turns them into lists and back. A successful save and
 * Cancel both end in onDone, while a failed save leaves the form open with its error.
 */
import type { FormEvent } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useAction } from "../../app/useAction.ts";
import { type Typing, useRecordDraft } from "../../app/useDraft.ts";
import type { BrandKit } from "../../lib/design/records.ts";
import { saveBrandKit } from "./client.ts";
import { parseFonts, parseHexColors } from "./kitFields.ts";

interface BrandKitFormProps {
  /** Without one, a new one. */
  kit: BrandKit | undefined;
  /** Saved or given up. */
  onDone(): void;
}

type KitFields = Omit<BrandKit, "id">;
/**
 * What a new kit starts from; the default box is ticked from the outset.
 */
const EMPTY: KitFields = { name: "", colors: [], fonts: [], voice: "", is_default: true };
/**
 * Typed text is kept as it stands, because parsing at each key press would fight with a
 * half-written colour such as "#0B1".
 */
const TYPING: Typing<KitFields, Omit<KitFields, "colors" | "fonts"> & Record<"colors" | "fonts", string>> = {
  // The lists become one line each: ["#0B1F3A", "#F5A623"] is shown as "#0B1F3A, #F5A623".
  write: (kit) => ({ ...kit, colors: kit.colors.join(", "), fonts: kit.fonts.join(", ") }),
  // The way back, where the name is trimmed too: " Acme " becomes "Acme".
  read: (typed) => ({
    ...typed,
    name: typed.name.trim(),
    colors: parseHexColors(typed.colors),
    fonts: parseFonts(typed.fonts),
  }),
};

export function BrandKitForm({ kit, onDone }: BrandKitFormProps) {
  const { busy, error, run } = useAction();
  // Each saved kit has a draft key of its own, by id. Without a kit the key is "kit undefined",
  // which all new kits share.
  const { fields, change, save, end } = useRecordDraft(`kit ${kit?.id}`, kit ?? EMPTY, TYPING);
  const { name, colors, fonts, voice, is_default } = fields;

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // KitFields has no id, so it is put back for a kit that exists; for a new one the second
    // argument is undefined.
    const send = (typed: KitFields, read: KitFields) => saveBrandKit(typed, kit && { ...read, id: kit.id });
    // The trim matters because the field's required attribute accepts a name of nothing but
    // spaces. onDone waits for a truthy result, so the typed text stays in view when saving fails.
    if (name.trim() && (await run(() => save(send)))) onDone();
  };
  return (
    <form className="suite-panel kit-form" onSubmit={(event) => void submit(event)}>
      <h3>{kit ? "Edit brand kit" : "New brand kit"}</h3>
      <TextField
        aria-label="Name"
        placeholder="Name"
        required
        maxLength={80}
        value={name}
        onChange={({ target }) => change({ name: target.value })}
      />
      <div className="kit-colors">
        <TextField
          aria-label="Colours"
          placeholder="Colours, e.g. #0B1F3A, #F5A623"
          value={colors}
          onChange={({ target }) => change({ colors: target.value })}
        />
        {parseHexColors(colors).map((color, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same color may be given twice
          <i key={at} data-tip={color} style={{ background: color }} />
        ))}
      </div>
      <TextField
        aria-label="Fonts"
        placeholder="Fonts, e.g. Inter, Playfair Display"
        value={fonts}
        onChange={({ target }) => change({ fonts: target.value })}
      />
      <TextArea
        aria-label="Look and tone"
        rows={2}
        maxLength={2000}
        placeholder="Look and tone, e.g. clean, warm, lots of white space"
        value={voice}
        onChange={({ target }) => change({ voice: target.value })}
      />
      <CheckField checked={is_default} onChange={(checked) => change({ is_default: checked })}>
        Use for every image unless someone picks another
      </CheckField>
      <SuiteError text={error} />
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={busy} disabled={!name.trim()}>
          Save
        </Button>
        <Button
          onClick={() => {
            // The draft is ended before onDone, since the parent may take the form away in answer
            // to it.
            end();
            onDone();
          }}
        >
          Cancel
        </Button>
      </div>
    </form>
  );
}
