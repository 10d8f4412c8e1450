import { wait } from "../../lib/wait.ts";
import { type ImageAttachment, imagePart } from "../images.ts";
import { chatOnce } from "./chat.ts";

const TRIES = 3;
const RETRY_STEP_MS = 400;
const TRANSCRIBE_PROMPT =
  "Describe the attached image(s) in thorough, concrete detail for a coding agent that cannot see them. Capture UI layout, visible text, code, errors, colors, and anything actionable.";

/** The prompt with its images described in words, for agents that can't see them. Never fails. */
export async function foldImagesIntoMessage(text: string, images: ImageAttachment[]): Promise<string> {
  if (!images.length) return text;
  const count = images.length;
  const content = [{ type: "text" as const, text: TRANSCRIBE_PROMPT }, ...images.map(imagePart)];
  let failed = false;
  for (let attempt = 0; attempt < TRIES; attempt += 1) {
    if (attempt) await wait(attempt * RETRY_STEP_MS);
    try {
      const answer = await chatOnce([{ role: "user", content }], undefined, { model_class: "chat-frontier" });
      if (answer) return `${text}\n\n<attached_images count="${count}">\n${answer}\n</attached_images>`;
      failed = false;
    } catch {
      failed = true;
    }
  }
  return failed
    ? withNote(
        text,
        count,
        "image transcription is temporarily unavailable — ask the user to describe what the image shows, or retry in a moment.",
      )
    : withUndescribed(text, count);
}

const withNote = (text: string, count: number, reason: string) =>
  `${text}\n\n<attached_images count="${count}" note="The user attached ${count} image(s), but ${reason}" />`;

/** The text until a model has described the images. */
export const withUndescribed = (text: string, count: number): string =>
  withNote(text, count, "they could not be transcribed — ask the user to describe what the image shows.");

const IMAGE_TEXT = /\n\n<attached_images count="\d+"(?: note="[^"]*" \/>|>\n[\s\S]*?\n<\/attached_images>)/;

/** What the user wrote, of a text that `foldImagesIntoMessage` has made. */
export const withoutImageText = (text: string): string => text.replace(IMAGE_TEXT, "");

/** Whether `foldImagesIntoMessage` got no description, so that the agent knows nothing of the images. */
export const lacksImages = (text: string): boolean => /\n\n<attached_images count="\d+" note="/.test(text);
