/** The colours of command output. */

/** Eight colours and their bright forms: black, red, green, yellow, blue, magenta, cyan, white. */
export const ANSI_DARK_PALETTE = [
  "#000000",
  "#cd3131",
  "#0dbc79",
  "#e5e510",
  "#2472c8",
  "#bc3fbc",
  "#11a8cd",
  "#e5e5e5",
  "#666666",
  "#f14c4c",
  "#23d18b",
  "#f5f543",
  "#3b8eea",
  "#d670d6",
  "#29b8db",
  "#e5e5e5",
] as const;
export const ANSI_LIGHT_PALETTE = [
  "#000000",
  "#cd3131",
  "#00bc00",
  "#949800",
  "#0451a5",
  "#bc05bc",
  "#0598bc",
  "#555555",
  "#666666",
  "#cd3131",
  "#14ce14",
  "#b5ba00",
  "#0451a5",
  "#bc05bc",
  "#0598bc",
  "#a5a5a5",
] as const;

/** Channels outside 0 to 255 are taken as the nearest of them. */
export function rgbHex(...channels: [red: number, green: number, blue: number]): string {
  const digits = channels.map((channel) => Math.max(0, Math.min(255, channel)).toString(16).padStart(2, "0"));
  return `#${digits.join("")}`;
}

/** The 16 named colours, a cube of 6 × 6 × 6, and greys. */
export function ansi256Color(n: number): string {
  if (n < 16) return ANSI_DARK_PALETTE[Math.max(0, n)] as string;
  if (n >= 232) {
    const grey = 8 + (n - 232) * 10;
    return rgbHex(grey, grey, grey);
  }
  const level = (step: number) => (step === 0 ? 0 : 55 + 40 * step);
  const place = n - 16;
  return rgbHex(level(Math.floor(place / 36)), level(Math.floor((place % 36) / 6)), level(place % 6));
}
