/** The link with which a team's server is given to the application. Any web page can make one. */
export const teamLink = (address: string): string => `tarnwick://team?server=${encodeURIComponent(address)}`;

/** The server's address as it is kept, or null when it can't be one: tokens go there, so only over HTTPS. */
export function readTeamAddress(text: string): string | null {
  const typed = text.trim();
  const url = URL.parse(/^\w+:\/\//.test(typed) ? typed : `https://${typed}`);
  if (!url?.hostname || url.username || url.password) return null;
  const isHere = ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname);
  return url.protocol === "https:" || (url.protocol === "http:" && isHere) ? url.origin : null;
}
