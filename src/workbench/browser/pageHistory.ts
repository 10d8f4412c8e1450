/** The pages that were visited in one pane, and the shown one. */
interface PageHistory {
  urls: readonly string[];
  index: number;
  /** The pane has asked for the shown page, which may send its visitor on. */
  arriving: boolean;
  /** Where its visitor is until the page arrives, and stays if none does. */
  left: PageHistory | null;
}

export const startHistory = (url: string): PageHistory => ({
  urls: [url],
  index: 0,
  arriving: true,
  left: null,
});

const shownIn = (history: PageHistory) => (history.arriving ? history.left : history);

export const currentUrl = ({ urls, index }: PageHistory): string => urls[index] ?? "";

export function visitPage(history: PageHistory, url: string): PageHistory {
  if (url === currentUrl(history)) return history;
  const urls = [...history.urls.slice(0, history.index + 1), url];
  return { urls, index: urls.length - 1, arriving: true, left: shownIn(history) };
}

export function stepInHistory(history: PageHistory, step: -1 | 1): PageHistory {
  const index = Math.max(0, Math.min(history.urls.length - 1, history.index + step));
  return index === history.index ? history : { ...history, index, arriving: true, left: shownIn(history) };
}

/** The page tells where it is: the end of the pane's own request, or a step that the user took in the page. */
export function pageShown(history: PageHistory, url: string): PageHistory {
  if (!history.arriving) return { ...visitPage(history, url), arriving: false, left: null };
  return { ...history, arriving: false, left: null, urls: history.urls.with(history.index, url) };
}

/** The page that was asked for doesn't come: it was a download, or the shown one asked its visitor, who stays. */
export const pageStayed = (history: PageHistory): PageHistory => shownIn(history) ?? history;
