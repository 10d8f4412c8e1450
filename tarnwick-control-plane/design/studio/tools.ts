/** The studio's tools. Which of them there are depends on what the connected server can do. */
import { z } from "zod";
import type { StudioTool } from "../../../src/lib/design/records.ts";
import { failure } from "../../shared/errors.ts";

/** Words and the tool's settings, as they came. */
interface Wish {
  /**
   * May be empty for tools whose `needs_text` is false.
   */
  text: string;
  /**
   * Unchecked, so instructions read it through `number` and `words`, which fall back instead of
   * throwing.
   */
  params: Record<string, unknown>;
}

/**
 * `images` holds the least and the most pictures a run may bring. `group` steers more than the
 * display: "finish" tools that use a model have their result fitted back into the original
 * picture, others have it cut to the chosen shape.
 */
interface ToolKind extends Omit<StudioTool, "price" | "mask"> {
  /** Null: made here, without a model. */
  needs: "draw" | "edit" | "voice" | null;
  /**
   * Set where a run is refused unless an area was painted.
   */
  mask?: true;
  /** What the model is asked. Without it, the user's own words. */
  instruction?(wish: Wish): string;
}

/**
 * Only a real number counts: "0.5" as text gives `otherwise`.
 */
const number = (params: Wish["params"], name: string, otherwise: number) =>
  z.number().catch(otherwise).parse(params[name]);
/**
 * Anything but text gives an empty string, and so does text of more than 1000 characters after
 * trimming; it isn't shortened.
 */
const words = (params: Wish["params"], name: string) =>
  z.string().trim().max(1000).catch("").parse(params[name]);

/** Models follow a word better than a number. */
function howMuch(
  params: Wish["params"],
  name: string,
  otherwise: number,
  degrees: readonly string[],
): string {
  // Held below 1 so that a full share still falls on the last word. With three degrees, 0.5 gives
  // 1.5 and so index 1, 0.7 gives 2.1 and so index 2, and 1 becomes 0.999, which gives 2.997 and
  // index 2 as well.
  const share = Math.min(0.999, Math.max(0, number(params, name, otherwise)));
  return degrees[Math.floor(share * degrees.length)] ?? "";
}
const inStyle = (params: Wish["params"]) => {
  const style = words(params, "style_preset").replaceAll("-", " ");
  // Starts with a space, as it is put right behind a sentence; without a style it adds nothing.
  // "line-art" becomes " Style: line art."
  return style && ` Style: ${style}.`;
};
/**
 * The one helper here that refuses a missing setting. `requirePossible` builds the instruction
 * before a job starts, so the user gets this sentence at once.
 */
const searched = ({ params }: Wish) => {
  const search = words(params, "search");
  if (!search) throw failure(422, "Say what to find in the picture.");
  return search;
};

/**
 * The application offers a shape for what it creates and edits; whatever finishes a picture keeps the shape that the
 * picture has.
 */
export const TOOLS: readonly ToolKind[] = [
  {
    id: "generate",
    label: "Generate",
    summary: "A new picture from your words",
    group: "create",
    images: [0, 0],
    needs_text: true,
    needs: "draw",
  },
  {
    id: "edit",
    label: "Edit",
    summary: "Say what should change in a picture",
    group: "edit",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
  },
  {
    id: "compose",
    label: "Combine",
    summary: "Bring several pictures together in one",
    group: "edit",
    images: [2, 4],
    needs_text: true,
    needs: "edit",
    instruction: ({ text }) => `Combine these pictures into one believable picture. ${text}`,
  },
  {
    id: "product_shot",
    label: "Product shot",
    summary: "Put a product into a new scene",
    group: "edit",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    instruction: ({ text }) =>
      `A professional product photograph of exactly this product, with its shape, colors and lettering unchanged. Scene: ${text}`,
  },
  {
    id: "camera",
    label: "Camera",
    summary: "The same scene from another angle or distance",
    group: "edit",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    instruction: ({ text }) =>
      `Show exactly this scene, with the same things, people and light, from another camera position: ${text}`,
  },
  {
    id: "sketch",
    label: "Sketch to image",
    summary: "Finish a drawing as a picture",
    group: "edit",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    // With no strength set, 0.7 picks "exactly". For "a boat" in the style "line-art" the model
    // reads: Turn this sketch into a finished picture: a boat. Follow its lines exactly. Style:
    // line art.
    instruction: ({ text, params }) =>
      `Turn this sketch into a finished picture: ${text}. Follow its lines ${howMuch(params, "control_strength", 0.7, ["loosely", "closely", "exactly"])}.${inStyle(params)}`,
  },
  {
    id: "structure",
    label: "Keep structure",
    summary: "Something new in the same composition",
    group: "edit",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    instruction: ({ text, params }) =>
      `Make a new picture: ${text}. Follow the composition and perspective of this one ${howMuch(params, "control_strength", 0.7, ["loosely", "closely", "exactly"])}.${inStyle(params)}`,
  },
  {
    id: "style_guide",
    label: "Match style",
    summary: "A new picture in the style of this one",
    group: "edit",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    // The middle word, "closely", is what the default of 0.5 gives.
    instruction: ({ text, params }) =>
      `Make a new picture: ${text}. Take only the style from the given picture, and match it ${howMuch(params, "fidelity", 0.5, ["loosely", "closely", "exactly"])}.${inStyle(params)}`,
  },
  {
    id: "style_transfer",
    label: "Transfer style",
    summary: "The first picture in the style of the second",
    group: "edit",
    images: [2, 2],
    needs_text: false,
    needs: "edit",
    // The default of 1 gives "entirely". Words are optional here, and the space left behind when
    // there are none is trimmed by `instructionOf`.
    instruction: ({ text, params }) =>
      `Redraw the first picture in the style of the second one, ${howMuch(params, "style_strength", 1, ["with a hint of it", "clearly", "entirely"])}. Keep what the first one shows. ${text}`,
  },
  {
    id: "crop",
    label: "Crop to shape",
    summary: "Cut a picture to a shape, around what matters in it",
    group: "edit",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
  {
    id: "inpaint",
    label: "Change an area",
    summary: "Paint over a part and say what should be there",
    group: "finish",
    images: [1, 1],
    needs_text: true,
    mask: true,
    needs: "edit",
  },
  {
    id: "erase",
    label: "Erase",
    summary: "Paint over what should go",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    mask: true,
    needs: "edit",
    // Takes nothing from the wish: the place comes from the mask, and the user's words, if any,
    // don't reach the model.
    instruction: () =>
      "Remove what is in the marked area, and fill it with what would be seen behind it. Add nothing new.",
  },
  {
    id: "outpaint",
    label: "Extend",
    summary: "Show more of the scene around a picture",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    needs: "edit",
    instruction: ({ text }) => `Continue this picture naturally beyond its edges. ${text}`,
  },
  {
    id: "relight",
    label: "Relight",
    summary: "Other light on the same scene",
    group: "finish",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    // No mask is asked for, so the model may change the whole picture, and only these words hold
    // the rest in place.
    instruction: ({ text }) =>
      `Change only the light of this picture: ${text}. Everything in it stays as it is and where it is.`,
  },
  {
    id: "search_replace",
    label: "Find and replace",
    summary: "Swap one thing for another",
    group: "finish",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    // `searched` throws without a search word, so this can't ask the model to replace nothing.
    instruction: (wish) => `Replace ${searched(wish)} by ${wish.text}. Change nothing else.`,
  },
  {
    id: "recolor",
    label: "Recolor",
    summary: "Another color for one thing",
    group: "finish",
    images: [1, 1],
    needs_text: true,
    needs: "edit",
    instruction: (wish) => `Change the color of ${searched(wish)} to ${wish.text}. Change nothing else.`,
  },
  {
    id: "replace_background",
    label: "New background",
    summary: "Keep the subject, change what is behind it",
    group: "finish",
    images: [1, 2],
    needs_text: false,
    needs: "edit",
    instruction({ text, params }) {
      const light = words(params, "light");
      // Empty words mean that a second picture shows the background; `requirePossible` has refused
      // a run with neither. The sentence about the light is added only when a light is set.
      return `Keep the main subject of the first picture exactly as it is, and replace the background. ${text || "The new background is the second picture."}${light && ` The light comes from ${light}.`}`;
    },
  },
  {
    id: "enlarge",
    label: "Enlarge",
    summary: "Twice as wide and high, with clean edges",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
  {
    id: "shrink",
    label: "Shrink",
    summary: "Half as wide and high, for the web or mail",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
  {
    id: "outline",
    label: "Outline",
    summary: "A line drawing of what the picture shows",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
  {
    id: "to_jpeg",
    label: "Convert to JPEG",
    summary: "A small file that opens everywhere",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
  {
    id: "to_png",
    label: "Convert to PNG",
    summary: "Without loss, and with what is transparent",
    group: "finish",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
  {
    id: "voiceover",
    label: "Voice-over",
    summary: "Your script, read aloud",
    group: "audio",
    images: [0, 0],
    needs_text: true,
    needs: "voice",
  },
  {
    id: "relief",
    label: "Relief",
    summary: "A 3D model on which the bright parts of a picture stand out",
    group: "3d",
    images: [1, 1],
    needs_text: false,
    needs: null,
  },
];

/**
 * Called twice for a run, first for its errors and then for the prompt, so an instruction must
 * depend on nothing but the wish. It is taken out of its tool and called alone, so it can't use
 * `this` either.
 */
export const instructionOf = ({ instruction }: ToolKind, wish: Wish): string =>
  (instruction?.(wish) ?? wish.text).trim();

/**
 * A value out of range becomes 0 and isn't moved to the nearest limit: both 2000 and -5 count as
 * no margin.
 */
const MARGIN = z.number().min(0).max(1024).catch(0);

/** How many pixels a picture grows on each side. */
export function marginsIn(params: Wish["params"]) {
  // The settings say "up" and "down" where the result says top and bottom. The order of the names
  // must match that of the variables: { right: 320 } gives 0, 320, 0, 0.
  const [left, right, top, bottom] = ["left", "right", "up", "down"].map((side) =>
    Math.round(MARGIN.parse(params[side])),
  ) as [number, number, number, number];
  // Tested after rounding and falling back, so { left: 0.4 } and { left: 2000 } are refused just
  // like no margin at all.
  if (left + right + top + bottom === 0) {
    throw failure(422, "Set by how many pixels the picture should grow, at one side at least.");
  }
  return { left, right, top, bottom };
}
