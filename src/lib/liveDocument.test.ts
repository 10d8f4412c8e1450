/*
 * Simulates several people who edit one board through live documents, with a small cloud that
 * stores versions and passes messages on. An edit goes to the live document, from there as a
 * delayed message through the cloud to the other editors, and a save follows separately.
 * Connections break, messages get lost and old versions are restored, as seeded dice decide. Time
 * is faked, so nothing moves until a test advances the timers; afterwards the boards must be equal
 * and hold the expected layers.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Dice, dice } from "../../system/testing/dice.ts";
import { createLiveDocument, type LiveDocument, type LiveFormat } from "./liveDocument.ts";

interface Layer {
  id: string;
  text: string;
}
interface Board {
  title: string;
  layers: readonly Layer[];
}
/**
 * `diff` puts one kind of step into each op: a whole layer, the id of a deleted one, or the full
 * order.
 */
interface BoardChange {
  title?: string;
  ops: { layer?: Layer; del?: string; order?: string[] }[];
}

/** The least that a board needs: layers that are replaced whole, and their order. */
const format: LiveFormat<Board, BoardChange> = {
  diff(before, after) {
    const old = new Map(before.layers.map((layer) => [layer.id, layer]));
    const ids = after.layers.map(({ id }) => id);
    const ops: BoardChange["ops"] = after.layers
      .filter((layer) => old.get(layer.id)?.text !== layer.text)
      .map((layer) => ({ layer }));
    ops.push(...before.layers.filter(({ id }) => !ids.includes(id)).map(({ id }) => ({ del: id })));
    // `apply` keeps the layers that stay in their old order and appends new ones. An order is told
    // where that doesn't give the result: from a, b to a, c it isn't needed, but from a, b to c, a
    // it would give a, c, so the ids c, a are sent.
    const kept = before.layers.map(({ id }) => id).filter((id) => ids.includes(id));
    const added = ids.filter((id) => !old.has(id));
    if ([...kept, ...added].join() !== ids.join()) ops.push({ order: ids });
    const title = before.title === after.title ? {} : { title: after.title };
    return ops.length > 0 || "title" in title ? { ops, ...title } : null;
  },
  apply(board, change) {
    const { ops = [], title = board.title } = change as Partial<BoardChange>;
    let layers = [...board.layers];
    for (const { layer, del, order } of ops) {
      // An op with an order alone has no id to look for, so its place is -1 and neither branch
      // below applies.
      const place = layers.findIndex(({ id }) => id === (layer?.id ?? del));
      if (layer) layers.splice(place < 0 ? layers.length : place, 1, layer);
      else if (del && place >= 0) layers.splice(place, 1);
      // Layers that the order doesn't name, such as one somebody else has just added, go to the
      // end. Two of them give Infinity - Infinity, which is NaN; `|| 0` makes them equal, and the
      // stable sort keeps their sequence.
      const rank = ({ id }: Layer) => (order?.includes(id) ? order.indexOf(id) : Number.POSITIVE_INFINITY);
      if (order) layers = layers.map((layer) => layer).sort((a, b) => rank(a) - rank(b) || 0);
    }
    return { title, layers };
  },
  // The parts of a change are asked for by name: layers by their id, the order and the title by
  // names with a leading space, which no layer id in these tests has.
  pick(change, isWanted) {
    const { ops = [], title } = change as Partial<BoardChange>;
    return {
      ops: ops.filter(({ layer, del }) => isWanted(layer?.id ?? del ?? " order")),
      ...(title !== undefined && isWanted(" title") && { title }),
    };
  },
  write: (doc) => ({ doc }),
  read: (message) => (message as { doc?: Board }).doc ?? null,
};

type Message = { type: string; [member: string]: unknown };
const copy = <T>(value: T): T => structuredClone(value);

/** The cloud: the stored board with its versions, and the hub that passes messages on in one order. */
function createCloud(random: Dice) {
  const versions: Board[] = [{ title: "Board", layers: [{ id: "shared", text: "0" }] }];
  // What the last saved board contained according to its author's live document. It is handed out
  // together with the board when somebody loads it.
  let heard: object = {};
  const connections = new Map<string, (message: Message) => void>();
  // Each receiver gets a copy of its own, so that editors can't share objects by accident.
  const deliver = (message: Message, isFor: (conn: string) => boolean) => {
    for (const [conn, receive] of connections) if (isFor(conn)) receive(copy(message));
  };
  return {
    versions,
    read: () => copy({ doc: versions.at(-1) as Board, heard }),
    // The newcomer is greeted first and entered last: `editors` counts those who were there
    // before, and its own "join" doesn't reach it.
    join(conn: string, receive: (message: Message) => void) {
      receive({ type: "hello", conn, can_edit: true, editors: connections.size });
      deliver({ type: "join", conn }, () => true);
      connections.set(conn, receive);
    },
    leave: (conn: string) => connections.delete(conn),
    // A message with `to` goes to that connection alone. The receipt follows once the message has
    // been handed to the others, and a sender who has left gets neither.
    pass(conn: string, message: Message) {
      if (!connections.has(conn)) return;
      deliver({ ...message, conn }, (other) => other !== conn && (!message.to || message.to === other));
      if (message.receipt) connections.get(conn)?.({ type: "receipt", receipt: message.receipt });
    },
    save(by: string, board: Board, contained: object): void {
      versions.push(copy(board));
      heard = contained;
      deliver({ type: "saved", version: versions.length }, (conn) => conn !== by);
    },
    restore(by: string) {
      versions.push(versions[random.below(versions.length)] as Board);
      deliver({ type: "saved", reload: true }, (conn) => conn !== by);
      return this.read();
    },
  };
}

/** One person with the board open: edits, saves a second after the last edit, and has a bad connection. */
class Editor {
  /**
   * Texts of the layers this person added and hasn't deleted. Others don't touch them in `edit`,
   * so the final board can be checked against them.
   */
  readonly own = new Map<string, string>();
  readonly live: LiveDocument<Board>;
  board: Board;
  /**
   * What the page believes: empty once it has noticed the loss. `#online` is the true state, and
   * between the two moments messages are sent in vain.
   */
  #conn = "";
  #online = false;
  #version: number;
  #connections = 0;
  #added = 0;
  #save: ReturnType<typeof setTimeout> | undefined;
  readonly name: string;
  readonly #cloud: ReturnType<typeof createCloud>;
  readonly #random: Dice;

  constructor(name: string, cloud: ReturnType<typeof createCloud>, random: Dice) {
    this.name = name;
    this.#cloud = cloud;
    this.#random = random;
    this.board = copy(cloud.versions.at(-1) as Board);
    this.#version = cloud.versions.length;
    this.live = createLiveDocument({
      format,
      start: this.board,
      load: () => this.#request(cloud.read),
      send: (message) => this.#send(message),
      onChange: (board) => {
        this.board = board;
      },
      batchMs: random.below(2) * 60,
    });
    this.connect();
  }

  /** A slow way to the cloud and back, which fails while the computer has no network. */
  async #request<T>(answer: () => T): Promise<T> {
    await this.#wait();
    // The network is checked on arrival at the cloud. What `answer` does there stays done, even if
    // the connection breaks on the way back.
    if (!this.#online) throw new Error("No network.");
    const value = answer();
    await this.#wait();
    return value;
  }
  #wait = () => new Promise((resolve) => setTimeout(resolve, this.#random.below(80)));

  /**
   * One chain for all messages: each waits for a random time, but none overtakes an earlier one.
   */
  #sending = Promise.resolve<unknown>(undefined);
  #send(message: object): boolean {
    const conn = this.#conn;
    const frame = copy(message) as Message;
    this.#sending = this.#sending.then(this.#wait).then(() => {
      // A message still on its way when its connection ended is dropped, also if a new connection
      // has opened meanwhile.
      if (this.#online && conn === this.#conn) this.#cloud.pass(conn, frame);
    });
    return conn !== "";
  }

  connect(): void {
    this.#online = true;
    this.#connections += 1;
    const conn = `${this.name}${this.#connections}`;
    this.#conn = conn;
    let receiving = Promise.resolve<unknown>(undefined);
    this.#cloud.join(conn, (message) => {
      receiving = receiving.then(this.#wait).then(() => {
        if (this.#online && conn === this.#conn) this.live.receive(message);
      });
    });
  }

  /** The network is gone; the page notices later, and what it sends until then is lost. */
  async loseConnection(ms: number): Promise<void> {
    // A second loss during the first would otherwise connect twice.
    if (!this.#online) return;
    this.#online = false;
    this.#cloud.leave(this.#conn);
    await new Promise((resolve) => setTimeout(resolve, ms / 2));
    this.#conn = "";
    this.live.disconnect();
    await new Promise((resolve) => setTimeout(resolve, ms / 2));
    this.connect();
  }

  change(layers: readonly Layer[], title = this.board.title): void {
    this.changeUnsaved(layers, title);
    this.saveLater();
  }
  changeUnsaved(layers: readonly Layer[], title = this.board.title): void {
    this.board = { title, layers };
    this.live.edit(this.board);
  }

  edit(): void {
    const { layers } = this.board;
    const text = String(this.#random.below(1e6));
    const set = (id: string) => layers.map((layer) => (layer.id === id ? { id, text } : layer));
    // A restored version may lack layers that this person still counts as own.
    const mine = [...this.own.keys()].filter((id) => layers.some((layer) => layer.id === id));
    const one = mine[this.#random.below(mine.length)];
    const kind = this.#random.below(6);
    if (kind === 0) this.change(set("shared"));
    else if (kind === 1) this.change([...layers.slice(1), ...layers.slice(0, 1)], `Title ${text}`);
    else if (kind === 2 && one) {
      this.own.delete(one);
      this.change(layers.filter(({ id }) => id !== one));
    } else if (kind === 3 && one) {
      this.own.set(one, text);
      this.change(set(one));
    } else {
      this.#added += 1;
      const id = `${this.name}-${this.#added}`;
      this.own.set(id, text);
      this.change([...layers, { id, text }]);
    }
  }

  saveLater(): void {
    // Each edit starts the second anew, so a save waits for a pause.
    clearTimeout(this.#save);
    this.#save = setTimeout(() => void this.#store(), 1000);
  }

  async #store(): Promise<void> {
    if (!this.live.isCurrent()) return this.saveLater();
    await this.live.startSaving();
    // Messages may have arrived during the wait, so it is asked again. From here the board and
    // what it contains are taken without a pause between them, so that they describe the same
    // state.
    if (!this.live.isCurrent()) return this.saveLater();
    const { board } = this;
    const contained = this.live.contained();
    const { versions } = this.#cloud;
    const stored = await this.#request(() => {
      // Somebody else has saved since this editor last knew the count. The save is refused and
      // tried again a second later, with the count taken anew below.
      if (this.#version !== versions.length) return false;
      this.#cloud.save(this.#conn, board, contained);
      return true;
    }).catch(() => false);
    this.#version = versions.length;
    if (!stored) this.saveLater();
  }

  async restore(): Promise<void> {
    // Begun before the request, so that the live document knows of the replacement while the
    // answer is under way. A failed request ends it with null.
    const replace = this.live.startReplacing();
    replace(await this.#request(() => this.#cloud.restore(this.#conn)).catch(() => null));
  }
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers().restoreAllMocks());

test.each(Array.from({ length: 40 }, (_, index) => index + 1))(
  "three people with bad connections end up with the same board, and with all their work (%i)",
  async (seed) => {
    const random = dice(seed);
    // Chance within the live document comes from the same dice, so a seed repeats its whole run.
    vi.spyOn(Math, "random").mockImplementation(random.next);
    const restores = seed % 2 === 0;
    const cloud = createCloud(random);
    const editors = ["ann", "ben", "cem"].map((name) => new Editor(name, cloud, random));
    for (let step = 0; step < 400; step++) {
      const editor = editors[random.below(editors.length)] as Editor;
      const chance = random.below(100);
      if (chance < 2) void editor.loseConnection(random.below(6000));
      else if (chance === 2 && restores) void editor.restore();
      else if (step === 200) for (const one of editors) void one.loseConnection(1000);
      else editor.edit();
      await vi.advanceTimersByTimeAsync(random.below(150));
    }
    await vi.advanceTimersByTimeAsync(30_000);
    const [first] = editors as [Editor];
    for (const { board } of editors) expect(board).toEqual(first.board);
    expect(cloud.versions.at(-1)).toEqual(first.board);
    // A restored version may rightly lack somebody's work, so the layers are checked in the runs
    // without restores, those with odd seeds.
    if (restores) return;
    const texts = new Map(first.board.layers.map(({ id, text }) => [id, text]));
    for (const { own } of editors)
      for (const [id, text] of own) expect([id, texts.get(id)]).toEqual([id, text]);
    // The one is the shared layer. A larger count would mean that a deleted layer came back.
    expect(texts.size).toBe(1 + editors.reduce((sum, { own }) => sum + own.size, 0));
  },
);

test("an unsaved change that others have since overwritten doesn't come back with its author's connection", async () => {
  const random = dice(1);
  const cloud = createCloud(random);
  const ann = new Editor("ann", cloud, random);
  const ben = new Editor("ben", cloud, random);
  const pass = () => vi.advanceTimersByTimeAsync(5000);
  const layers = (...texts: string[]) => texts.map((text, index) => ({ id: `layer${index}`, text }));
  await pass();
  ben.changeUnsaved(layers("old", "deleted"));
  await pass();
  ann.changeUnsaved(layers("new"));
  await pass();
  // Nothing was saved, so the cloud still has the first board, and Ben returns with a page that
  // has seen Ann's change.
  void ben.loseConnection(1000);
  await pass();
  for (const { board } of [ann, ben]) expect(board.layers).toEqual(layers("new"));
});

test.each(Array.from({ length: 100 }, (_, index) => index + 1))(
  "all connections break again and again, and nothing comes back that somebody saw and changed (%i)",
  async (seed) => {
    const random = dice(seed);
    vi.spyOn(Math, "random").mockImplementation(random.next);
    const cloud = createCloud(random);
    const editors = ["ann", "ben", "cem"].map((name) => new Editor(name, cloud, random));
    await vi.advanceTimersByTimeAsync(5000);
    // Layers with their text as somebody saw them before changing or deleting them. New texts are
    // step numbers, so two changes of one layer have different names.
    const past = new Set<string>();
    const nameOf = ({ id, text }: Layer) => `${id} ${text}`;
    for (let step = 0; step < 200; step++) {
      const editor = editors[random.below(editors.length)] as Editor;
      const { layers } = editor.board;
      const one = layers[random.below(layers.length)];
      const chance = random.below(100);
      const isSaved = random.below(4) === 0;
      const text = String(step);
      if (chance < 2) void editor.loseConnection(random.below(4000));
      else if (chance < 5) for (const each of editors) void each.loseConnection(random.below(3000));
      else if (chance < 30 || !one) editor.changeUnsaved([...layers, { id: `layer${step}`, text }]);
      else {
        past.add(nameOf(one));
        // An empty list takes the layer out, otherwise its text is replaced.
        const changed = chance < 50 ? [] : [{ ...one, text }];
        editor.changeUnsaved(layers.flatMap((layer) => (layer === one ? changed : [layer])));
      }
      // The other changes live in the open pages alone until somebody saves.
      if (isSaved) editor.saveLater();
      await vi.advanceTimersByTimeAsync(random.below(150));
    }
    await vi.advanceTimersByTimeAsync(40_000);
    const [first] = editors as [Editor];
    for (const { board } of editors) expect(board).toEqual(first.board);
    expect(first.board.layers.map(nameOf).filter((name) => past.has(name))).toEqual([]);
  },
);
