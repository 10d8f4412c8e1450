import { buildSettings } from "../../lib/buildSettings.ts";

const LOCAL = /^(localhost|127\.0\.0\.1)(:\d+)?(\/.*)?$/;
const DOTTED_HOST = /^[\w-]+(\.[\w-]+)+(:\d+)?(\/.*)?$/;

/** The address that a typed text means; what is no address is searched for. null for a blank text. */
export function normalizeBrowserUrl(typed: string): string | null {
  const text = typed.trim();
  if (!text) return null;
  if (/^(https?:\/\/|file:\/\/|\/)/.test(text)) return text;
  if (LOCAL.test(text) || DOTTED_HOST.test(text)) return `http://${text}`;
  return `${buildSettings.webSearchUrl}?q=${encodeURIComponent(text)}`;
}
