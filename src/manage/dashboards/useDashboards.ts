/*
 * Layers local state over the stored dashboards so that edits show before they are saved. Edits to
 * title, sharing, widgets and report put their new fields into `unsaved` and queue their request
 * behind earlier ones; creating, restoring and deleting call the server without that queue. A
 * title refused because of a conflict is kept apart, so it stays visible with its error until a
 * later rename succeeds.
 */
import { useRef, useState } from "react";
import { showUndo } from "../../app/notices/notices.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import type { Dashboard, DashboardWidget } from "../../lib/manage/dashboards.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { conflictIn } from "../../services/controlPlane/client.ts";
import { dashboardPlace } from "../places.ts";
import {
  createDashboard,
  deleteDashboard,
  getManageCatalog,
  listDashboards,
  restoreDashboardVersion,
  setDashboardReport,
  stripWidgetIds,
  takeBackDashboard,
  updateDashboard,
} from "./client.ts";

export type Dashboards = ReturnType<typeof useDashboards>;

/**
 * `title` is what the user typed and `theirs` is what was stored when the save was refused; the
 * next attempt has to name `theirs` as the earlier title.
 */
interface RefusedTitle {
  id: string;
  title: string;
  theirs: string;
  error: string;
}

/**
 * The user's dashboards, the one looked at, and whether it is being edited. A change shows at once and is saved after
 * those before it, so that two quick ones both count.
 */
export function useDashboards() {
  const list = useCloudQuery(["dashboards"], listDashboards);
  const catalog = useCloudQuery(["dashboard-catalog"], getManageCatalog, { refreshEvery: false });
  const [chosen, setChosen] = usePlace(dashboardPlace);
  const [editing, setEditing] = useState(false);
  // Changed fields by dashboard id, laid over the stored ones until the queue is empty.
  const [unsaved, setUnsaved] = useState<Record<string, Partial<Dashboard>>>({});
  /** A new title that somebody else's title stood against. */
  const [refused, setRefused] = useState<RefusedTitle | null>(null);
  // The tail of the queue. It is a ref because a new save must be chained to the latest promise at
  // once, without waiting for a render.
  const saving = useRef(Promise.resolve());
  // Saves that are queued or running.
  const waiting = useRef(0);

  // Later spreads win: with “A” stored, “B” refused and “C” just typed, the title reads “C”.
  const boards = (list.data ?? []).map((board) => ({
    ...board,
    ...(refused?.id === board.id && { title: refused.title }),
    ...unsaved[board.id],
  }));
  // Falls back to the first dashboard when the chosen id isn't in the list, for instance after a
  // deletion; undefined when there are none.
  const selected = boards.find(({ id }) => id === chosen) ?? boards[0];

  const change = (id: string, shown: Partial<Dashboard>, save: () => Promise<unknown>) => {
    // Merges into the earlier unsaved fields, so a new title doesn't drop a pending change to the
    // widgets.
    setUnsaved((before) => ({ ...before, [id]: { ...before[id], ...shown } }));
    waiting.current += 1;
    saving.current = saving.current.then(async () => {
      await list.act(save);
      // With two quick changes the count goes from 2 to 1, where the unsaved fields stay, and then
      // to 0, where they are dropped. Clearing them after the first would make the second change
      // vanish until it is saved.
      waiting.current -= 1;
      // What is stored now is the truth, also after a failure.
      if (waiting.current === 0) setUnsaved({});
    });
  };

  const select = (id: string) => {
    setChosen(id);
    setEditing(false);
  };

  return {
    boards,
    selected,
    metrics: catalog.data?.metrics ?? [],
    isLoaded: !list.busy || list.data !== undefined,
    error: list.error ?? catalog.error,
    editing,
    setEditing,
    select,
    /** Answers whether it worked. */
    create: async (content: Parameters<typeof createDashboard>[0], startsEditing = false) => {
      // Set from inside the callback, since `act` answers whether it worked and not what was made.
      let made: Dashboard | undefined;
      const isMade = await list.act(async () => {
        made = await createDashboard(content);
      });
      if (made) {
        setChosen(made.id);
        setEditing(startsEditing);
      }
      return isMade;
    },
    /** Why the title that is shown isn't saved. */
    titleError: refused && refused.id === selected?.id ? refused.error : null,
    rename: ({ id, title: before }: Dashboard, title: string) =>
      change(id, { title }, async () => {
        try {
          // After a refusal the dashboard passed in already shows the user's own title, so
          // `before` would be wrong. If “A” became “B” here and “C” elsewhere, the retry names “C”
          // as the earlier title.
          await updateDashboard(id, { title }, { title: refused?.id === id ? refused.theirs : before });
          setRefused(null);
        } catch (error) {
          const conflict = conflictIn<{ title: string }>(error);
          // Errors other than a conflict go on to `list.act`; a conflict ends here and is told
          // through `titleError`.
          if (!conflict) throw error;
          setRefused({ id, title, theirs: conflict.now.title, error: messageOf(error) });
        }
      }),
    // A switch has two states, so the earlier value is the opposite of the new one.
    share: ({ id }: Dashboard, shared: boolean) =>
      change(id, { shared }, () => updateDashboard(id, { shared }, { shared: !shared })),
    // `before` comes from the dashboard as shown, with unsaved changes in it, so a second quick
    // edit names the first one's result as its starting point. Ids are removed on both sides to
    // keep the two lists alike in form.
    setWidgets: ({ id, widgets: before }: Dashboard, widgets: DashboardWidget[]) =>
      change(id, { widgets }, () =>
        updateDashboard(id, { widgets: stripWidgetIds(widgets) }, { widgets: stripWidgetIds(before) }),
      ),
    setReport: ({ id }: Dashboard, report: Dashboard["report"]) =>
      change(id, { report }, () => setDashboardReport(id, report)),
    restore: ({ id }: Dashboard, version: number) => list.act(() => restoreDashboardVersion(id, version)),
    remove: async ({ id, title }: Dashboard) => {
      // When the deletion fails, editing goes on and no undo is offered.
      if (!(await list.act(() => deleteDashboard(id)))) return;
      setEditing(false);
      showUndo(`“${title}” deleted`, () => void list.act(() => takeBackDashboard(id)).then(() => select(id)));
    },
  };
}
