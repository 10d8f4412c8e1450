import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { type DesignAgent, listDesignAgents } from "./client.ts";

const NONE: DesignAgent[] = [];

/** Whom one can ask for a design; nobody is offered while that can't be learnt. */
export const useDesignAgents = (): DesignAgent[] =>
  useCloudQuery(["design-agents"], listDesignAgents).data ?? NONE;
