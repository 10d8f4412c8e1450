/** The ways into a knowledge stack. Each answers what the user should know about it; "" for nothing. */
import { CloudError } from "../../../services/controlPlane/client.ts";
import { fetchPageText } from "../../../services/web/index.ts";
import { addStackDocument, type StackDocument, uploadStackFile } from "./client.ts";
import { folderDocKey } from "./folderDocKey.ts";

const READABLE = /\.(txt|md|markdown|csv|json|html?|pdf)$/i;
const MAX_FILE = 20 * 1024 * 1024;

export const usableFiles = (files: readonly File[]): File[] =>
  files.filter(({ name, size }) => READABLE.test(name) && size <= MAX_FILE);

/** One after another. A file that can't be read doesn't keep the rest of its folder out. */
export async function addFiles(
  stack: string,
  files: readonly File[],
  present: readonly StackDocument[],
): Promise<string> {
  // Another folder of the same name would take their place just so.
  const replaced = present.filter(({ key }) => files.some((file) => keyFor(file) === key)).length;
  let redacted = 0;
  const refused: string[] = [];
  for (const file of files) {
    try {
      redacted += (await uploadStackFile(stack, file, keyFor(file))).redacted;
    } catch (error) {
      if (!(error instanceof CloudError && error.status === 422)) throw error;
      refused.push(error.message);
    }
  }
  if (refused.length === 0)
    return [redactionText(redacted), replacementText(replaced)].filter(Boolean).join(" ");
  const [first, ...others] = refused;
  const more = others.length ? ` ${others.length} more couldn't be read either.` : "";
  const added = files.length - refused.length;
  throw new Error(`${first}${more}${added ? ` The other ${added} were added.` : ""}`);
}

function redactionText(count: number): string {
  if (count === 0) return "";
  return count === 1
    ? "Added. 1 personal detail was removed first."
    : `Added. ${count} personal details were removed first.`;
}

function replacementText(count: number): string {
  if (count === 0) return "";
  const documents = count === 1 ? "1 document" : `${count} documents`;
  return `${documents} of a folder with the same name ${count === 1 ? "was" : "were"} replaced.`;
}

/** Of a folder; single files have none. */
const keyFor = (file: File) => (file.webkitRelativePath ? folderDocKey(file.webkitRelativePath) : undefined);

export async function addPage(stack: string, address: string): Promise<string> {
  const url = address.trim();
  const { title, text } = await fetchPageText(url);
  if (!text.trim()) throw new Error("That page has no readable text.");
  return redactionText((await addStackDocument(stack, { title, text, url })).redacted);
}

export const addText = async (stack: string, title: string, text: string): Promise<string> =>
  redactionText((await addStackDocument(stack, { title: title.trim(), text })).redacted);
