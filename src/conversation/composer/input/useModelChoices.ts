/*
 * Holds the model, effort and context size that a composer works with. The model is read from the
 * shared store and follows changes made elsewhere; effort and context are local state, and their
 * setters also write the standing choice.
 */
import { useState } from "react";
import { useStored } from "../../../app/useStored.ts";
import {
  effectiveContextSize,
  getContextSizeChoice,
  getReasoningEffort,
  getSelectedModelId,
  type ModelEntry,
  normalizeContextSizeChoice,
  onModelsChange,
  onSelectedModelChanged,
  type ReasoningEffort,
  resolveModel,
  setContextSizeChoice,
  setReasoningEffort,
  setSelectedModel,
} from "../../../services/models/index.ts";

/** What a session has of its own, where that differs from the standing choice. */
interface OwnChoices {
  reasoningEffort?: string;
  contextSize?: number;
}

export interface ModelChoices {
  modelId: string;
  model: ModelEntry;
  effort: string;
  contextChoice: number;
  /** Tokens. */
  contextSize: number;
  /** Each becomes the standing choice, too. */
  setModel(id: string): void;
  setEffort(level: string): void;
  /** Answers the size in tokens. */
  setContext(choice: number): number;
}

/**
 * The resolved model depends on both the list and the selection, so a change of either has to be
 * heard.
 */
const subscribeToModels = (listener: () => void) => {
  const stops = [onModelsChange(listener), onSelectedModelChanged(listener)];
  return () => {
    for (const stop of stops) stop();
  };
};
const readModel = () => resolveModel(getSelectedModelId());

export function useModelChoices(own: OwnChoices = {}): ModelChoices {
  const model = useStored(subscribeToModels, readModel);
  // Here and below, the session's own value wins over the standing one, but only at the first
  // render; later changes of `own` are not picked up.
  const [effort, setEffort] = useState(own.reasoningEffort ?? getReasoningEffort());
  const [context, setContext] = useState(own.contextSize ?? getContextSizeChoice());
  // The state keeps the choice as it was made and fits it to the model at each render, so
  // switching models doesn't overwrite it.
  const contextChoice = normalizeContextSizeChoice(model, context);
  return {
    modelId: model.id,
    model,
    effort,
    contextChoice,
    contextSize: effectiveContextSize(model, contextChoice),
    setModel: setSelectedModel,
    setEffort: (level) => {
      setEffort(level);
      setReasoningEffort(level as ReasoningEffort);
    },
    setContext: (choice) => {
      setContext(choice);
      setContextSizeChoice(choice);
      // Worked out from `choice`, because the new state is only there at the next render.
      return effectiveContextSize(model, choice);
    },
  };
}
