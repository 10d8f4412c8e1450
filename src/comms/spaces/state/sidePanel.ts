/** The list beside the conversation: pinned messages, or what a search has found. */
import type { State } from "../../../lib/createState.ts";
import { listPinnedMessages, searchSpacesMessages } from "../client.ts";
import type { SidePanel, SpacesState } from "./spacesState.ts";

/** `attempt` shows a failure, and answers whether it worked. */
export function createSidePanel(
  { get, set }: State<SpacesState>,
  attempt: (action: () => Promise<unknown>) => Promise<boolean>,
) {
  /** The answer counts only while the panel that asked is still there. */
  const showSide = async (side: SidePanel, load: () => Promise<Pick<SidePanel, "messages" | "more">>) => {
    set({ side, thread: null });
    const isStill = () => get().side === side;
    const isDone = await attempt(async () => {
      const found = await load();
      if (isStill()) set({ side: { ...side, ...found } });
    });
    if (!isDone && isStill()) set({ side: null });
  };

  return {
    closeSide: () => set({ side: null }),
    showPins(channelId: string) {
      void showSide({ title: "Pinned", kind: "pins", messages: null }, async () => ({
        messages: await listPinnedMessages(channelId),
      }));
    },
    search(text: string) {
      const words = text.trim();
      if (!words) return;
      const panel: SidePanel = { title: `Results for “${words}”`, kind: "search", messages: null };
      void showSide(panel, () => searchSpacesMessages(words));
    },
  };
}
