import { useEffect, useRef } from "react";
import { getAccount } from "../../../services/account.ts";
import { fetchModels } from "../../../services/controlPlane/models.ts";
import { ingestRemoteModelCatalog, isPracticeCatalog } from "../../../services/models/index.ts";

const LOOK_AGAIN_MS = 15_000;

/**
 * Reads the list of models anew, also when another model has answered, and time and again while only the practice
 * model does: a server may have been connected meanwhile.
 * Answers the account's plan, which analytics wants to know.
 */
export function useModelCatalog(answeredBy?: string) {
  const plan = useRef(getAccount()?.plan);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another model is the reason to read again
  useEffect(() => {
    let isOver = false;
    let timer: ReturnType<typeof setTimeout>;
    const look = async () => {
      const catalog = await fetchModels();
      ingestRemoteModelCatalog(catalog);
      plan.current = catalog?.plan ?? plan.current;
      if (!isOver && isPracticeCatalog()) timer = setTimeout(look, LOOK_AGAIN_MS);
    };
    void look();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [answeredBy]);
  return plan;
}
