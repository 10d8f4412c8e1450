/*
 * Renders the controls for picking elements in the visited page: a toggle button, and a row for
 * drawing, narrating, typing and sending. Neither component holds state of its own. Both read the
 * flags in the object that useDesignPicker returns and call its functions, so the two must share
 * one such object to agree. The Send button and the Enter key both end in send, which fetches the
 * selection from the page.
 */
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import type { DesignPickerState } from "./useDesignPicker.ts";

/** In the bar of the browser pane. */
export function DesignToggle({ picker: { picking, togglePicking } }: { picker: DesignPickerState }) {
  return (
    <IconButton
      icon="wand"
      label="Pick elements"
      tip={picking ? "Stop picking elements" : "Pick elements to change: click one, shift-click to add more"}
      active={picking}
      aria-pressed={picking}
      onClick={() => void togglePicking()}
    />
  );
}

/** Below the bar, while elements are picked or there is something to say about it. */
export function DesignBar({ picker }: { picker: DesignPickerState }) {
  const { picking, drawing, note, narration, toggleDrawing, send } = picker;
  // A note can outlast picking: when a page refuses the picker, picking is false while note says
  // why, so the message shows without the input row. With neither, nothing is rendered.
  if (!picking && !note) return null;
  return (
    <div className="browser-design">
      {picking && (
        <div className="browser-design-row">
          <IconButton
            icon="pencil"
            label="Draw"
            tip={drawing ? "Stop drawing" : "Draw on the page (circle or mark what to change)"}
            active={drawing}
            aria-pressed={drawing}
            onClick={() => void toggleDrawing()}
          />
          {narration.supported && (
            <IconButton
              icon="mic"
              label="Narrate"
              tip={narration.listening ? "Stop narrating" : "Narrate what to change while you pick"}
              active={narration.listening}
              aria-pressed={narration.listening}
              onClick={narration.toggle}
            />
          )}
          <input
            aria-label="What should change"
            placeholder="Say or type what should change…"
            value={narration.shown}
            onChange={(event) => narration.setText(event.target.value)}
            onKeyDown={(event) => event.key === "Enter" && void send()}
          />
          <Button
            variant="primary"
            data-tip="Send the picked elements (code and layout) to the agent chat"
            onClick={() => void send()}
          >
            Send to agent
          </Button>
        </div>
      )}
      {note && <p role="status">{note}</p>}
    </div>
  );
}
