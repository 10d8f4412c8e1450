import { useEffect, useRef } from "react";
import { getAccount } from "../../../services/account.ts";
import { fetchModels } from "../../../services/controlPlane/models.ts";
import { ingestRemoteModelCatalog } from "../../../services/models/index.ts";

/**
 * Reads the list of models anew, also when another model has answered: a server may have been connected meanwhile.
 * Answers the account's plan, which analytics wants to know.
 */
export function useModelCatalog(answeredBy?: string) {
  const plan = useRef(getAccount()?.plan);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another model is the reason to read again
  useEffect(() => {
    void fetchModels().then((catalog) => {
      ingestRemoteModelCatalog(catalog);
      plan.current = catalog?.plan ?? plan.current;
    });
  }, [answeredBy]);
  return plan;
}
