import { DiffEditor } from "../../conversation/diffEditor/DiffEditor.tsx";
import { DiffPresentationToggle } from "../../conversation/diffEditor/DiffPresentationToggle.tsx";
import type { FileTexts } from "./useFileTexts.ts";

/** The last commit beside the file as it is. */
export const CompareTab = ({ path, head, working }: FileTexts & { path: string }) => (
  <>
    <DiffPresentationToggle />
    <div className="fdiff-editor">
      <DiffEditor path={path} before={head} after={working} />
    </div>
  </>
);
