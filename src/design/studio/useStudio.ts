import { useState } from "react";
import { useFailure } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { DesignAsset, StudioCatalog } from "../../lib/design/records.ts";
import { makeAssets } from "./client.ts";
import { defaultToolParams, estimateCost, toolOptions } from "./tools.ts";

interface Settings {
  toolId: string;
  text: string;
  inputs: readonly DesignAsset[];
  modelId: string;
  aspect: string;
  count: number;
  params: ReturnType<typeof defaultToolParams>;
}
const FIRST: Settings = {
  toolId: "generate",
  text: "",
  inputs: [],
  modelId: "",
  aspect: "1:1",
  count: 1,
  params: defaultToolParams("generate"),
};

/** What is set for the next run, what runs, and what came of it in this visit. */
export function useStudio(catalog: StudioCatalog) {
  const [settings, setSettings] = useDraft("design studio", FIRST);
  const { toolId, text, inputs, modelId, aspect, count, params } = settings;
  const set = (change: Partial<Settings>) => setSettings((now) => ({ ...now, ...change }));
  const setInputs = (change: (before: readonly DesignAsset[]) => readonly DesignAsset[]) =>
    setSettings((now) => ({ ...now, inputs: change(now.inputs) }));
  const [mask, setMask] = useState<string | null>(null);
  /** Another number when painting starts afresh. */
  const [sheet, setSheet] = useState(0);
  const [pending, setPending] = useState(0);
  const [error, setError] = useState<string | null>(null);
  const fail = useFailure(setError);
  const [results, setResults] = useState<DesignAsset[]>([]);
  /** All that were seen here, so that a result can be compared with what it was made from. */
  const [known, setKnown] = useState<ReadonlyMap<string, DesignAsset>>(
    () => new Map(inputs.map((asset) => [asset.id, asset])),
  );

  const tool = catalog.tools.find(({ id }) => id === toolId) ?? null;
  const options = tool && toolOptions(catalog, tool, inputs.length > 0);
  const model = options?.models.find(({ id }) => id === modelId) ?? options?.models[0];
  const n = toolId === "generate" ? count : 1;
  const isComplete =
    tool !== null &&
    inputs.length >= tool.images[0] &&
    inputs.length <= tool.images[1] &&
    (!tool.needs_text || text.trim().length >= 2) &&
    (!tool.mask || mask !== null);

  const remember = (assets: readonly DesignAsset[]) =>
    setKnown((before) => new Map([...before, ...assets.map((asset) => [asset.id, asset] as const)]));
  const mostImages = (id: string) => catalog.tools.find((known) => known.id === id)?.images[1] ?? 0;

  const dropMask = () => {
    setMask(null);
    setSheet((before) => before + 1);
  };
  const chooseTool = (id: string) => {
    dropMask();
    set({ toolId: id, modelId: "", params: defaultToolParams(id) });
    setInputs((before) => before.slice(0, mostImages(id)));
  };

  return {
    tool,
    text,
    setText: (text: string) => set({ text }),
    inputs,
    sheet,
    setMask,
    modelId,
    setModelId: (modelId: string) => set({ modelId }),
    aspect,
    setAspect: (aspect: string) => set({ aspect }),
    count,
    setCount: (count: number) => set({ count }),
    params,
    setParams: (params: Settings["params"]) => set({ params }),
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
      const most = Math.max(1, mostImages(nextTool ?? toolId));
      dropMask();
      setInputs((before) => [...before.filter(({ id }) => id !== asset.id), asset].slice(-most));
    },
    async run() {
      if (!tool || !options) return;
      setError(null);
      setPending((before) => before + 1);
      try {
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
        setResults((before) => [...assets, ...before]);
      } catch (reason) {
        fail(reason);
      }
      setPending((before) => before - 1);
    },
  };
}
export type Studio = ReturnType<typeof useStudio>;
