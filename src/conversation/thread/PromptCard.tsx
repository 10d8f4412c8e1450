/*
 * Draws one prompt of the user: the bar for going back or forking above it, the text with its time
 * of day, and the images below. Which buttons appear depends only on the callbacks that are given,
 * and without both the bar is left out.
 */
import { memo } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import type { ImageThumbnail } from "../../services/images.ts";
import { PromptImageChips } from "../images/PromptImageChips.tsx";
import { formatElapsed } from "./durations.ts";
import type { PromptTiming } from "./threadModel.ts";
import "./promptCard.css";

interface Props {
  text: string;
  images: ImageThumbnail[];
  /**
   * The prompt was sent with images that can't be shown, so a small sign takes their place.
   */
  hasLostImages: boolean;
  /**
   * Milliseconds since 1970, or NaN when the time isn't known.
   */
  start: number;
  /**
   * How long the turn took; 0 leaves the duration out of the tooltip.
   */
  ms: number;
  /** Goes back to before this prompt. Only follow-ups have something before them. */
  onRestore?: (() => void) | undefined;
  onFork?: (() => void) | undefined;
}

/** What the user said. */
export const PromptCard = memo(({ text, images, hasLostImages, start, ms, onRestore, onFork }: Props) => (
  <>
    {(onRestore || onFork) && (
      <div className="checkpoint-bar">
        {onRestore && (
          <Button
            variant="quiet"
            icon="history"
            data-tip="Revert the workspace and conversation to the state before this request"
            onClick={onRestore}
          >
            Restore Checkpoint
          </Button>
        )}
        {onFork && (
          <Button
            variant="quiet"
            icon="git-branch"
            data-tip="Fork a new independent session from the conversation up to this point"
            onClick={onFork}
          >
            Fork
          </Button>
        )}
      </div>
    )}
    <article className="prompt-card">
      <div className="prompt-text">{text}</div>
      {hasLostImages && (
        <span className="prompt-lost-images" data-tip="Sent with images">
          <Icon name="image" size={13} />
        </span>
      )}
      <PromptTime start={start} ms={ms} />
    </article>
    <PromptImageChips images={images} />
  </>
));

// Made once: looking up the user's locale takes longer than drawing the card.
const timeOfDay = new Intl.DateTimeFormat([], { hour: "numeric", minute: "2-digit" });
/**
 * The full form, for the tooltip; the card itself shows only hours and minutes.
 */
const dateAndTime = new Intl.DateTimeFormat([], { dateStyle: "medium", timeStyle: "medium" });

/**
 * Shows when the prompt was sent, in the user's locale, with a machine-readable form in the
 * dateTime attribute.
 */
function PromptTime({ start, ms }: PromptTiming) {
  // Needed before the date is used: toISOString and the formatters throw a RangeError on an
  // invalid date.
  if (Number.isNaN(start)) return null;
  const date = new Date(start);
  const took = ms > 0 ? ` · took ${formatElapsed(ms)}` : "";
  return (
    <time
      className="prompt-time"
      dateTime={date.toISOString()}
      data-tip={`Sent ${dateAndTime.format(date)}${took}`}
    >
      {timeOfDay.format(date)}
    </time>
  );
}
