/**
 * Saves text or a Blob under a given name by clicking a temporary link.
 */
const RELEASE_MS = 5000;

export const downloadTextFile = (name: string, text: string, type: string): void =>
  downloadFile(name, new Blob([text], { type }));

export function downloadFile(name: string, content: Blob): void {
  const url = URL.createObjectURL(content);
  const link = document.createElement("a");
  link.href = url;
  link.download = name;
  link.click();
  // The click only starts the download, which still needs the URL.
  setTimeout(() => URL.revokeObjectURL(url), RELEASE_MS);
}
