import { fetchUrlText, htmlToText, isHttpUrl, searchWeb } from "../../services/web/index.ts";

const pageText = async (url: string) => htmlToText(await fetchUrlText(url).catch(() => ""));

/** A page for an address, results and the text of the first for anything else; null when there is nothing. */
export async function buildWebContext(target: string): Promise<string | null> {
  if (isHttpUrl(target)) {
    const text = await pageText(target);
    return text ? `// @web ${target}\n${text}` : null;
  }
  const results = await searchWeb(target, 5);
  const [first] = results;
  if (!first) return null;
  const list = results.map(({ title, url, snippet }, i) => `${i + 1}. ${title}\n   ${url}\n   ${snippet}`);
  const block = [`// @web search: ${target}`, ...list].join("\n");
  const text = await pageText(first.url);
  return text ? `${block}\n\n// @web top result · ${first.url}\n${text}` : block;
}
