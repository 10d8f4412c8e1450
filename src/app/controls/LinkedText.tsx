import type { ReactNode } from "react";
import { WEB_ADDRESS } from "../../lib/webAddress.ts";
import { openWebLink } from "../../services/openWebLink.ts";
import { loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import { useStored } from "../useStored.ts";
import "./linkedText.css";

const ADDRESSES = new RegExp(WEB_ADDRESS, "gi");

interface Props {
  text: string;
  /** The window says it itself, and wants the address to be followed. */
  own?: boolean;
}

/** What a program has written. Its web addresses can be followed when the user wants that. */
export function LinkedText({ text, own = false }: Props) {
  const isLinked = useStored(onSettingsChange, loadSettings).autoParseLinks || own;
  if (!isLinked || !text.includes("://")) return text;
  const parts: ReactNode[] = [];
  let end = 0;
  for (const { 0: url, index } of text.matchAll(ADDRESSES)) {
    parts.push(
      text.slice(end, index),
      <button key={index} type="button" className="linked-text" onClick={() => openWebLink(url)}>
        {url}
      </button>,
    );
    end = index + url.length;
  }
  return [...parts, text.slice(end)];
}
