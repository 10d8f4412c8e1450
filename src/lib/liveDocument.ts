/**
 * A document that several people change at the same time.
 *
 * All changes go through one hub, which passes them on in one order and tells the sender when that is done.
 * Everybody applies them in that order; own changes that are still on their way stand on top meanwhile, and are
 * applied anew after each one that arrives. So all end up with the same, whatever happens at once.
 *
 * After a broken connection, an editor goes on from what the others have by then, or from the stored document when
 * nobody is there. Both say which changes they have seen. So this editor knows which parts of its own document are
 * news to them, and tells these anew; all else was deleted or written anew since, and must not come back. The same
 * news may come from several editors: each part names the change that it comes from, and counts once.
 */
import { type ChangeId, createHeardChanges, type HeardChanges } from "./heardChanges.ts";

/**
 * How many times the usual limits a document may reach while people edit it together. Each stays below them, but
 * what they add at once or without a connection may not: it must not get lost, and saving says that it is too much.
 */
export const LIVE_ROOM = 5;

/** What a document is made of, and how it goes into messages. */
export interface LiveFormat<Doc, Change extends object> {
  /** What leads from one to the other, as members of an "ops" message; null for nothing. */
  diff(before: Doc, after: Doc): Change | null;
  /** Leaves everything as it is that the change doesn't name. The change may come from outside. */
  apply(doc: Doc, change: object): Doc;
  /** Asks for each part of the document that is changed, by its key; answers the change of the wanted ones. */
  pick(change: object, isWanted: (key: string) => boolean): object;
  /** The whole document, as members of a "state" message. */
  write(doc: Doc): object;
  read(message: object): Doc | null;
}

export interface StoredDocument<Doc> {
  doc: Doc;
  /** Which changes are in it, as `contained` wrote them when it was stored. */
  heard?: unknown;
}

export interface LiveDocumentOptions<Doc, Change extends object> {
  format: LiveFormat<Doc, Change>;
  /** The document as it was loaded. */
  start: Doc;
  /** Reads the stored document again. */
  load(): Promise<StoredDocument<Doc>>;
  /** Answers whether the message left. */
  send(message: { type: string }): boolean;
  /** The document changed from outside. The same change brings along what is derived from it, such as earlier states to go back to. */
  onChange(doc: Doc, change: object): void;
  /** The stored document lacks changes that are in this one: it is to be stored again. */
  onUnsaved?(): void;
  /** Collects the user's changes for so long. Default: each goes out at once. */
  batchMs?: number;
  /** How long to wait for the others' state, once before asking again and once before taking the stored document. */
  patienceMs?: number;
}

export interface LiveDocument<Doc> {
  /** The user changed the document. */
  edit(doc: Doc): void;
  /** For every message of the channel; those that don't concern the document's content do nothing. */
  receive(message: { type: string }): void;
  disconnect(): void;
  /**
   * To be called before the cloud is asked to replace the document: by an earlier version, by what an agent makes
   * of it. The answer takes the new document, or null when that failed. What the user does meanwhile stays.
   */
  startReplacing(): (stored: StoredDocument<Doc> | null) => void;
  /**
   * To be awaited before the document is stored: whoever hears of the new version must have the changes by then, or
   * would store the document over it without them.
   */
  startSaving(): Promise<void>;
  /** Which changes are in the document as it is now: to be stored with it. */
  contained(): object;
  /**
   * All that the others did is in the document, as far as it has arrived. While a connection is open and this isn't
   * so yet, storing waits.
   */
  isCurrent(): boolean;
  /**
   * Waits for what others did until now. Answers whether all of it is in the document, so that it may be stored over
   * their version.
   */
  catchUp(): Promise<boolean>;
  close(): void;
}

/** Which change each part comes from, by its key. */
type Sources = Record<string, ChangeId>;

/** A change of this editor that the others may not have yet. */
interface Told {
  change: object;
  number: number;
  /** The connection that it went out by; null when it won't arrive any more. */
  conn: string | null;
  isPassedOn: boolean;
  /** Of news that are told anew. */
  sources?: Sources;
  /** All that this editor had seen then. */
  heard?: object;
}

/** All that is read here, with its members as far as they can be trusted. */
interface Message {
  type: string;
  conn?: unknown;
  /** "hello": whether this user may edit, and how many others are there who may. */
  can_edit?: unknown;
  editors?: unknown;
  /** Number that the hub answers when it has passed the message on. Of a change, it is the change's number. */
  receipt?: unknown;
  /** "ops": the editor that the change comes from. */
  editor?: unknown;
  /** "state": the receipt of the "sync" that it answers. */
  asked?: unknown;
  /** "state": which changes are in it. "ops": which ones its sender had seen, when it tells something anew. */
  heard?: unknown;
  /** What the parts of either come from. */
  sources?: unknown;
  /** "saved": the document was replaced as a whole. */
  reload?: unknown;
}

export function createLiveDocument<Doc, Change extends object>(
  options: LiveDocumentOptions<Doc, Change>,
): LiveDocument<Doc> {
  const { format, load, onChange, batchMs = 0, patienceMs = 2000 } = options;
  const { diff } = format;
  const apply = (doc: Doc, changes: readonly (object | null)[]) =>
    changes.reduce<Doc>((now, change) => (change ? format.apply(now, change) : now), doc);
  const send = (message: Message) => options.send(message);

  /** What the user sees. */
  let present = options.start;
  /** What everybody has. */
  let shared = present;
  /** The changes that came to it, and what its parts come from; those that were stored long ago have no source. */
  let heard = createHeardChanges();
  let sources: Sources = {};
  const editor = crypto.randomUUID();
  let lastChange = 0;
  /** Own changes until they are passed on. */
  let own: Told[] = [];
  /** What everybody has once these have arrived. */
  let told = present;

  let phase: "offline" | "joining" | "current" = "offline";
  /** The document that is waited for while joining: its number, and what is to be applied to it. */
  let wanted = 0;
  let missed: Message[] | null = null;
  let conn = "";
  let canEdit = true;
  let replacing = 0;
  /** Who wants to store the document waits for these to be passed on. */
  let waiting: { change: Told; goOn(): void }[] = [];
  const letStore = () => {
    const isReady = ({ change }: (typeof waiting)[number]) => change.isPassedOn || phase !== "current";
    const ready = waiting.filter(isReady);
    waiting = waiting.filter((one) => !ready.includes(one));
    for (const { goOn } of ready) goOn();
  };
  /** Somebody may know more; those who come after the question don't. */
  let hasOthers = false;
  let questionsLeft = 0;
  let batch: ReturnType<typeof setTimeout> | undefined;
  let patience: ReturnType<typeof setTimeout> | undefined;

  function tell(): void {
    clearTimeout(batch);
    batch = undefined;
    if (phase === "current" && canEdit) note();
  }

  function note(): void {
    const change = diff(told, present);
    if (change) sendChange(change);
    told = present;
  }

  function sendChange(change: object, news: Pick<Told, "sources" | "heard"> = {}): void {
    const number = ++lastChange;
    const message = { ...change, ...news, type: "ops", editor, receipt: number };
    const isSent = phase === "current" && canEdit && send(message);
    own.push({ change, ...news, number, conn: isSent ? conn : null, isPassedOn: false });
  }

  /** What of a change isn't in the shared document yet, and wasn't before. */
  const pickNews = (change: object, from: unknown): object =>
    from ? format.pick(change, (key) => !heard.has((from as Sources)[key] ?? ["", 0])) : change;
  const arrives = (one: Told) => one.conn === conn && phase !== "offline";
  const onTheirWay = () => own.map(({ change, sources }) => pickNews(change, sources));

  /** Puts a change at its place in the hub's order. Answers what is new of it. */
  function share(change: object, id: ChangeId, from?: unknown, seen?: unknown): object {
    const news = pickNews(change, from);
    shared = format.apply(shared, news);
    noteSources(news, sources, id, from);
    heard.add(...id);
    heard.addAll(seen);
    return news;
  }

  function noteSources(change: object, into: Sources, id: ChangeId, from?: unknown): void {
    format.pick(change, (key) => {
      into[key] = (from as Sources | undefined)?.[key] ?? id;
      return true;
    });
  }

  /** Somebody told anew what this editor had seen and replaced, before its own news have arrived there. */
  function keepNewer(before: Doc, news: object, from: Sources, seen: HeardChanges): void {
    const replaced = new Set<string>();
    format.pick(news, (key) => {
      if (from[key] && seen.has(from[key])) replaced.add(key);
      return true;
    });
    const change = diff(told, before);
    if (!change || replaced.size === 0) return;
    sendChange(format.pick(change, (key) => replaced.has(key)));
    told = apply(shared, onTheirWay());
  }

  async function lastPassedOn(): Promise<void> {
    const change = own.findLast(arrives);
    if (change && phase === "current") await new Promise<void>((goOn) => waiting.push({ change, goOn }));
  }

  function want(): number {
    clearTimeout(patience);
    phase = "joining";
    letStore();
    // Changes have the numbers above zero.
    return --wanted;
  }

  /** What happened before the others have the question is in their answer. */
  function askOthers(times = hasOthers ? 2 : 0): void {
    missed = null;
    questionsLeft = times;
    send({ type: "sync", receipt: want() });
  }

  function awaitAnswer(): void {
    missed = [];
    if (questionsLeft === 0) return void takeStored();
    // Of several who wait for each other, one gives up first, and answers the rest when they ask again.
    const giveUp = questionsLeft > 1 ? () => askOthers(questionsLeft - 1) : takeStored;
    patience = setTimeout(giveUp, patienceMs * (1 + Math.random()));
  }

  /** For when nobody else is there, or nobody who answers. */
  async function takeStored(): Promise<void> {
    const stored = await loadWanted();
    if (stored === undefined) return;
    const isOutdated = missed?.some(({ type }) => type === "saved");
    if (stored && !isOutdated) return take(stored);
    missed = missed?.filter(({ type }) => type !== "saved") ?? null;
    patience = setTimeout(takeStored, stored ? 0 : patienceMs);
  }

  /** Null when it can't be had now, undefined when it isn't wanted any more. */
  async function loadWanted(): Promise<StoredDocument<Doc> | null | undefined> {
    const number = wanted;
    const stored = await load().catch(() => null);
    return phase === "joining" && wanted === number ? stored : undefined;
  }

  /** Goes on from another document, with all that is news to it. */
  function take(other: StoredDocument<Doc> & { sources?: unknown }): void {
    const untold = diff(told, present);
    const included = createHeardChanges(other.heard);
    const known = { ...sources };
    for (const { change, number, sources } of own) noteSources(change, known, [editor, number], sources);
    const unseen = Object.entries(known).filter(([, source]) => !included.has(source));
    /** Where both have the same, as after a deletion of what the other never had, nothing is to be told. */
    const same = Object.fromEntries(unseen);
    const news: Sources = {};
    const seen = allSeen();
    const change = format.pick(diff(other.doc, told) ?? {}, (key) => {
      const source = same[key];
      const theirs = (other.sources as Sources | undefined)?.[key];
      // What they have was seen here, and is gone or replaced since.
      if (!source) return !known[key] && theirs !== undefined && seen.has(theirs);
      news[key] = source;
      delete same[key];
      return true;
    });
    // Changes that left nothing behind are news, too: what is gone here must not come back from somebody who doesn't know that.
    const hasNews = canEdit && !included.hasAll(seen);

    phase = "current";
    // What left by this connection still arrives, after all that is in the document.
    own = own.filter(arrives);
    shared = other.doc;
    heard = included;
    sources = { ...(other.sources as Sources | undefined), ...same };
    if (hasNews) sendChange(change, { sources: news, heard: seen.write() });
    told = apply(shared, onTheirWay());
    show(apply(told, [untold]));
    if (hasNews || untold) options.onUnsaved?.();
    goOn();
  }

  /** The changes that are in what the user sees. */
  function allSeen(changes = own): HeardChanges {
    const seen = createHeardChanges(heard.write());
    for (const one of changes) {
      seen.add(editor, one.number);
      seen.addAll(one.heard);
    }
    return seen;
  }

  /** Somebody else had the document replaced. The connection stands: what is on its way arrives after that. */
  async function reload(): Promise<void> {
    want();
    missed = [];
    const stored = await loadWanted();
    if (stored) take(stored);
    else if (stored === null) goOn();
  }

  function goOn(): void {
    clearTimeout(patience);
    phase = "current";
    const messages = missed ?? [];
    missed = null;
    for (const message of messages) follow(message);
    tell();
  }

  function show(doc: Doc): void {
    const change = diff(present, doc);
    present = doc;
    if (change) onChange(doc, change);
  }

  /** For messages that count by their place in the hub's order. */
  function follow(message: Message): void {
    if (phase !== "current") {
      if (message.type === "receipt" && message.receipt === wanted) awaitAnswer();
      else if (message.type === "receipt" && !missed) {
        // The document that is waited for tells whether it has this.
        for (const one of own) if (one.number === message.receipt) one.conn = null;
      }
      missed?.push(message);
      return;
    }
    switch (message.type) {
      case "sync":
        // While the document is being replaced, this answer would hold the one from before.
        if (replacing > 0) break;
        send({
          ...format.write(shared),
          type: "state",
          to: message.conn,
          asked: message.receipt,
          heard: heard.write(),
          sources,
        } as Message);
        break;
      case "ops": {
        // Earlier versions of the application name only the connection.
        const id = [String(message.editor ?? message.conn), Number(message.receipt)] as const;
        // The document may have been stored after it was missed.
        if (heard.has(id)) break;
        const untold = diff(told, present);
        const before = told;
        const seen = message.sources ? allSeen() : null;
        const news = share(message, id, message.sources, message.heard);
        told = apply(shared, onTheirWay());
        if (seen) keepNewer(before, news, message.sources as Sources, seen);
        present = apply(told, [untold]);
        onChange(present, news);
        break;
      }
      case "receipt": {
        const change = own.find(({ number }) => number === message.receipt);
        if (!change) return;
        const untold = diff(told, present);
        own = own.filter((one) => one !== change);
        change.isPassedOn = true;
        share(change.change, [editor, change.number], change.sources, change.heard);
        if (change.sources) {
          told = apply(shared, onTheirWay());
          show(apply(told, [untold]));
        } else if (own.length === 0) shared = told;
        letStore();
        break;
      }
      case "saved":
        if (message.reload === true) void reload();
    }
  }

  return {
    edit(doc) {
      present = doc;
      if (batchMs === 0) tell();
      else batch ??= setTimeout(tell, batchMs);
    },
    receive(message: Message) {
      if (message.type === "hello") {
        conn = String(message.conn);
        canEdit = message.can_edit !== false;
        hasOthers = message.editors !== 0;
        askOthers();
      } else if (message.type === "join") {
        hasOthers = true;
      } else if (message.type === "state") {
        // The first answer counts; all others say the same.
        const isWanted = phase === "joining" && missed && message.asked === wanted;
        const doc = isWanted ? format.read(message) : null;
        if (doc) take({ doc, heard: message.heard, sources: message.sources });
      } else if (phase !== "offline" && ["sync", "ops", "receipt", "saved"].includes(message.type)) {
        follow(message);
      }
    },
    disconnect() {
      clearTimeout(patience);
      phase = "offline";
      letStore();
      missed = null;
    },
    startReplacing() {
      const asked = present;
      replacing += 1;
      return (stored) => {
        replacing -= 1;
        if (!stored) return;
        const { doc } = stored;
        const since = diff(asked, present);
        own = [];
        shared = doc;
        heard = createHeardChanges(stored.heard);
        sources = {};
        told = doc;
        show(apply(doc, [since]));
        if (phase !== "offline") askOthers();
      };
    },
    async startSaving() {
      tell();
      await lastPassedOn();
    },
    contained() {
      note();
      // What is on its way comes after others' changes that aren't here yet.
      return allSeen(own.filter((one) => !arrives(one))).write();
    },
    isCurrent: () => phase === "current",
    async catchUp() {
      if (phase !== "current") return false;
      // Nothing to apply: the receipt comes after all that was passed on before.
      sendChange({});
      await lastPassedOn();
      return phase === "current";
    },
    close() {
      tell();
      clearTimeout(batch);
      clearTimeout(patience);
      phase = "offline";
      letStore();
    },
  };
}
