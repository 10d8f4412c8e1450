import type { CSSProperties } from "react";
import { CODICON_PATHS } from "./codiconPaths.ts";

export type CodiconName = keyof typeof CODICON_PATHS;

export interface CodiconProps {
  name: CodiconName;
  /** Pixels. */
  size?: number;
  className?: string;
  style?: CSSProperties;
}

/** A filled glyph for something done to code or files, in the text's colour. */
export function Codicon({ name, size = 16, className, style }: CodiconProps) {
  const [grid, path] = CODICON_PATHS[name];
  return (
    <svg
      viewBox={`0 0 ${grid} ${grid}`}
      width={size}
      height={size}
      className={className}
      style={{ flexShrink: 0, ...style }}
      fill="currentColor"
      aria-hidden="true"
      focusable="false"
    >
      <path d={path} fillRule="evenodd" />
    </svg>
  );
}
