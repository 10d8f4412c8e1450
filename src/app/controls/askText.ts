/**
 * Asks for a short text. Answers it without the blanks around it, or null when the user cancels. The menu
 * that leads here closes first: the prompt holds the page still.
 */
export async function askText(question: string, start = ""): Promise<string | null> {
  await new Promise(requestAnimationFrame);
  await new Promise((resolve) => setTimeout(resolve));
  return window.prompt(question, start)?.trim() ?? null;
}
