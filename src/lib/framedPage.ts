/**
 * The header that every request of a page in the browser pane bears on its way to this computer. Services without a login of their own on
 * this computer refuse it: a page of theirs in the pane would run what others wrote under their address.
 */
export const FRAMED_PAGE_HEADER = "x-tarnwick-framed-page";

/** Its value when the pane's proxy passes the request on. */
export const RELAYED_PAGE = "1";

export const FRAMED_PAGE_REFUSAL = "Tarnwick doesn't show its own services in the browser pane.";

/** Each site in the pane has a host name of its own, made from the SHA-256 of the site's origin in hex digits. */
export const framedHostLabel = (originHash: string): string => `site-${originHash.slice(0, 16)}`;

/** The attribute by whose value the shell finds the frame of a pane. */
export const PANE_FRAME = "data-pane";

/** Tells the frames apart whose pages ask the user something. */
export const ASKING_FRAME = "data-asking";

/** What whoever shows a frame offers on a right click in it: labels in the attribute, the chosen one as the event's detail. */
export const FRAME_COMMANDS = {
  attribute: "data-commands",
  event: "frame-command",
  /** The attribute with the origin of the frame's site, which links in it name by this pattern when it has another one there. */
  site: "data-site",
  framedOrigin: `^http://${framedHostLabel("\\w{16}")}\\.localhost:\\d+`,
};
