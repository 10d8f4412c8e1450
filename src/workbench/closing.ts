/** Nobody loses a running program or a typed text to a click: whatever closes a tool asks here first. */

const guards = new Map<string, () => Promise<boolean>>();

/** `mayClose` asks the user where something would be lost. Returns how to forget it. */
export function guardTool(name: string, mayClose: () => Promise<boolean>): () => void {
  guards.set(name, mayClose);
  return () => {
    if (guards.get(name) === mayClose) guards.delete(name);
  };
}

/** Before all of them go at once. */
export async function mayCloseTools(): Promise<boolean> {
  for (const mayClose of [...guards.values()]) if (!(await mayClose())) return false;
  return true;
}

export const mayCloseTool = async (name: string): Promise<boolean> => (await guards.get(name)?.()) ?? true;
