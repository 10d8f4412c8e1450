import type { McpManualClient } from "../../src/lib/orchestratorApi.ts";

/** The provider wants a client that somebody registers by hand. */
export class ManualClientRequired extends Error {
  readonly details: McpManualClient;

  constructor(details: McpManualClient) {
    super(details.message);
    this.details = details;
  }
}
