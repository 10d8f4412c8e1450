import { useState } from "react";
import { getMcpBrand } from "../../services/mcp/brand.ts";
import "./mcpLogo.css";

export interface McpLogoProps {
  /** Name of the server. */
  id: string;
  label?: string;
  /** Pixels. */
  size?: number;
  /** Tooltip; the service's name when it is absent. */
  title?: string;
  /** Address of an image that takes the place of the service's mark. */
  src?: string;
}

/** The tile that an MCP server is known by: an image where there is one, else two letters. */
export function McpLogo({ id, label, size = 28, title, src }: McpLogoProps) {
  const brand = getMcpBrand(id, label);
  const [isBroken, setBroken] = useState(false);
  const style = {
    width: size,
    height: size,
    fontSize: Math.round(size * 0.4),
    color: brand.ink,
    background: `color-mix(in srgb, ${brand.hex} 14%, transparent)`,
    borderColor: `color-mix(in srgb, ${brand.hex} 32%, transparent)`,
  };
  const imageSize = Math.round(size * 0.6);
  return (
    <span className="mcp-logo" style={style} data-tip={title ?? brand.label}>
      {src && !isBroken ? (
        <img
          src={src}
          alt=""
          width={imageSize}
          height={imageSize}
          draggable={false}
          onError={() => setBroken(true)}
        />
      ) : brand.markUrl ? (
        <span
          className="mcp-mark"
          aria-hidden="true"
          style={{ width: imageSize, height: imageSize, maskImage: `url("${brand.markUrl}")` }}
        />
      ) : (
        brand.monogram
      )}
    </span>
  );
}
