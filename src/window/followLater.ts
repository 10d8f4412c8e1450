/** Starts something that goes on as long as the window, with code that the first picture doesn't need. */
export function followLater(load: () => Promise<() => () => void>): () => void {
  let ended = false;
  let stop = () => {};
  void load().then((follow) => {
    if (!ended) stop = follow();
  });
  return () => {
    ended = true;
    stop();
  };
}
