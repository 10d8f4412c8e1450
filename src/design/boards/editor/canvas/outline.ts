import type { BoardLayer } from "../../../../lib/design/records.ts";

/**
 * The layer's box as a path, turned as the layer is; a line may go to the left or up from where it starts. The boxes
 * of many layers make one path: an element for each would cost a frame when a hundred are dragged.
 */
export function outlineOf({ x, y, w, h, rotation = 0 }: BoardLayer): string {
  const angle = (rotation * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [middleX, middleY] = [x + w / 2, y + h / 2];
  const [right, down] = [Math.max(1, Math.abs(w)) / 2, Math.max(1, Math.abs(h)) / 2];
  const corner = (dx: number, dy: number) =>
    `${middleX + dx * cos - dy * sin} ${middleY + dx * sin + dy * cos}`;
  return `M${corner(-right, -down)}L${corner(right, -down)}L${corner(right, down)}L${corner(-right, down)}z`;
}
