/** How a chat names a model on this computer: "local:http://127.0.0.1:11434/v1|llama3.1". */
import { findModel, modelLabelForServedId } from "../models/index.ts";

const PREFIX = "local:";
/** An imported chat may name any address: with a query, it could do something else than answer. */
const LOOPBACK = /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?\/[^?#]*$/;

export const localModelId = (base: string, model: string): string => `${PREFIX}${base}|${model}`;
export const isLocalModelId = (id: string): boolean => id.startsWith(PREFIX);

/** null for anything but a model on this very computer. */
export function parseLocalModelId(id: string): { base: string; model: string } | null {
  const [, base = "", model = ""] = /^local:([^|]+)\|(.*)$/s.exec(id) ?? [];
  return LOOPBACK.test(`${base}/`) ? { base, model } : null;
}

export function chatModelLabel(id: string): string {
  const local = parseLocalModelId(id);
  return local ? `${local.model} · this computer` : (findModel(id)?.label ?? modelLabelForServedId(id) ?? id);
}
