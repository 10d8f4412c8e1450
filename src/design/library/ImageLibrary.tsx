/*
 * The library page: a form that generates images, a brand kit editor and a grid of the user's or
 * the workspace's images. Fresh images go into made and are laid over the loaded list, so they
 * show without a reload. Changes on a card run through act, which empties made once the query's
 * own act succeeds. The chosen kit feeds the request as well as the editor.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import type { Choice } from "../../app/controls/options.ts";
import { TextArea } from "../../app/controls/TextField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useAction } from "../../app/useAction.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useDraft } from "../../app/useDraft.ts";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import type { DesignAsset } from "../../lib/design/records.ts";
import { ImageCost } from "../studio/ImageCost.tsx";
import { IMAGE_COUNTS } from "../studio/tools.ts";
import { useStudioCatalog } from "../studio/useStudioCatalog.ts";
import { AssetCard } from "./AssetCard.tsx";
import { MEDIA_AT_ONCE } from "./AssetMedia.tsx";
import { BrandKitForm } from "./BrandKitForm.tsx";
import { type AssetScope, generateImages, listBrandKits, listDesignAssets } from "./client.ts";
import "./imageLibrary.css";

/**
 * Pairs of the size sent with the request and the label shown for it; the first is also the
 * initial state of size.
 */
const IMAGE_SIZES: Choice[] = [
  ["1024x1024", "Square"],
  ["1536x1024", "Landscape"],
  ["1024x1536", "Portrait"],
];

export function ImageLibrary() {
  const kits = useCloudQuery(["brand-kits"], listBrandKits);
  const studio = useStudioCatalog();
  const [scope, setScope] = useState<AssetScope>("mine");
  // The scope is part of the key, so each tab has a query of its own.
  const assets = useCloudQuery(["design-assets", scope], () => listDesignAssets(scope));
  /** Shown at once in whichever list is open, until that loads again. */
  const [made, setMade] = useState<DesignAsset[]>([]);
  const create = useAction();
  const [prompt, setPrompt] = useDraft("image prompt", "");
  const [size, setSize] = useState("1024x1024");
  const [count, setCount] = useState(1);
  /** Null: nobody has chosen yet, so the default kit counts. */
  const [chosenKit, setChosenKit] = useState<string | null>(null);
  const [isKitOpen, setIsKitOpen] = useState(false);

  const allKits = kits.data?.kits ?? [];
  // An empty string is a choice as well: ?? passes over null but keeps "", so "No brand kit" holds
  // even when a default kit exists. With chosenKit null and kit "k2" marked as default, kitId is
  // "k2".
  const kitId = chosenKit ?? allKits.find(({ is_default }) => is_default)?.id ?? "";
  // Undefined for "" and for an id that isn't in the list. The button then reads "New kit", the
  // editor opens blank, and the request carries null as its kit.
  const kit = allKits.find(({ id }) => id === kitId);
  // Counted after trimming: "  ab " has two characters and isn't enough, "cat" is. The busy check
  // keeps a second request from starting while one is under way.
  const isReady = prompt.trim().length >= 3 && !create.busy;

  const generate = (event: FormEvent) => {
    event.preventDefault();
    // The disabled button isn't relied on alone; the same condition guards the handler.
    if (!isReady) return;
    // The default kit has already been settled in kitId, so the request names a kit or null and
    // doesn't ask for the default.
    const request = { prompt: prompt.trim(), size, n: count, use_default_kit: false } as const;
    void create.run(async () => {
      const next = await generateImages({ ...request, brand_kit_id: kit?.id ?? null });
      // The newest batch comes first. The updater form adds to whatever made holds when the answer
      // arrives, not when the request was sent.
      setMade((before) => [...next, ...before]);
    });
  };
  // An image deleted from the list would come back from made, as nothing in listed would hide it
  // any more; so made is emptied after a successful change. After a failed one it stays.
  const act = async (change: () => Promise<unknown>) => {
    if (await assets.act(change)) setMade([]);
  };
  const listed = assets.data ?? [];
  // The loaded copy wins over the fresh one: made [a, b] with listed [b, c] shows a, b, c. Without
  // the filter b would appear twice, under the same key.
  const shown = [...made.filter(({ id }) => !listed.some((asset) => asset.id === id)), ...listed];
  // Counts the merged list, not just the loaded one, so fresh images take up part of what is
  // drawn.
  const [drawn, end] = useGrowingCount(shown.length, MEDIA_AT_ONCE);

  return (
    <div className="library">
      <form className="library-create" onSubmit={generate}>
        <TextArea
          aria-label="Image prompt"
          rows={3}
          maxLength={4000}
          placeholder="Describe the image — e.g. a launch banner with a snow leopard on a mountain at sunrise"
          value={prompt}
          onChange={({ target }) => setPrompt(target.value)}
        />
        <div className="library-options">
          <ChoiceField
            label="Brand kit"
            choices={[
              ["", "No brand kit"],
              ...allKits.map(
                ({ id, name, is_default }) => [id, is_default ? `${name} (default)` : name] as const,
              ),
            ]}
            value={kitId}
            onChange={setChosenKit}
          />
          {kits.data?.can_edit && (
            <Button variant="quiet" aria-expanded={isKitOpen} onClick={() => setIsKitOpen(true)}>
              {kit ? "Edit kit" : "New kit"}
            </Button>
          )}
          <ChoiceField label="Shape" choices={IMAGE_SIZES} value={size} onChange={setSize} />
          <ChoiceField
            label="How many"
            choices={IMAGE_COUNTS}
            value={String(count)}
            onChange={(next) => setCount(Number(next))}
          />
          <Button type="submit" variant="primary" icon="sparkles" busy={create.busy} disabled={!isReady}>
            {create.busy ? "Creating…" : "Create"}
          </Button>
        </div>
        {studio.data && <ImageCost models={studio.data.image_models} />}
      </form>
      {isKitOpen && (
        <BrandKitForm
          key={kit?.id}
          kit={kit}
          onDone={() => {
            // Runs after Cancel as well as after a save, so the reload below happens in both
            // cases.
            setIsKitOpen(false);
            // Brings new names and a changed default into the choice of kits.
            void kits.reload();
          }}
        />
      )}
      <SuiteError text={create.error ?? assets.error ?? kits.error} />
      <SuiteTabs
        label="Images of"
        tabs={[
          ["mine", "My images"],
          ["workspace", "Shared with the workspace"],
        ]}
        value={scope}
        onChange={(next) => {
          setScope(next);
          // Otherwise images made under one tab would also head the list of the other.
          setMade([]);
        }}
      />
      {shown.length > 0 && (
        <ul className="library-grid">
          {shown.slice(0, drawn).map((asset) => (
            <AssetCard key={asset.id} asset={asset} act={act} />
          ))}
        </ul>
      )}
      {drawn < shown.length && <div ref={end}>…</div>}
      {assets.data && shown.length === 0 && <EmptyState icon="palette" title="No images yet." />}
    </div>
  );
}
