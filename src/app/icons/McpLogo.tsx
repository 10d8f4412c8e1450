import { getMcpBrand } from "../../services/mcp/brand.ts";
import "./mcpLogo.css";

export interface McpLogoProps {
  /** Name of the server. */
  id: string;
  label?: string;
  /** Pixels. */
  size?: number;
}

/** The tile that an MCP server is known by. */
export function McpLogo({ id, label, size = 28 }: McpLogoProps) {
  const brand = getMcpBrand(id, label);
  const style = {
    width: size,
    height: size,
    fontSize: Math.round(size * 0.4),
    color: brand.ink,
    background: `color-mix(in srgb, ${brand.hex} 14%, transparent)`,
    borderColor: `color-mix(in srgb, ${brand.hex} 32%, transparent)`,
  };
  return (
    <span className="mcp-logo" style={style} data-tip={brand.label}>
      {brand.monogram}
    </span>
  );
}
