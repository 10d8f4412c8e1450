/** What the parts of the drawn layer share. */
import type { FromSurface } from "./protocol.ts";

export type Post = (message: FromSurface) => void;
export type CreateElement = <K extends keyof HTMLElementTagNameMap>(
  tag: K,
  properties: Record<string, unknown>,
  ...children: (Node | string)[]
) => HTMLElementTagNameMap[K];

export interface Layer {
  root: ShadowRoot;
  element: CreateElement;
  post: Post;
}

/** Properties that are no attributes of the element are set as such: `onclick`, `textContent`. */
export function element(tag: string, properties: Record<string, unknown>, ...children: (Node | string)[]) {
  const created = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    if (name in created) (created as unknown as Record<string, unknown>)[name] = value;
    else if (value !== undefined) created.setAttribute(name, String(value));
  }
  created.append(...children);
  return created;
}
