import { showError } from "../../app/notices/notices.ts";
import {
  foldImagesIntoMessage,
  lacksImages,
  withoutImageText,
  withUndescribed,
} from "../../services/controlPlane/index.ts";
import { readDraftImages, setDraftImages } from "../../services/draftImages.ts";
import { attachmentOf } from "../../services/images.ts";
import { steerSession } from "../../services/orchestrator/index.ts";
import { hasLastingFailure, isBusy, lastFailure } from "../session/record.ts";
import { cutsOf } from "../session/turns.ts";
import type { AgentFleet, AgentSession } from "../types.ts";
import type { SessionRuns } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

/** An agent goes on with what its service left unfinished. */
function canGoOn(session: AgentSession): boolean {
  const cuts = cutsOf(session);
  return cuts > 0 && cuts < MOST_CUTS && lastFailure(session)?.cut === true;
}

/** Under which the pictures of a waiting message are kept until they are described. */
const picturesOf = (id: string, entry: string) => `${id}, queued: ${entry}`;

function moved<T>(list: T[], from: number, to: number): T[] {
  const item = list[from];
  if (item === undefined || to < 0 || to >= list.length) return list;
  return list.toSpliced(from, 1).toSpliced(to, 0, item);
}

interface Sender {
  followUp: AgentFleet["followUp"];
  sendFirstQueued(id: string): Promise<void>;
  takeUpAgain(id: string): Promise<void>;
}

/** After so many cuts in a row, it may be the agent's work itself that ends the service. */
const MOST_CUTS = 5;

/** Follow-ups that wait until their thread has finished what it does. */
export function createQueue(sessions: SessionList, runs: SessionRuns, sender: Sender) {
  const { followUp, sendFirstQueued, takeUpAgain } = sender;
  /** Entries whose pictures a model still describes, with what becomes of them. They keep their place, and wait. */
  const describing = new Map<string, Promise<string>>();

  const enqueueFollowUp: AgentFleet["enqueueFollowUp"] = (id, text, pictures = []) => {
    const words = text.trim();
    if (!words) return;
    const entry = pictures.length > 0 ? withUndescribed(words, pictures.length) : words;
    if (pictures.length > 0) {
      setDraftImages(picturesOf(id, entry), pictures);
      void describe(id, entry, foldImagesIntoMessage(words, pictures));
    }
    changeQueue(id, (queue) => [...queue, entry]);
    sendNext(id);
  };

  async function describe(id: string, entry: string, description: Promise<string>): Promise<void> {
    describing.set(entry, description);
    const described = await description;
    describing.delete(entry);
    setDraftImages(picturesOf(id, entry), []);
    changeQueue(id, (queue) => (queue.includes(entry) ? queue.with(queue.indexOf(entry), described) : queue));
    sendNext(id);
  }

  /** Sends a message as soon as its thread is free, for callers that don't see what the thread does. */
  const followUpWhenFree: AgentFleet["followUpWhenFree"] = async (id, text, images, thumbnails) => {
    const session = sessions.get(id);
    if (!session || !isBusy(session)) return followUp(id, text, images, thumbnails);
    enqueueFollowUp(id, text, images?.length ? (thumbnails ?? []).map(attachmentOf) : []);
  };
  const reorderQueued = (id: string, from: number, to: number): void =>
    changeQueue(id, (queue) => moved(queue, from, to));
  const removeQueued = (id: string, index: number): void =>
    changeQueue(id, (queue) => (index in queue ? queue.toSpliced(index, 1) : queue));

  const handOverQueued: AgentFleet["handOverQueued"] = async (id, start) => {
    const entry = sessions.get(id)?.queued?.[0];
    if (entry === undefined) return false;
    const text = (await describing.get(entry)) ?? entry;
    const index = sessions.get(id)?.queued?.indexOf(text) ?? -1;
    // The message was sent as soon as its thread was free, or the user took it out.
    if (index < 0) return handOverQueued(id, start);
    removeQueued(id, index);
    try {
      await start(text);
    } catch (error) {
      changeQueue(id, (queue) => [text, ...queue]);
      sendNext(id);
      throw error;
    }
    return true;
  };

  /** Threads whose agent is being given something of the queue: until it has answered, it may have it or not. */
  const steering = new Map<string, Promise<boolean>>();

  const steerQueued = async (id: string, index: number): Promise<boolean> => {
    const entry = sessions.get(id)?.queued?.[index];
    if (entry === undefined) return false;
    const text = (await describing.get(entry)) ?? entry;
    const steered = (steering.get(id) ?? Promise.resolve()).then(() => steer(id, text));
    steering.set(id, steered);
    const isTaken = await steered;
    if (steering.get(id) === steered) {
      steering.delete(id);
      sendNext(id);
    }
    return isTaken;
  };

  async function steer(id: string, text: string): Promise<boolean> {
    const session = sessions.get(id);
    // Pressed twice, it is gone by now.
    if (!session?.queued?.includes(text)) return true;
    if (!session.sessionId || session.status !== "running") return false;
    if (!(await steerSession(session.sessionId, text))) return false;
    changeQueue(id, (queue) => (queue.includes(text) ? queue.toSpliced(queue.indexOf(text), 1) : queue));
    return true;
  }

  function changeQueue(id: string, change: (queue: string[]) => string[]): void {
    sessions.update(id, (session) => {
      const queue = session.queued ?? [];
      const next = change(queue);
      return next === queue ? session : { ...session, queued: next };
    });
  }

  /** Asked whenever a turn has ended: each gets one message to follow it, once the one before it is done. */
  function sendNext(id: string): void {
    const session = sessions.get(id);
    if (!session || isBusy(session) || steering.has(id) || runs.waiting(id)) return;
    const first = session.queued?.[0];
    // Where nothing waits behind it, the user decides about what they have just sent.
    const isCounted = first !== undefined || session.fromQueue;
    const mayBeCut = isCounted && session.status === "failed" && !session.archived;
    const isReady = first !== undefined && !describing.has(first);
    if (!mayBeCut && !isReady) return;
    if (!session.events) sessions.open(id).then(() => sendNext(id), showError);
    else if (mayBeCut && canGoOn(session)) void takeUpAgain(id);
    else if (isReady && !hasLastingFailure(session)) void sendFirstQueued(id);
  }
  runs.ends.add(sendNext);

  /** What an earlier window left waiting, perhaps before its pictures were described. */
  const sendWaiting = (): void => {
    for (const { id, queued = [] } of sessions.getAll()) {
      for (const entry of queued)
        if (lacksImages(entry) && !describing.has(entry)) void describe(id, entry, describeAnew(id, entry));
      sendNext(id);
    }
  };

  async function describeAnew(id: string, entry: string): Promise<string> {
    const pictures = await readDraftImages(picturesOf(id, entry));
    return pictures.length > 0 ? foldImagesIntoMessage(withoutImageText(entry), pictures) : entry;
  }

  return {
    enqueueFollowUp,
    followUpWhenFree,
    reorderQueued,
    removeQueued,
    handOverQueued,
    steerQueued,
    sendWaiting,
  };
}
