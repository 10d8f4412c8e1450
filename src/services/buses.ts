/**
 * Requests between parts of the window that do not mount one another.
 *
 * A request goes to everyone who listens at that moment. With nobody there the newest one waits for the
 * part that is about to mount, such as the agents window after a change of views, and is dropped when
 * none comes in time.
 */
export const BUS_RETENTION_MS = 2000;

export interface Bus<T> {
  publish(value: T): void;
  subscribe(listener: (value: T) => void): () => void;
}

export function createBus<T>(): Bus<T> {
  const listeners = new Set<(value: T) => void>();
  let waiting: { value: T; since: number } | null = null;
  return {
    publish(value) {
      if (listeners.size === 0) waiting = { value, since: Date.now() };
      else for (const listener of [...listeners]) listener(value);
    },
    subscribe(listener) {
      listeners.add(listener);
      if (waiting && Date.now() - waiting.since <= BUS_RETENTION_MS) {
        const { value } = waiting;
        waiting = null;
        // Not before the subscriber has returned from subscribing.
        queueMicrotask(() => listener(value));
      }
      return () => listeners.delete(listener);
    },
  };
}

export type ComposerCommand =
  /** Select an agent mode. */
  | { type: "mode"; mode: string }
  /** Select a model. */
  | { type: "model"; id: string }
  /** Start over with an empty composer. */
  | { type: "new-agent" }
  /** Put the skill's slash command in front of the text. */
  | { type: "skill"; name: string }
  | { type: "focus" };

const composerCommands = createBus<ComposerCommand>();
export const publishComposerCommand = composerCommands.publish;
export const subscribeComposerCommands = composerCommands.subscribe;

/** To start over with an agent, whatever is on the screen. */
const newAgents = createBus<void>();
export const requestNewAgent = newAgents.publish;
export const subscribeNewAgent = newAgents.subscribe;

/** Ids of the docked tools: "terminal", "browser", "editor", "scm"… */
const dockTools = createBus<string>();
export const requestDockTool = dockTools.publish;
export const subscribeDockTool = dockTools.subscribe;

/** Addresses to show in the browser pane. */
const pages = createBus<string>();
export const requestPage = pages.publish;
export const subscribePages = pages.subscribe;

/** Ids of pages of the settings window. */
const settings = createBus<string>();
export const requestSettings = settings.publish;
export const subscribeSettings = settings.subscribe;

/** For the list of all commands. */
const commandLists = createBus<void>();
export const requestCommands = commandLists.publish;
export const subscribeCommands = commandLists.subscribe;

const agents = createBus<string>();
export const requestOpenAgent = (id: string): void => {
  if (id) agents.publish(id);
};
export const subscribeOpenAgent = agents.subscribe;

/** Texts to find in a conversation, by its id: it may only be about to open. */
const searches = new Map<string, Bus<string>>();
export function searchesIn(id: string): Bus<string> {
  const bus = searches.get(id) ?? createBus<string>();
  searches.set(id, bus);
  return bus;
}

const modules = createBus<string>();
export const requestOpenModule = (id: string): void => {
  if (id) modules.publish(id);
};
export const subscribeOpenModule = modules.subscribe;
