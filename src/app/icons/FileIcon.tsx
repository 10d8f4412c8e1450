import { type CSSProperties, useState } from "react";
import { defaultIconFile, iconFileFor } from "../../lib/fileIcons.ts";
import "./fileIcon.css";

export interface FileIconProps {
  name: string;
  isDir?: boolean;
  /** An opened folder. */
  open?: boolean;
  /** Pixels. */
  size?: number;
  style?: CSSProperties;
}

/** The coloured sign of a file's type. The name beside it says the same. */
export function FileIcon({ name, isDir = false, open = false, size = 16, style }: FileIconProps) {
  const file = iconFileFor(name, isDir, open);
  const [missing, setMissing] = useState("");
  return (
    <img
      src={`/icons/${missing === file ? defaultIconFile(isDir, open) : file}`}
      width={size}
      height={size}
      alt=""
      aria-hidden="true"
      className="file-icon"
      draggable={false}
      style={{ display: "block", flexShrink: 0, ...style }}
      onError={() => setMissing(file)}
    />
  );
}
