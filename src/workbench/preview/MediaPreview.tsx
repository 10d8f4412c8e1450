/*
 * Fetches a file's bytes and shows them through an object URL in the element that suits the kind,
 * or offers them for download. The hook owns the request, the retry timer and the URL, and its
 * cleanup ends all three when the path or root changes or the component goes. The component only
 * draws the state it gets: loading, an error or a URL with its size.
 */
import { type ReactNode, useEffect, useState } from "react";
import { FileIcon } from "../../app/icons/FileIcon.tsx";
import type { FileKind } from "../../lib/fileKind.ts";
import { formatByteSize } from "../../lib/format/size.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { baseName } from "../../lib/paths.ts";
import { readFileBytes, UnreachableError } from "../../services/orchestrator/index.ts";
import "./mediaPreview.css";

interface MediaPreviewProps {
  path: string;
  root: string;
  kind: Exclude<FileKind, "code">;
}

/**
 * null while loading. The two others are told apart by the `error` key.
 */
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

const RETRY_MS = 3000;

function useFileBytes(path: string, root: string): Loaded {
  const [file, setFile] = useState<Loaded>(null);
  useEffect(() => {
    const request = new AbortController();
    const { signal } = request;
    // Kept outside `load` so that the cleanup can release the URL, which would otherwise hold the
    // bytes in memory.
    let url = "";
    let timer: ReturnType<typeof setTimeout>;
    const load = async () => {
      try {
        const bytes = await readFileBytes(path, root, signal);
        // Without this, bytes arriving after the cleanup would get a URL that is never released.
        if (signal.aborted) return;
        url = URL.createObjectURL(bytes);
        setFile({ url, size: bytes.size });
      } catch (error) {
        // Aborting makes the read fail as well; that must not appear as an error on the next file.
        if (signal.aborted) return;
        setFile({ error: messageOf(error) });
        // Only an unreachable service is tried again, every three seconds. Other errors stay until
        // the path or root changes.
        if (error instanceof UnreachableError) timer = setTimeout(load, RETRY_MS);
      }
    };
    // The cleanup has just revoked the previous URL, so the old state must not be drawn any
    // longer.
    setFile(null);
    void load();
    return () => {
      clearTimeout(timer);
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
