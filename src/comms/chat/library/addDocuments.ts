/** The ways into a knowledge stack. Each answers how many personal details were removed on the way. */
import { CloudError } from "../../../services/cloud/client.ts";
import { fetchPageText } from "../../../services/web/index.ts";
import { addStackDocument, uploadStackFile } from "./client.ts";
import { folderDocKey } from "./folderDocKey.ts";

const READABLE = /\.(txt|md|markdown|csv|json|html?|pdf)$/i;
const MAX_FILE = 20 * 1024 * 1024;

export const usableFiles = (files: readonly File[]): File[] =>
  files.filter(({ name, size }) => READABLE.test(name) && size <= MAX_FILE);

/** One after another. A file that can't be read doesn't keep the rest of its folder out. */
export async function addFiles(stack: string, files: readonly File[]): Promise<number> {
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
  if (refused.length === 0) return redacted;
  const [first, ...others] = refused;
  const more = others.length ? ` ${others.length} more couldn't be read either.` : "";
  const added = files.length - refused.length;
  throw new Error(`${first}${more}${added ? ` The other ${added} were added.` : ""}`);
}

/** Of a folder; single files have none. */
const keyFor = (file: File) => (file.webkitRelativePath ? folderDocKey(file.webkitRelativePath) : undefined);

export async function addPage(stack: string, address: string): Promise<number> {
  const url = address.trim();
  const { title, text } = await fetchPageText(url);
  if (!text.trim()) throw new Error("That page has no readable text.");
  return (await addStackDocument(stack, { title, text, url })).redacted;
}

export const addText = async (stack: string, title: string, text: string): Promise<number> =>
  (await addStackDocument(stack, { title: title.trim(), text })).redacted;
