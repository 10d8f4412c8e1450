import type { Group } from "../shared/group.ts";

/** Boards, flows, the studio and the library know each other's records; each has its folder. */
const parts: readonly Group[] = [];

export const designGroup: Group = {
  migrations: parts.flatMap(({ migrations = [] }) => migrations),
  mount(app, services) {
    for (const part of parts) part.mount(app, services);
  },
};
