/*
 * Shows a tool's images as buttons that enlarge or shrink on a click. A single kept index says
 * which one is large, so enlarging a second image shrinks the first without further steps.
 */
import type { EventImage } from "../../lib/sessionEvents.ts";
import { useKeptState } from "../state/keptState.tsx";
import "./toolScreenshots.css";

/** Images that a tool gave back. One at a time can be enlarged. */
export function ToolScreenshots({ images }: { images: EventImage[] }) {
  // -1 is no image's index, so it stands for none enlarged.
  const [enlarged, setEnlarged] = useKeptState("enlarged", -1);
  return (
    <div className="screenshots">
      {images.map(({ media_type, data }, index) => {
        // Clicking the large image puts -1 back; clicking another one just moves the index there.
        const isEnlarged = index === enlarged;
        return (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
            key={index}
            type="button"
            className={`screenshot ${isEnlarged ? "is-enlarged" : ""}`}
            data-tip={isEnlarged ? "Shrink" : "Enlarge"}
            aria-pressed={isEnlarged}
            onClick={() => setEnlarged(isEnlarged ? -1 : index)}
          >
            <img src={`data:${media_type};base64,${data}`} alt={`Tool output ${index + 1}`} loading="lazy" />
          </button>
        );
      })}
    </div>
  );
}
