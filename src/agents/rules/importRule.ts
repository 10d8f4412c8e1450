import { slug } from "../../lib/slug.ts";
import { writeFile } from "../../services/orchestrator/index.ts";
import { fetchUrlText, isHttpUrl } from "../../services/web/pages.ts";

const IMPORT_FOLDER = ".tarnwick/rules/imported";

/** Takes a rule file from a web address into the project. Answers the path of the new file. */
export async function importRuleFromUrl(address: string): Promise<string> {
  if (!isHttpUrl(address)) throw new Error("invalid URL");
  const text = await fetchUrlText(address);
  const lastSegment =
    address
      .replace(/[?#].*$/s, "")
      .split("/")
      .pop() ?? "";
  const name = slug(lastSegment.replace(/\.(mdc|md|markdown)$/i, ""), "imported-rule");
  const path = `${IMPORT_FOLDER}/${name}.mdc`;
  const hasFrontMatter = /^\s*---\r?\n/.test(text);
  const content = hasFrontMatter ? text : `---\ndescription: Imported from ${address}\n---\n${text.trim()}\n`;
  await writeFile(path, content);
  return path;
}
