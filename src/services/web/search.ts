/** Searches the web through a results page made for plain browsers. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { fetchUrlText } from "./pages.ts";
import { parseHtml } from "./parseHtml.ts";

export interface WebSearchResult {
  title: string;
  url: string;
  snippet: string;
}

/** Results lead through a redirect of the search site, which carries the target. */
export function searchResultUrl(href: string): string {
  try {
    const url = new URL(href, buildSettings.webSearchUrl);
    const target = url.searchParams.get("uddg");
    return target || url.href;
  } catch {
    return href;
  }
}

function readResult(element: Element): WebSearchResult | null {
  const link = element.querySelector("a.result__a");
  const title = link?.textContent?.trim();
  const href = link?.getAttribute("href");
  if (!title || !href) return null;
  const snippet = element.querySelector(".result__snippet")?.textContent?.trim() ?? "";
  return { title, url: searchResultUrl(href), snippet };
}

/** Never fails: a search that can't be made finds nothing. */
export async function searchWeb(query: string, max = 5): Promise<WebSearchResult[]> {
  try {
    const html = await fetchUrlText(`${buildSettings.webSearchUrl}?q=${encodeURIComponent(query)}`);
    const elements = parseHtml(html)?.querySelectorAll(".result, .web-result");
    return [...(elements ?? [])]
      .map(readResult)
      .filter((result) => result !== null)
      .slice(0, max);
  } catch {
    return [];
  }
}
