/**
 * A document that several people change at the same time.
 *
 * All changes go through one hub, which passes them on in one order and tells the sender when that is done.
 * Everybody applies them in that order; own changes that are still on their way stand on top meanwhile, and are
 * applied anew after each one that arrives. So all end up with the same, whatever happens at once. What a
 * broken connection swallowed was never passed on: it is sent again on top of what the others have by then.
 * What they have already isn't: it would bring back what they deleted or wrote anew since.
 *
 * Each change has its editor's name and a number, and the stored document says which ones are in it. So whoever comes
 * back first, after all connections broke at once, can tell whether it is newer than what was last seen here.
 */
import { createHeardChanges, type HeardChanges } from "./heardChanges.ts";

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
  /** As it was loaded. */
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
   * would store the document over it without them. The answer is called when storing has worked.
   */
  startSaving(): Promise<() => void>;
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

/** A change of this user that could still get lost. */
interface Told<Change> {
  change: Change;
  number: number;
  /** The connection that it went out by; null when there was none. */
  conn: string | null;
  /** The others have it. */
  isPassedOn: boolean;
  isStored: boolean;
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
  /** "state": the receipt of the "sync" that it answers. Without one it is for all, from its place in the order on. */
  asked?: unknown;
  /** "state": which changes are in it. "ops": which ones its sender has stored. */
  heard?: unknown;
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
  /** The changes that came to it one by one. */
  let heard = createHeardChanges();
  const editor = crypto.randomUUID();
  /** Own changes until they are both passed on and stored. */
  let own: Told<Change>[] = [];
  const onTheirWay = () => own.filter(({ isPassedOn }) => !isPassedOn).map(({ change }) => change);
  /** What everybody has once these have arrived. */
  let told = present;

  let phase: "offline" | "joining" | "current" = "offline";
  /** The document that is waited for while joining: its number, and what is to be applied to it. */
  let wanted = 0;
  /** What this editor has told all to go on from, until that has its place in the order. */
  let announced: { receipt: number; doc: Doc; heard: HeardChanges } | null = null;
  let missed: Message[] | null = null;
  let lastNumber = 0;
  /** Other messages have numbers, too. */
  let lastChange = 0;
  let conn = "";
  let canEdit = true;
  let replacing = 0;
  /** Who wants to store the document waits for these to be passed on. */
  let waiting: { change: Told<Change>; goOn(): void }[] = [];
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

  /** `isKept`: also when it can't be sent now. */
  function note(isKept = false): void {
    const change = diff(told, present);
    if (!change) return;
    const number = ++lastNumber;
    const isSent =
      phase === "current" && canEdit && send({ ...change, type: "ops", editor, receipt: number });
    if (!isSent && !isKept) return;
    lastChange = number;
    own.push({ change, number, conn: isSent ? conn : null, isPassedOn: false, isStored: false });
    told = present;
  }

  async function lastPassedOn(): Promise<void> {
    const change = own.findLast(({ isPassedOn }) => !isPassedOn);
    if (change && phase === "current") await new Promise<void>((goOn) => waiting.push({ change, goOn }));
  }

  function forgetSettled(): void {
    own = own.filter(({ isPassedOn, isStored }) => !(isPassedOn && isStored));
  }

  /** These are stored: they can't get lost any more. */
  function settle(changes: HeardChanges): void {
    for (const one of own) one.isStored ||= changes.has(editor, one.number);
    forgetSettled();
  }

  function want(): number {
    clearTimeout(patience);
    phase = "joining";
    letStore();
    wanted = ++lastNumber;
    return wanted;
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
    if (stored && !isOutdated) return choose(stored.doc, createHeardChanges(stored.heard));
    missed = missed?.filter(({ type }) => type !== "saved") ?? null;
    patience = setTimeout(takeStored, stored ? 0 : patienceMs);
  }

  /** Null when it can't be had now, undefined when it isn't wanted any more. */
  async function loadWanted(): Promise<StoredDocument<Doc> | null | undefined> {
    const number = wanted;
    const stored = await load().catch(() => null);
    return phase === "joining" && wanted === number ? stored : undefined;
  }

  /** Goes on from what was found; but where this editor saw all of it and more, everybody goes on from that. */
  function choose(doc: Doc, included: HeardChanges): void {
    const sawAll = heard.hasAll(included);
    const isSame = diff(doc, shared) === null;
    if (!sawAll || isSame || !canEdit) {
      take(doc, sawAll && isSame ? heard : included);
      return;
    }
    const receipt = want();
    missed = null;
    announced = { receipt, doc: shared, heard };
    send({ ...format.write(shared), type: "state", heard: heard.write(), receipt } as Message);
    patience = setTimeout(() => take(doc, included), 2 * patienceMs);
    options.onUnsaved?.();
  }

  /** Goes on from another document, with all of the user's own changes that it lacks: they are told anew, as one. */
  function take(doc: Doc, included: HeardChanges): void {
    const untold = diff(told, present);
    // What left by this connection still arrives, after all that is in the document.
    const arrives = (one: Told<Change>) => !one.isPassedOn && one.conn === conn;
    const isIncluded = ({ number }: Told<Change>) => included.has(editor, number);
    const onTop = own.filter((one) => arrives(one) || !isIncluded(one));
    own = own.filter((one) => arrives(one) || isIncluded(one));
    for (const one of own) one.isPassedOn = !arrives(one);
    forgetSettled();
    shared = doc;
    heard = createHeardChanges(included.write());
    told = apply(doc, onTheirWay());
    show(apply(doc, [...onTop.map(({ change }) => change), untold]));
    goOn();
  }

  /** Somebody else had the document replaced. The connection stands: what is on its way arrives after that. */
  async function reload(): Promise<void> {
    want();
    missed = [];
    const stored = await loadWanted();
    if (stored) take(stored.doc, createHeardChanges(stored.heard));
    else if (stored === null) goOn();
  }

  function goOn(): void {
    clearTimeout(patience);
    phase = "current";
    const messages = missed ?? [];
    missed = null;
    for (const message of messages) follow(message);
    if (diff(told, present)) options.onUnsaved?.();
    tell();
  }

  function show(doc: Doc): void {
    const change = diff(present, doc);
    present = doc;
    if (change) onChange(doc, change);
  }

  function markPassedOn(receipt: unknown): Told<Change> | undefined {
    const change = own.find(({ number, isPassedOn }) => number === receipt && !isPassedOn);
    if (change) change.isPassedOn = true;
    return change;
  }

  /** For messages that count by their place in the hub's order. */
  function follow(message: Message): void {
    if (message.type === "receipt" && announced && message.receipt === announced.receipt) {
      const { doc, heard } = announced;
      announced = null;
      missed = null;
      take(doc, heard);
      return;
    }
    if (phase !== "current") {
      if (message.type === "receipt" && message.receipt === wanted) awaitAnswer();
      else if (message.type === "receipt" && !missed) markPassedOn(message.receipt);
      missed?.push(message);
      return;
    }
    switch (message.type) {
      case "sync":
        // It would be the document from before.
        if (replacing > 0) break;
        send({
          ...format.write(shared),
          type: "state",
          to: message.conn,
          asked: message.receipt,
          heard: heard.write(),
        } as Message);
        break;
      case "ops": {
        heard.add(message.editor, message.receipt);
        if (message.heard) {
          settle(createHeardChanges(message.heard));
          break;
        }
        const untold = diff(told, present);
        shared = format.apply(shared, message);
        told = apply(shared, onTheirWay());
        present = apply(told, [untold]);
        onChange(present, message);
        break;
      }
      case "receipt": {
        const passedOn = markPassedOn(message.receipt);
        if (!passedOn) return;
        heard.add(editor, passedOn.number);
        shared = onTheirWay().length === 0 ? told : format.apply(shared, passedOn.change);
        forgetSettled();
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
        const isForAll = phase !== "offline" && message.asked === undefined;
        // The first answer counts; all others say the same.
        const isWanted = phase === "joining" && missed && message.asked === wanted;
        const doc = isForAll || isWanted ? format.read(message) : null;
        if (!doc) return;
        const included = createHeardChanges(message.heard);
        if (isWanted) choose(doc, included);
        else {
          missed = null;
          take(doc, included);
        }
      } else if (phase !== "offline" && ["sync", "ops", "receipt", "saved"].includes(message.type)) {
        follow(message);
      }
    },
    disconnect() {
      clearTimeout(patience);
      phase = "offline";
      letStore();
      missed = null;
      announced = null;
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
        told = doc;
        show(apply(doc, [since]));
        if (phase !== "offline") askOthers();
      };
    },
    async startSaving() {
      tell();
      await lastPassedOn();
      const included = own.filter(({ isPassedOn }) => isPassedOn || phase !== "current");
      const inSaved = heard.write();
      return () => {
        for (const change of included) change.isStored = true;
        forgetSettled();
        // The others needn't keep theirs any longer, either.
        if (phase === "current") send({ type: "ops", heard: inSaved });
      };
    },
    contained() {
      note(true);
      return createHeardChanges(heard.write(), { [editor]: lastChange }).write();
    },
    isCurrent: () => phase === "current",
    async catchUp() {
      if (phase !== "current") return false;
      // Nothing to apply: the receipt comes after all that was passed on before.
      const number = ++lastNumber;
      if (!send({ type: "ops", editor, receipt: number })) return false;
      lastChange = number;
      own.push({ change: {} as Change, number, conn, isPassedOn: false, isStored: true });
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
