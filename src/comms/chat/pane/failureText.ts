import { cloudErrorText } from "../../../services/controlPlane/client.ts";

/** The gateway's refusals are kept as they came, with status and reply; people get the sentence in it. */
export function failureText(error: string): string {
  const [, status, body = ""] = /^chat failed: (\d+) ?(.*)$/s.exec(error) ?? [];
  return status ? cloudErrorText(body, error) : error;
}
