/** The pages that were visited in one pane, and the shown one. */
interface PageHistory {
  urls: readonly string[];
  index: number;
  /** The pane has asked for the shown page, which may send its visitor on. */
  arriving: boolean;
}

export const startHistory = (url: string): PageHistory => ({ urls: [url], index: 0, arriving: true });

export const currentUrl = ({ urls, index }: PageHistory): string => urls[index] ?? "";

export function visitPage(history: PageHistory, url: string): PageHistory {
  if (url === currentUrl(history)) return history;
  const urls = [...history.urls.slice(0, history.index + 1), url];
  return { urls, index: urls.length - 1, arriving: true };
}

export function stepInHistory(history: PageHistory, step: -1 | 1): PageHistory {
  const index = Math.max(0, Math.min(history.urls.length - 1, history.index + step));
  return index === history.index ? history : { ...history, index, arriving: true };
}

/** The page tells where it is: the end of the pane's own request, or a step that the user took in the page. */
export function pageShown(history: PageHistory, url: string): PageHistory {
  if (!history.arriving) return { ...visitPage(history, url), arriving: false };
  return { ...history, arriving: false, urls: history.urls.with(history.index, url) };
}
