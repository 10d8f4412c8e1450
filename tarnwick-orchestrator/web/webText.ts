/** Pages of the web as text. They may be made to take for ever, so they are read apart from the service. */
import { createLimitedWork } from "../../system/limitedWork.ts";

const LIMIT = { limitMs: 10_000, tooMuch: "This page takes too long to read." };

interface Page {
  text: string;
  url: string;
}

/** By name, as the packed service has other code around it. */
const HERE = new URL("./webText.ts", import.meta.url);
export const readPage = createLimitedWork<Page, string>(HERE, "pageText", LIMIT);
export const readResults = createLimitedWork<string, string>(HERE, "resultsText", LIMIT);

const MAX_RESULTS = 8;
const skipped = (names: string[]) => names.map((selector) => ({ selector, format: "skip" }));

export async function pageText({ text, url }: Page): Promise<string> {
  const { htmlToText } = await import("html-to-text");
  return htmlToText(text, {
    wordwrap: false,
    selectors: [
      ...skipped(["img", "nav", "header", "footer", "form", "svg"]),
      {
        selector: "a",
        options: { baseUrl: new URL(url).origin, hideLinkHrefIfSameAsText: true, noAnchorUrl: true },
      },
    ],
  });
}

/** Title, address and a few words of each result; "" when there are none. */
export async function resultsText(html: string): Promise<string> {
  const { htmlToText } = await import("html-to-text");
  const text = htmlToText(html, {
    wordwrap: false,
    baseElements: { selectors: [".result", ".web-result"], returnDomByDefault: false },
    limits: { maxBaseElements: MAX_RESULTS },
    selectors: [
      ...skipped(["img", "form", ".result__extras"]),
      { selector: "a", options: { ignoreHref: true } },
      { selector: "a.result__a", format: "anchor", options: { linkBrackets: ["<", ">"] } },
      ...["h2", "h3"].map((selector) => ({ selector, options: { uppercase: false } })),
    ],
  });
  // Results lead through a redirect of the search site, which carries the target.
  return text.replace(/<[^<>\s]*[?&]uddg=([^&<>\s]+)[^<>\s]*>/g, (link, target: string) => {
    try {
      return `<${decodeURIComponent(target)}>`;
    } catch {
      return link;
    }
  });
}
