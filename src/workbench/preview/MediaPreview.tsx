import { type ReactNode, useEffect, useState } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import type { FileKind } from "../../lib/fileKind.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import { baseName } from "../../lib/paths.ts";
import { rawFileUrl } from "../../services/orchestrator/index.ts";
import "./mediaPreview.css";

interface MediaPreviewProps {
  path: string;
  root: string;
  kind: Exclude<FileKind, "code">;
}

type Loaded = { url: string; size: number } | { error: string } | null;

/** A file that is no text, drawn as what it is. */
export function MediaPreview({ path, root, kind }: MediaPreviewProps) {
  const file = useFileBytes(path, root);
  const name = baseName(path);
  if (!file) return <Notice name={name}>Loading preview…</Notice>;
  if ("error" in file) return <Notice name={name}>{file.error}</Notice>;
  const { url, size } = file;
  // biome-ignore-start lint/a11y/useMediaCaption: files of the user's own, without captions
  switch (kind) {
    case "pdf":
      return <iframe className="media-frame" src={url} title={name} />;
    case "image":
      return (
        <div className="media media-image">
          <img src={url} alt={name} />
        </div>
      );
    case "audio":
      return (
        <Notice name={name}>
          <audio src={url} controls />
        </Notice>
      );
    case "video":
      return (
        <div className="media">
          <video src={url} controls />
        </div>
      );
    default:
      return (
        <Notice name={name}>
          <p>This is a binary file · {formatByteSize(size)} and can't be shown in the editor.</p>
          <a href={url} download={name}>
            Save a copy
          </a>
        </Notice>
      );
  }
  // biome-ignore-end lint/a11y/useMediaCaption: see above
}

function useFileBytes(path: string, root: string): Loaded {
  const [file, setFile] = useState<Loaded>(null);
  useEffect(() => {
    const address = rawFileUrl(path, root);
    if (!address) {
      setFile({ error: "Preview isn't available for files in a remote GitHub repo." });
      return;
    }
    const request = new AbortController();
    let url = "";
    const load = async () => {
      const reply = await fetch(address, { signal: request.signal });
      if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
      const bytes = await reply.blob();
      if (request.signal.aborted) return;
      url = URL.createObjectURL(bytes);
      setFile({ url, size: bytes.size });
    };
    setFile(null);
    load().catch((error: Error) => !request.signal.aborted && setFile({ error: error.message }));
    return () => {
      request.abort();
      URL.revokeObjectURL(url);
    };
  }, [path, root]);
  return file;
}

const Notice = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="media media-notice">
    <FileIcon name={name} size={32} />
    <strong>{name}</strong>
    {children}
  </div>
);
