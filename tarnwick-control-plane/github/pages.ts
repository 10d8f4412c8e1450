/** GitHub gives its lists in pages. */

/** Asks for a path below the repository. */
export type AskRepository = (path: string) => Promise<Response>;

/** GitHub puts no more on one page. */
const PAGE_SIZE = 100;

export async function listAll<T>(
  ask: AskRepository,
  path: string,
  read: (page: Response) => Promise<T[]>,
): Promise<T[]> {
  const query = `${path}${path.includes("?") ? "&" : "?"}per_page=${PAGE_SIZE}`;
  const found: T[] = [];
  for (let number = 1; ; number++) {
    const page = await ask(`${query}&page=${number}`);
    const entries = await read(page);
    found.push(...entries);
    // An unchanged page may not tell that another one has come after it.
    const mayBeLast = entries.length < PAGE_SIZE;
    if (mayBeLast && !page.headers.get("link")?.includes('rel="next"')) return found;
  }
}
