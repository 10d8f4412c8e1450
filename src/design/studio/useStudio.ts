/*
 * Holds the settings of the next run and derives from them, on each render, the chosen tool, its
 * options, whether the input is complete and what it would cost. Changing the tool or the inputs
 * discards the mask, since it was painted for what was there before. A run sends the settings of
 * the render it was started from, so several may be under way at once, and each adds its assets to
 * the shared results when it ends. State that overlapping runs or batched calls build on is
 * changed through updater functions, so that none overwrites another's change.
 */
import { useState } from "react";
import { useFailure } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { DesignAsset, StudioCatalog } from "../../lib/design/records.ts";
import { makeAssets } from "./client.ts";
import { defaultToolParams, estimateCost, toolOptions } from "./tools.ts";

/** What is set for the next run, what runs, and what came of it in this visit. */
export function useStudio(catalog: StudioCatalog) {
  const [toolId, setToolId] = useState("generate");
  // Kept as a draft and not as plain state, so the text outlives the component.
  const [text, setText] = useDraft("prompt of the studio", "");
  const [inputs, setInputs] = useState<DesignAsset[]>([]);
  const [mask, setMask] = useState<string | null>(null);
  /** Another number when painting starts afresh. */
  const [sheet, setSheet] = useState(0);
  const [modelId, setModelId] = useState("");
  const [aspect, setAspect] = useState("1:1");
  const [count, setCount] = useState(1);
  const [params, setParams] = useState(() => defaultToolParams("generate"));
  const [pending, setPending] = useState(0);
  const [error, setError] = useState<string | null>(null);
  const fail = useFailure(setError);
  const [results, setResults] = useState<DesignAsset[]>([]);
  /** All that were seen here, so that a result can be compared with what it was made from. */
  const [known, setKnown] = useState<ReadonlyMap<string, DesignAsset>>(new Map());

  const tool = catalog.tools.find(({ id }) => id === toolId) ?? null;
  const options = tool && toolOptions(catalog, tool, inputs.length > 0);
  // An empty `modelId`, or one that is no longer offered, falls back to the first model, which
  // then serves for the estimate.
  const model = options?.models.find(({ id }) => id === modelId) ?? options?.models[0];
  // The chosen count applies to "generate" alone; with 3 chosen, another tool still runs and is
  // estimated with 1.
  const n = toolId === "generate" ? count : 1;
  // Both ends of the tool's `images` range are inclusive, and a needed text must have two
  // characters after trimming.
  const isComplete =
    tool !== null &&
    inputs.length >= tool.images[0] &&
    inputs.length <= tool.images[1] &&
    (!tool.needs_text || text.trim().length >= 2) &&
    (!tool.mask || mask !== null);

  // Adds to the map without dropping anything; an asset seen again replaces the earlier one with
  // its id.
  const remember = (assets: readonly DesignAsset[]) =>
    setKnown((before) => new Map([...before, ...assets.map((asset) => [asset.id, asset] as const)]));
  // An unknown tool takes no images, so choosing one empties the inputs.
  const mostImages = (id: string) => catalog.tools.find((known) => known.id === id)?.images[1] ?? 0;

  // `sheet` rises even when there was no mask, because strokes may have been painted that never
  // became one.
  const dropMask = () => {
    setMask(null);
    setSheet((before) => before + 1);
  };
  // The model and parameters belong to the tool before, so they are reset; inputs are kept as far
  // as the new tool takes them, the first ones first.
  const chooseTool = (id: string) => {
    setToolId(id);
    dropMask();
    setModelId("");
    setParams(defaultToolParams(id));
    setInputs((before) => before.slice(0, mostImages(id)));
  };

  return {
    tool,
    text,
    setText,
    inputs,
    sheet,
    setMask,
    modelId,
    setModelId,
    aspect,
    setAspect,
    count,
    setCount,
    params,
    setParams,
    pending,
    error,
    setError,
    results,
    known,
    options,
    model,
    isComplete,
    estimate: tool ? estimateCost(tool, { text, params, count: n, model }) : 0,
    chooseTool,
    addInputs(assets: readonly DesignAsset[]) {
      remember(assets);
      // What is already held has precedence: with two inputs and room for three, only the first of
      // the new assets gets in.
      setInputs((before) => [...before, ...assets].slice(0, mostImages(toolId)));
      dropMask();
    },
    removeInput(id: string) {
      setInputs((before) => before.filter((asset) => asset.id !== id));
      dropMask();
    },
    /** A result goes on as an input, of another tool if one is given. */
    goOnWith(asset: DesignAsset, nextTool?: string) {
      remember([asset]);
      if (nextTool) chooseTool(nextTool);
      // `toolId` is still the old one in this render, so the next tool's limit is looked up by its
      // own id. At least 1 is needed, as `slice(-0)` would keep the whole list.
      const most = Math.max(1, mostImages(nextTool ?? toolId));
      dropMask();
      // An asset already held moves to the end instead of appearing twice, and the cut from the
      // front ensures that it stays.
      setInputs((before) => [...before.filter(({ id }) => id !== asset.id), asset].slice(-most));
    },
    async run() {
      if (!tool || !options) return;
      setError(null);
      setPending((before) => before + 1);
      try {
        // An empty `modelId` is sent as null, as is any choice for a tool that doesn't let one
        // choose.
        const assets = await makeAssets({
          tool: tool.id,
          text,
          asset_ids: inputs.map(({ id }) => id),
          mask,
          model: (options.choosesModel && modelId) || null,
          aspect,
          n,
          params,
        });
        remember(assets);
        // Assets of the run that ended last come first, whatever the order in which the runs were
        // started.
        setResults((before) => [...assets, ...before]);
      } catch (reason) {
        fail(reason);
      }
      // Reached after success and after a caught failure alike, so the count falls once for each
      // run.
      setPending((before) => before - 1);
    },
  };
}
export type Studio = ReturnType<typeof useStudio>;
