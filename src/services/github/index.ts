/** GitHub: the connection, its repositories, and roots that are shown without a clone. */
export { encodePath, GitHubRefused } from "./api.ts";
export * from "./authStatus.ts";
export * from "./bringInCommits.ts";
export * from "./commitPending.ts";
export * from "./connection.ts";
export * from "./createRepository.ts";
export * from "./files.ts";
export * from "./host.ts";
export {
  discardAllPendingChanges,
  discardPendingChange,
  getPendingContent,
  hasPendingChange,
  listPendingChanges,
  onPendingChangesChanged,
  type PendingChange,
  stagePendingEdit,
} from "./pendingChanges.ts";
export * from "./refs.ts";
export * from "./repositories.ts";
export * from "./rootUri.ts";
export * from "./signIn.ts";
export * from "./virtualRoots.ts";
