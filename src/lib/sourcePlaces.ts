interface SourceMap {
  mappings?: string;
  sources?: string[];
  sourceRoot?: string;
  /** Of a script that was put together of several: a map for each part, in the order in which they stand there. */
  sections?: { offset: { line: number; column: number }; map: SourceMap }[];
}

/**
 * Development servers and builds change files on their way to the page. The maps that they send along lead back: answers a
 * trace with the places in the files that somebody has written. It runs in pages and is sent as text, so it stands alone.
 */
export function sourcePlaces(): (trace: string) => Promise<string> {
  const DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const PLACE = /(https?:\/\/[^\s()]+?):(\d+):(\d+)/g;
  const { fetch } = window;
  const maps = new Map<string, Promise<SourceMap | null>>();
  /** A page may throw the same error with each picture, and the map of a whole application is long. */
  const known = new Map<string, Promise<string | undefined>>();

  /** Nothing else is asked for once more: a script in the page itself bears its address, and a page may do something. */
  const scripts = new Set<string>();
  const noteScripts = (loaded: PerformanceEntryList) => {
    for (const { name, initiatorType } of loaded as PerformanceResourceTiming[])
      if (/^(script|link|other)$/.test(initiatorType)) scripts.add(name);
  };
  const loads = new PerformanceObserver((list) => noteScripts(list.getEntries()));
  loads.observe({ type: "resource", buffered: true });

  const read = async (url: string) => (await fetch(url, { cache: "force-cache" })).text();

  async function readMap(script: string): Promise<SourceMap | null> {
    const [, address = ""] =
      [...(await read(script)).matchAll(/\/[/*][#@] sourceMappingURL=([^\s*]+)/g)].at(-1) ?? [];
    if (!address) return null;
    const [, inside] = /^data:[^,]*;base64,(.*)/.exec(address) ?? [];
    // The page's policy may keep it from fetching what it has already.
    const text = inside
      ? new TextDecoder().decode(Uint8Array.from(atob(inside), (sign) => sign.charCodeAt(0)))
      : await read(new URL(address, script).href);
    return JSON.parse(text) as SourceMap;
  }

  function numbersIn(segment: string): number[] {
    const numbers: number[] = [];
    let value = 0;
    let shift = 0;
    for (const digit of segment) {
      const bits = DIGITS.indexOf(digit);
      value += (bits & 31) << shift;
      shift += 5;
      if (bits > 31) continue;
      numbers.push(value & 1 ? -(value >> 1) : value >> 1);
      value = 0;
      shift = 0;
    }
    return numbers;
  }

  /** All counted from 0. */
  function lookUp(mappings: string, line: number, column: number): number[] | undefined {
    const at = [0, 0, 0];
    let found: number[] | undefined;
    for (const [index, segments] of mappings
      .split(";")
      .slice(0, line + 1)
      .entries()) {
      let start = 0;
      for (const segment of segments.split(",")) {
        const [moved, ...steps] = numbersIn(segment);
        if (moved === undefined) continue;
        start += moved;
        for (const part of [0, 1, 2]) at[part] = (at[part] ?? 0) + (steps[part] ?? 0);
        if (index === line && start <= column && steps.length > 0) found = [...at];
      }
    }
    return found;
  }

  function findPlace(map: SourceMap, script: string, line: number, column: number): string | undefined {
    const part = map.sections?.findLast(
      ({ offset }) => offset.line < line || (offset.line === line && offset.column <= column),
    );
    if (part) {
      const { offset } = part;
      const start = offset.line === line ? offset.column : 0;
      return findPlace(part.map, script, line - offset.line, column - start);
    }
    const [source = -1, row = 0, start = 0] = lookUp(map.mappings ?? "", line, column) ?? [];
    const name = map.sources?.[source];
    return name && `${new URL((map.sourceRoot ?? "") + name, script)}:${row + 1}:${start + 1}`;
  }

  async function placeOf(script: string, line: number, column: number): Promise<string | undefined> {
    noteScripts(loads.takeRecords());
    if (!scripts.has(script)) return undefined;
    const reading = maps.get(script) ?? readMap(script).catch(() => null);
    maps.set(script, reading);
    const map = await reading;
    return map ? findPlace(map, script, line - 1, column - 1) : undefined;
  }

  return async (trace) => {
    const places = [...trace.matchAll(PLACE)];
    const found = await Promise.all(
      places.map(([place, script = "", line, column]) => {
        const looking =
          known.get(place) ?? placeOf(script, Number(line), Number(column)).catch(() => undefined);
        known.set(place, looking);
        return looking;
      }),
    );
    let next = 0;
    return trace.replace(PLACE, (place) => found[next++] ?? place);
  };
}
