/** The prompt of a question whose answer is made of what is offered; the practice model takes it apart again. */
const REQUEST = "\n\nThe request:\n";

export const writeOffer = (offered: readonly object[], request: string): string =>
  JSON.stringify(offered) + REQUEST + request;

export function readOffer<Offered>(prompt: string): { offered: Offered[]; request: string } {
  const at = prompt.indexOf(REQUEST);
  return { offered: JSON.parse(prompt.slice(0, at)), request: prompt.slice(at + REQUEST.length) };
}
