/** The pages that were visited in one pane, and the shown one. */
interface PageHistory {
  urls: readonly string[];
  /** Where each lies in the browser's own history of the frame; "" until its page has told it. */
  slots: readonly string[];
  index: number;
  /** The pane has asked for the shown page, which may send its visitor on. */
  arriving: boolean;
  /** Where its visitor is until the page arrives, and stays if none does. */
  left: PageHistory | null;
}

export const startHistory = (url: string): PageHistory => ({
  urls: [url],
  slots: [""],
  index: 0,
  arriving: true,
  left: null,
});

const shownIn = (history: PageHistory) => (history.arriving ? history.left : history);

export const currentUrl = ({ urls, index }: PageHistory): string => urls[index] ?? "";

export const visitPage = (history: PageHistory, url: string): PageHistory =>
  url === currentUrl(history) ? history : addPage(history, url);

function addPage(history: PageHistory, url: string): PageHistory {
  const urls = [...history.urls.slice(0, history.index + 1), url];
  const slots = [...history.slots.slice(0, history.index + 1), ""];
  return { urls, slots, index: urls.length - 1, arriving: true, left: shownIn(history) };
}

/** The shown page is to come once more, maybe as another one in the browser's own history. */
export const askAgain = (history: PageHistory): PageHistory => ({
  ...history,
  arriving: true,
  left: shownIn(history),
});

export function stepInHistory(history: PageHistory, step: -1 | 1): PageHistory {
  const index = Math.max(0, Math.min(history.urls.length - 1, history.index + step));
  return index === history.index ? history : { ...askAgain(history), index };
}

/** The page tells where it is: the end of the pane's own request, or a step that the user took in the page. */
export function pageShown(history: PageHistory, url: string, slot = ""): PageHistory {
  const { left } = history;
  const passed = left?.slots.findIndex((other, at) => other === slot && left.urls[at] === url) ?? -1;
  // Whoever is on the way to another page still hears from the one before, and from those in between.
  if (left && slot && slot !== history.slots[history.index] && passed >= 0)
    return { ...history, left: { ...left, index: passed } };
  const arrived = { arriving: false, left: null };
  const inPlace = (now: PageHistory) => ({
    ...now,
    ...arrived,
    urls: now.urls.with(now.index, url),
    slots: now.slots.with(now.index, slot),
  });
  if (history.arriving || (slot && slot === history.slots[history.index])) return inPlace(history);
  if (!slot || !history.slots[history.index]) return inPlace(visitPage(history, url));
  // The page went back or forward by itself.
  const known = history.slots.findIndex((other, at) => other === slot && history.urls[at] === url);
  // A form may be answered at its own address: the way back leads to what was typed into it.
  return known < 0 ? inPlace(addPage(history, url)) : { ...history, ...arrived, index: known };
}

/** The page that was asked for doesn't come: it was a download, or the shown one asked its visitor, who stays. */
export const pageStayed = (history: PageHistory): PageHistory => shownIn(history) ?? history;
