/** What the browser would offer by itself, and nobody expects of an application's window. */
import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { isRecord } from "../../../src/lib/isRecord.ts";
import { writeFileAtomic } from "../../../system/atomicFile.ts";

type Preferences = { [name: string]: unknown };

const OWN_PREFERENCES = {
  // The browser would keep passwords and keys of this application in its profile, which no keychain protects.
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_enabled: false, password_manager_leak_detection: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // A bubble over the window, which tells of a finished download by itself.
  download_bubble: { partial_view_enabled: false },
  // Suggestions would send marked text to a search engine.
  search: { suggest_enabled: false },
  payments: { can_make_payment_enabled: false },
};

function laidOver(below: Preferences, above: Preferences): Preferences {
  const joined = Object.entries(above).map(([name, value]): [string, unknown] => {
    const known = below[name];
    return [name, isRecord(value) ? laidOver(isRecord(known) ? known : {}, value) : value];
  });
  return { ...below, ...Object.fromEntries(joined) };
}

/** Places the first window through the profile: the browser's switch would size all windows, also those of web pages. */
function firstPlacement(page: string, { width, height }: { width: number; height: number }): Preferences {
  const { pathname } = new URL(page);
  const place = { left: 0, top: 0, right: width, bottom: height, maximized: false };
  return { browser: { app_window_placement: { [`_${pathname}`]: place } } };
}

/**
 * Before the browser starts: it reads them once, and writes them when it ends. The window with the first page has the
 * given size until the user changes it.
 */
export async function preparePreferences(
  profile: string,
  firstPage: string,
  size: { width: number; height: number },
): Promise<void> {
  const file = path.join(profile, "Default", "Preferences");
  const text = await readFile(file, "utf8").catch(() => "{}");
  let known: unknown;
  try {
    known = JSON.parse(text);
  } catch {
    // Torn by a crash: the browser would begin anew as well.
  }
  const kept = laidOver(firstPlacement(firstPage, size), isRecord(known) ? known : {});
  const next = JSON.stringify(laidOver(kept, OWN_PREFERENCES));
  if (next === text) return;
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await writeFileAtomic(file, next, { mode: 0o600 });
}
