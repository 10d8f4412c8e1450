const LENGTH = 8;

/** For things of one document; tells nothing apart that matters for safety. */
export function randomId(): string {
  let id = "";
  while (id.length < LENGTH) id += Math.floor(Math.random() * 36).toString(36);
  return id;
}
