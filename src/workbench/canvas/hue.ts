import type { CSSProperties } from "react";

/** Gives an element one of the canvases' colours; the style sheet makes it readable in every theme. */
export const hue = (color: string, more?: CSSProperties): CSSProperties =>
  ({ "--hue": color, ...more }) as CSSProperties;
