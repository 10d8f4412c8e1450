/** Files that a file explorer has cut or copied; every explorer of the window can paste them. */
export interface ExplorerClipboard {
  path: string;
  name: string;
  root: string;
  op: "cut" | "copy";
}
export const explorerClipboard: { current: ExplorerClipboard | null } = { current: null };

export async function copyToClipboard(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // Refused, for instance, while the window is not the active one.
    copyThroughSelection(text);
  }
}

function copyThroughSelection(text: string): void {
  const area = document.createElement("textarea");
  area.value = text;
  area.style.position = "fixed";
  area.style.opacity = "0";
  const focused = document.activeElement;
  document.body.append(area);
  area.select();
  document.execCommand("copy");
  area.remove();
  if (focused instanceof HTMLElement) focused.focus();
}
