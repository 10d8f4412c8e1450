import { relativeLuminance } from "../../lib/color.ts";
import { capitalize } from "../../lib/format/capitalize.ts";
import { KNOWN_BRANDS } from "./knownBrands.ts";

/** How an MCP server is named and tinted where its tools appear. */
export interface McpBrand {
  id: string;
  label: string;
  /** "#" and six hexadecimal digits. */
  hex: string;
  /** Address of a one-coloured image; absent for most. */
  markUrl?: string;
  /** Stands in for it. */
  monogram: string;
  /** Colour of the monogram. */
  ink: string;
}

const FALLBACK_COLORS = [
  "#58a6ff",
  "#3fb950",
  "#bc8cff",
  "#f0883e",
  "#e05561",
  "#2dd4bf",
  "#e3b341",
  "#f778ba",
];
const MIN_INK_LUMINANCE = 0.06;
const MAX_INK_LUMINANCE = 0.3;

const partsOf = (text: string) => text.split(/[-_.\s]+/).filter(Boolean);

/** "google-drive" → "Google Drive". */
export const defaultConnectorLabel = (id: string): string => partsOf(id).map(capitalize).join(" ") || id;

export function brandMonogram(label: string): string {
  const [first, second] = partsOf(label);
  if (!first) return "?";
  return (second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2)).toUpperCase();
}

/** Gives an id the same colour everywhere. */
function fallbackBrandColor(id: string): string {
  let sum = 0;
  for (const char of id) sum = (sum * 31 + (char.codePointAt(0) ?? 0)) % 65_521;
  return FALLBACK_COLORS[sum % FALLBACK_COLORS.length] as string;
}

/** Very dark and very light colours are mixed with the text's, so that they stay legible on every theme. */
function readableInk(hex: string): string {
  const luminance = relativeLuminance(hex);
  const isLegible = luminance >= MIN_INK_LUMINANCE && luminance <= MAX_INK_LUMINANCE;
  return isLegible ? hex : `color-mix(in srgb, ${hex} 40%, var(--text))`;
}

export function getMcpBrand(id: string, label?: string): McpBrand {
  const shown = label?.trim() || defaultConnectorLabel(id);
  const known = Object.hasOwn(KNOWN_BRANDS, id) ? KNOWN_BRANDS[id] : undefined;
  const hex = known?.color ?? fallbackBrandColor(id);
  return {
    id,
    label: shown,
    hex,
    ...(known?.mark && { markUrl: `/mcp/${id}.svg` }),
    monogram: brandMonogram(shown),
    ink: readableInk(hex),
  };
}
