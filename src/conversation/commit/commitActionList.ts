import type { CommitAction } from "../../services/settings/appSettings.ts";

/** In menu order. */
export const COMMIT_ACTIONS: readonly { id: CommitAction; label: string; hint: string }[] = [
  {
    id: "branch-commit-push",
    label: "Create Branch, Commit & Push",
    hint: "New branch · commit · push to origin",
  },
  { id: "commit-push", label: "Commit & Push", hint: "Commit · push to origin" },
  { id: "commit", label: "Commit", hint: "Commit locally only" },
  { id: "commit-push-pr", label: "Commit & Create PR", hint: "Commit · push · open a pull request" },
];
