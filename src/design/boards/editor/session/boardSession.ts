import { createState } from "../../../../lib/createState.ts";
import type { Board, Visibility } from "../../../../lib/design/records.ts";
import { createHeardChanges } from "../../../../lib/heardChanges.ts";
import { messageOf } from "../../../../lib/messageOf.ts";
import { CloudError } from "../../../../services/controlPlane/client.ts";
import { getFileDownloadUrl } from "../../../../services/controlPlane/files.ts";
import type { LiveMessage } from "../../../../services/controlPlane/liveChannel.ts";
import { getDraft, setDraft } from "../../../../services/drafts.ts";
import { BoardConflictError } from "../../../client.ts";
import { createLiveEditing } from "../../../liveEditing.ts";
import { getBoard, requestBoardTicket, saveBoard } from "../../client.ts";
import { createAutosave } from "./autosave.ts";
import { createBoardDocument } from "./boardDocument.ts";
import { boardFormat, contentOf } from "./boardFormat.ts";
import { createBoardComments } from "./comments.ts";
import { listenToKeys } from "./keyboard.ts";
import { createPictures } from "./pictures.ts";
import { createPointer } from "./pointer.ts";
import { createSelection } from "./selection.ts";
import { createViewport } from "./viewport.ts";

type BoardRecord = Pick<Board, "id" | "title" | "width" | "height" | "visibility" | "is_template" | "is_own">;

/** What an earlier window couldn't store. */
interface UnsavedChange {
  change: object;
  /** The board has it already when it has these. */
  heard: object;
}

/** Others see a drag as a flow of changes, without one message for each frame. */
const BATCH_MS = 40;

const LOST_BOARD =
  "This board isn't shared with you any more. Keep it open: your changes are saved once it is shared again.";

/** A board while it is edited: one part for each concern, and here how they hang together. */
export function openBoardSession(board: Board) {
  const { id } = board;
  const start = contentOf(board);
  const draftName = `board ${id}`;
  const unsaved = getDraft<UnsavedChange>(draftName);
  const record = createState<BoardRecord>(board);
  const notices = createState<{ note: string; error: string }>({ note: "", error: "" });
  const brand = createState<{ colors: readonly string[] }>({ colors: [] });
  const tell = (note: string) => notices.set({ note });
  const report = (error: unknown) => notices.set({ error: error === null ? "" : messageOf(error) });

  const document = createBoardDocument({
    start,
    onEdit(content) {
      live.edit(content);
      saving.touch();
    },
    onRefuse: report,
  });
  const selection = createSelection(document.layers);
  const viewport = createViewport();
  const pictures = createPictures(getFileDownloadUrl);
  const comments = createBoardComments(document);

  const load = async () => {
    const stored = await getBoard(id);
    record.set(stored);
    saving.raise(stored.version);
    return { doc: contentOf(stored), heard: stored.heard };
  };
  const live = createLiveEditing({
    requestTicket: () => requestBoardTicket(id),
    format: boardFormat,
    batchMs: BATCH_MS,
    start,
    load,
    onChange: document.receive,
    onUnsaved: () => saving.touch(),
    onMessage: handleBoardLiveMessage,
  });
  const saving = createAutosave({
    version: board.version,
    start,
    read: document.content,
    write: ({ nodes, title, background }, base_version, is_news) =>
      saveBoard(id, {
        base_version,
        nodes,
        title: title.trim() || record.get().title,
        background,
        is_news,
        heard: live.contained(),
      }),
    async merge(stored) {
      const newest = await getBoard(id);
      const own = boardFormat.diff(stored, document.content());
      const content = own ? boardFormat.apply(contentOf(newest), own) : contentOf(newest);
      return { content, version: newest.version };
    },
    connection: live.connection,
    startSaving: live.startSaving,
    catchUp: live.catchUp,
    keep(stored) {
      const change = stored && boardFormat.diff(stored, document.content());
      setDraft(draftName, change ? { change, heard: live.contained() } : undefined);
    },
    onError: (error) => report(error instanceof CloudError && error.status === 404 ? LOST_BOARD : error),
  });

  function handleBoardLiveMessage({ type, reload, version, is_news }: LiveMessage): void {
    if (type === "hello" && saving.get().save === "stale") {
      // Nothing to reload: from here on the changes of all come together by themselves.
      report(null);
      saving.touch();
    } else if (type === "saved" && reload === true) {
      const isOwn = isReplacing || Number(version) <= saving.version();
      if (!isOwn && !is_news) tell("A teammate replaced the board — showing their version.");
    } else if (type === "saved") saving.raise(version);
    else if (type === "comments") comments.refresh();
    else if (type === "closed") {
      notices.set({ error: "This board was deleted." });
      saving.stop();
      live.unshare();
    }
  }

  const pointer = createPointer({
    document,
    selection,
    viewport,
    colors: () => brand.get().colors,
    takePress: comments.place,
    onPoint: ({ x, y }) => live.point({ x: Math.round(x), y: Math.round(y), selected: primaryId() }),
  });
  /**
   * For all that answers another board in this one's place. What the user does until the answer is there stays.
   * A failure is the caller's to show.
   */
  let isReplacing = false;
  async function replace<Answer extends Board>(ask: (version: number) => Promise<Answer>): Promise<Answer> {
    // What others did just now is here, but perhaps not stored yet: the history must have it.
    if (live.connection() === "current") {
      saving.touch();
      await saving.flush();
    }
    isReplacing = true;
    const finish = live.startReplacing();
    let answer: Answer;
    try {
      answer = await ask(saving.version());
    } catch (error) {
      finish(null);
      if (error instanceof BoardConflictError) saving.markStale();
      throw error;
    } finally {
      isReplacing = false;
    }
    const stored = contentOf(answer);
    record.set(answer);
    saving.adopt(stored, answer.version);
    pointer.drop();
    finish({ doc: stored, heard: answer.heard });
    document.restart();
    if (boardFormat.diff(stored, document.content())) saving.touch();
    requestAnimationFrame(fit);
    return answer;
  }
  /** The newest board, and on top of it the own changes that couldn't be stored. */
  async function reload(): Promise<void> {
    let own: object | null = null;
    await replace(async () => {
      const newest = await getBoard(id);
      own = boardFormat.diff(saving.stored(), document.content());
      return newest;
    });
    notices.set({ error: "" });
    if (own) document.apply(own);
  }

  const primaryId = () => selection.ids().at(-1) ?? null;

  const fit = () => viewport.fitBoardToView(record.get());
  const follow = ({ visibility }: { visibility: Visibility }) =>
    visibility === "workspace" ? live.share() : live.unshare();
  follow(board);
  pictures.need(document.layers());

  const isKnown = !unsaved || createHeardChanges(board.heard).hasAll(createHeardChanges(unsaved.heard));
  if (!isKnown) document.apply(unsaved.change);

  let shownSelection = primaryId();
  const stops = [
    document.subscribe(() => pictures.need(document.layers())),
    document.subscribe(selection.keepExisting),
    selection.subscribe(() => {
      if (shownSelection === primaryId()) return;
      shownSelection = primaryId();
      live.point({ selected: shownSelection });
    }),
    listenToKeys(document, selection, pointer),
    pointer.dispose,
  ];

  return {
    id,
    record,
    notices,
    brand,
    document,
    selection,
    viewport,
    pictures,
    comments,
    live,
    saving,
    pointer,
    fit,
    tell,
    report,

    /** Runs an action of the tool bar. Answers what it gave, or undefined when it failed, which is shown. */
    async attempt<T>(action: () => Promise<T>): Promise<T | undefined> {
      if (saving.get().save !== "stale") report(null);
      try {
        return await action();
      } catch (error) {
        report(error);
        return undefined;
      }
    },
    /** Saves all of the user's work before an action on the stored board. `undone`: what doesn't happen when that fails. */
    async requireSaved(undone: string): Promise<void> {
      if (await saving.flush()) return;
      throw new Error(`Your last changes aren't saved yet, so nothing was ${undone}.`);
    },
    setVisibility(visibility: Visibility) {
      record.set({ visibility });
      follow({ visibility });
    },
    replace,
    reload,
    /** What isn't stored yet is sent off. Fails when that can't be done: then it waits for the next opening. */
    async close(): Promise<void> {
      for (const stop of stops) stop();
      try {
        await saving.finish();
      } finally {
        saving.stop();
        live.close();
      }
    },
  };
}

export type BoardSession = ReturnType<typeof openBoardSession>;
