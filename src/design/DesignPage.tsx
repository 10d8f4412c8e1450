/*
 * Draws either one open board or the tabbed design page, depending on two places read through
 * `usePlace`. A board id wins over the tab; without one, the chosen tab picks its entry in the
 * table, which supplies the content and the width. Header and tabs are drawn straight away, while
 * the code of a tab or of the editor is fetched when it is first drawn. A tab opens a board by
 * handing its id to `onOpen`, and closing the editor sets that id back to null.
 */
import { type ComponentType, lazy, Suspense } from "react";
import { SuiteHeader } from "../app/suite/SuiteHeader.tsx";
import { SuiteTabs } from "../app/suite/SuiteTabs.tsx";
import { usePlace } from "../app/usePlace.ts";
import { boardPlace, designTabPlace } from "./places.ts";
import "./designPage.css";

/**
 * `lazy` wants a module with a default export; these modules export by name, so each import is
 * wrapped in an object that has one.
 */
const DesignStudio = lazy(async () => ({
  default: (await import("./studio/DesignStudio.tsx")).DesignStudio,
}));
const FlowsTab = lazy(async () => ({ default: (await import("./flows/index.ts")).FlowsTab }));
const BoardList = lazy(async () => ({ default: (await import("./boards/index.ts")).BoardList }));
const BoardEditor = lazy(async () => ({ default: (await import("./boards/index.ts")).BoardEditor }));
const ImageLibrary = lazy(async () => ({
  default: (await import("./library/ImageLibrary.tsx")).ImageLibrary,
}));

interface DesignTab {
  id: "studio" | "flows" | "boards" | "images";
  label: string;
  /**
   * The page hands `onOpen` to whichever tab is drawn, so a new entry in the table needs no branch
   * of its own.
   */
  Content: ComponentType<{ onOpen(boardId: string): void }>;
  /** Takes the whole width of the window. */
  isWide?: true;
}

const TABS: readonly DesignTab[] = [
  { id: "studio", label: "Studio", Content: DesignStudio, isWide: true },
  { id: "flows", label: "Flows", Content: FlowsTab, isWide: true },
  { id: "boards", label: "Boards", Content: BoardList },
  { id: "images", label: "Library", Content: ImageLibrary },
];

/** Only the chosen tab exists: coming back to one starts it afresh. */
export function DesignPage() {
  const [chosen, setChosen] = usePlace(designTabPlace);
  const [boardId, setBoardId] = usePlace(boardPlace);
  // An id that no tab has falls back to the first entry, the studio. The cast tells the compiler
  // that the table isn't empty, which has to stay true.
  const { Content, isWide } = TABS.find(({ id }) => id === chosen) ?? (TABS[0] as DesignTab);
  // A board takes the place of the whole page; its tab is still chosen when it is closed.
  if (boardId)
    return (
      <Suspense>
        <BoardEditor id={boardId} onClose={() => setBoardId(null)} />
      </Suspense>
    );
  return (
    <div className={`design suite-frame ${isWide ? "" : "is-column"}`}>
      <SuiteHeader
        title="Design"
        summary="Generate, edit, finish and animate images with the model you choose, add voice-overs, music and 3D, build flows together, and lay out on-brand boards."
      />
      <SuiteTabs
        label="Design views"
        areViews
        tabs={TABS.map(({ id, label }) => [id, label] as const)}
        value={chosen}
        onChange={setChosen}
      />
      <Suspense>
        <Content onOpen={setBoardId} />
      </Suspense>
    </div>
  );
}
