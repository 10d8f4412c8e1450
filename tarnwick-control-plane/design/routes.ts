import type { Group } from "../group.ts";
import { boardsPart } from "./boards/routes.ts";
import { flowsPart } from "./flows/routes.ts";
import { libraryPart } from "./library/routes.ts";
import { openShownFiles, shownFileMigrations } from "./shownFiles.ts";
import { studioPart } from "./studio/routes.ts";

/** Boards, flows, the studio and the library know each other's records; each has its folder. */
const parts: readonly Group[] = [libraryPart, studioPart, boardsPart, flowsPart];

export const designGroup: Group = {
  migrations: [shownFileMigrations, ...parts.flatMap(({ migrations = [] }) => migrations)],
  mount(app, services) {
    openShownFiles(services);
    for (const part of parts) part.mount(app, services);
  },
};
