import { type FormEvent, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { BrandKit } from "../../lib/design/records.ts";
import { conflictIn } from "../../services/controlPlane/client.ts";
import { saveBrandKit } from "./client.ts";
import { parseFonts, parseHexColors } from "./kitFields.ts";

interface BrandKitFormProps {
  /** Without one, a new one. */
  kit: BrandKit | undefined;
  /** Saved or given up. */
  onDone(): void;
}

const typedOf = (kit?: BrandKit) => ({
  name: kit?.name ?? "",
  colors: kit?.colors.join(", ") ?? "",
  fonts: kit?.fonts.join(", ") ?? "",
  voice: kit?.voice ?? "",
  isDefault: kit?.is_default ?? true,
});

export function BrandKitForm({ kit, onDone }: BrandKitFormProps) {
  const { busy, error, run } = useAction();
  /** `read`: as it was when the changes began; somebody else may save meanwhile. */
  const [first] = useState({ read: kit, typed: typedOf(kit) });
  const [{ read, typed }, write] = useDraft(`brand kit ${kit?.id}`, first);
  const change = (part: Partial<typeof typed>) =>
    write(({ read, typed }) => ({ read, typed: { ...typed, ...part } }));
  const end = () => {
    write(first);
    onDone();
  };
  const { name, colors, fonts, voice, isDefault } = typed;

  const save = async (event: FormEvent) => {
    event.preventDefault();
    const fields = {
      name: name.trim(),
      colors: parseHexColors(colors),
      fonts: parseFonts(fonts),
      voice,
      is_default: isDefault,
    };
    const send = () =>
      saveBrandKit(fields, read).catch((reason) => {
        const conflict = conflictIn<BrandKit>(reason);
        if (conflict && read)
          write({ read: { ...conflict.now, id: read.id }, typed: typedOf(conflict.yours) });
        throw reason;
      });
    if (fields.name && (await run(send))) end();
  };
  return (
    <form className="suite-panel kit-form" onSubmit={(event) => void save(event)}>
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
      <CheckField checked={isDefault} onChange={(checked) => change({ isDefault: checked })}>
        Use for every image unless someone picks another
      </CheckField>
      <SuiteError text={error} />
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={busy} disabled={!name.trim()}>
          Save
        </Button>
        <Button onClick={end}>Cancel</Button>
      </div>
    </form>
  );
}
