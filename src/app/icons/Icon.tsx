/*
 * Draws a pictogram by name as an inline SVG on a 24 by 24 grid. Line icons and filled marks share
 * one lookup table, and membership in the filled set decides how a name is painted: line icons get
 * a stroke in the text's colour, filled marks a fill and no stroke.
 */
import type { CSSProperties } from "react";
import { LINE_ICON_PATHS } from "./linePaths.ts";
import { VENDOR_LOGO_PATHS } from "./vendorLogos.ts";

/** Twelve dots in staggered rows of two and three. */
const MAKER_MARK_PATH = [4, 8, 12, 16, 20]
  .flatMap((y, row) => (row % 2 ? [5, 12, 19] : [8.5, 15.5]).map((x) => dot(x, y, 1.7)))
  .join("");

/**
 * Two half-circle arcs close the circle, since a single arc can't end where it starts: dot(5, 8,
 * 1) starts at 4 8, goes 2 to the right and 2 back.
 */
function dot(x: number, y: number, radius: number): string {
  return `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0 ${-2 * radius} 0z`;
}

const FILLED_PATHS = { "vendor-ostrel": MAKER_MARK_PATH, ...VENDOR_LOGO_PATHS };
const ICON_PATHS = { ...LINE_ICON_PATHS, ...FILLED_PATHS };
const FILLED_ICONS: ReadonlySet<string> = new Set(Object.keys(FILLED_PATHS));
export type IconName = keyof typeof ICON_PATHS;

export interface IconProps {
  name: IconName;
  /** Pixels. */
  size?: number;
  className?: string;
  style?: CSSProperties;
  strokeWidth?: number;
  fill?: string;
}

/** A pictogram in the text's colour. It says nothing to a screen reader: the control around it has the name. */
export function Icon({ name, size = 16, className, style, strokeWidth = 1.6, fill = "none" }: IconProps) {
  const filled = FILLED_ICONS.has(name);
  // A filled mark stays one path, so that evenodd can cut holes between its subpaths. A line icon
  // is split at each space before an M: "M1 1h2 M5 5h2" becomes two paths.
  const paths = filled ? [ICON_PATHS[name]] : ICON_PATHS[name].split(/ (?=M)/);
  return (
    <svg
      viewBox="0 0 24 24"
      width={size}
      height={size}
      className={className}
      style={{ flexShrink: 0, ...style }}
      fill={filled ? "currentColor" : fill}
      stroke={filled ? "none" : "currentColor"}
      strokeWidth={filled ? 0 : strokeWidth}
      fillRule="evenodd"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      focusable="false"
    >
      {paths.map((path) => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
