/** From what the user wrote to what an agent gets: commands expanded, context added, images in the right form. */
import { expandCustomCommand, expandPromptSkill } from "../../agents/commands/index.ts";
import { appendBranchAndChatContext } from "../../agents/context/index.ts";
import type { PromptImage } from "../../lib/orchestratorApi.ts";
import { browserContextText } from "../../services/browser/index.ts";
import { foldImagesIntoMessage, withoutImageText } from "../../services/controlPlane/index.ts";
import {
  attachmentOf,
  type ImageAttachment,
  type ImageThumbnail,
  makeThumbnails,
} from "../../services/images.ts";
import { modelAcceptsImages } from "../../services/models/index.ts";

export const IMAGES_ONLY_PROMPT = "Review the attached image(s).";
export const NO_CLOUD_TASK = "Say what the cloud agent should do: /in-cloud fix the flaky test";

/** A "/name" that names nothing stays as it is. */
export async function expandCommand(text: string, root = ""): Promise<string> {
  if (!text.startsWith("/")) return text;
  const custom = () => expandCustomCommand(text, root || undefined).catch(() => null);
  return expandPromptSkill(text) ?? (await custom()) ?? text;
}

/** What "@browser", "@branch" and "@chats" in a text stand for, to be put behind it; "" for none. */
export async function mentionedContext(text: string, root = ""): Promise<string> {
  const browser = /(?<![\w@])@browser\b/.test(text) ? `\n\n${browserContextText()}` : "";
  const withOthers = await appendBranchAndChatContext(text, root).catch(() => text);
  return browser + withOthers.slice(text.length);
}

export interface MessageWithImages {
  text: string;
  /** For the model; absent when it can't see and the text describes them instead. */
  images?: PromptImage[];
  /** For the thread. */
  previews?: ImageThumbnail[];
}

export async function attachImages(
  text: string,
  images: ImageAttachment[],
  modelId: string,
): Promise<MessageWithImages> {
  if (images.length === 0) return { text };
  const previews = await makeThumbnails(images);
  if (!modelAcceptsImages(modelId)) return { text: await foldImagesIntoMessage(text, images), previews };
  return { text, images: images.map(({ mediaType, data }) => ({ media_type: mediaType, data })), previews };
}

/** For a message that didn't arrive. Its text may describe the images already, or say that they couldn't be described then. */
export const attachAgain = async (
  text: string,
  previews: ImageThumbnail[],
  modelId: string,
): Promise<MessageWithImages> =>
  text.includes("</attached_images>")
    ? { text, previews }
    : attachImages(withoutImageText(text), previews.map(attachmentOf), modelId);
