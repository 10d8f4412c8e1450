/** One file in the code editor: its text, what is on disk, and the way between the two. */
import type { editor } from "monaco-editor";
import { languageForPath } from "../../lib/languageIds.ts";
import { sameEnds } from "../../lib/lineHunks.ts";
import { createListeners } from "../../lib/listeners.ts";
import { merge, mergeAsked, mergeOver } from "../../lib/merge.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import {
  isNotFound,
  readFile,
  readFileIfExists,
  registerRoot,
  UnreachableError,
  writeFile,
  writeFileOver,
} from "../../services/orchestrator/index.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import { type FilePlace, notifyFileSaved } from "../../services/workspace/index.ts";
import { areFormattedAlike } from "../codeEditor/formatter.ts";
import { applyIndentation } from "../codeEditor/indentation.ts";
import type { CodeEditor } from "../codeEditor/loadCodeEditor.ts";
import { lastStep } from "../codeEditor/undoHistory.ts";
import { showToast } from "../notices/notices.ts";
import { keepPlaces } from "./keepPlaces.ts";
import { LineEnds } from "./lineEnds.ts";
import { uriOfFile } from "./modelAddress.ts";
import { wordsOf } from "./sameText.ts";
import { replaceText } from "./textEdits.ts";
import { TextHistory } from "./textHistory.ts";
import { findUnsavedText, forgetUnsavedText, keepUnsavedText } from "./unsavedTexts.ts";

export type { FilePlace };

export interface DocumentState {
  dirty: boolean;
  saving: boolean;
  /** Why it could not be saved. */
  error: string | null;
  /** What happened to the file while the user had changes of their own. */
  onDisk: "as-known" | "changed" | "deleted";
  /** Both changes can stand in the file. */
  canJoin: boolean;
  /** The unsaved text would not outlive the window. */
  isTooLarge: boolean;
}

export const AS_SAVED: DocumentState = {
  dirty: false,
  saving: false,
  error: null,
  onDisk: "as-known",
  canJoin: false,
  isTooLarge: false,
};

/** How long after a failed try the service is asked again, and how long where it has refused: the disk may be full or gone. */
const RETRY_MS = 3000;
const REFUSED_MS = 10_000;
/** A file that is empty, or lacks its end, for longer is meant to. */
const EMPTY_MS = 3000;
const HALF_MS = 1000;
const DEFAULT_SAVE_DELAY_MS = 900;
/** What was typed is kept in the next pause. Whoever types on and on must not lose more than the longest wait. */
const KEEP = { pauseMs: 300, longestMs: 1000 };
/** Keeping a longer text takes so long that it would be felt while typing. */
const MAX_QUICKLY_KEPT = 100_000;
const KEEP_LONG = { pauseMs: 2000, longestMs: 10_000 };

/** A program that watches the folder formats within that time what was saved. */
const FORMATTER_MS = 5000;

/** No text has this version. */
const NONE = Number.NaN;

export class TextDocument {
  /** In the folder from which it was last opened. */
  place: FilePlace;
  readonly model: editor.ITextModel;
  state: DocumentState = AS_SAVED;

  readonly #codeEditor: CodeEditor["editor"];
  readonly #listeners = createListeners();
  readonly #lineEnds: LineEnds;
  /** From which both the text of the file and that of the editor come: what differs from it, somebody has changed since. */
  #common: string;
  /** On its way into the file; without an answer it may have come there or not. */
  #written: string | undefined;
  #savedVersion: number;
  readonly history: TextHistory;
  #steps: Promise<void> = Promise.resolve();
  #isDisposed = false;
  /** The texts that were saved lately, the newest last. */
  #saves: { text: string; at: number }[] = [];
  readonly #holds = new Set<Promise<void>>();
  #keepTimer: ReturnType<typeof setTimeout> | undefined;
  #unkeptSince: number | undefined;
  #saveTimer: ReturnType<typeof setTimeout> | undefined;
  #halfTimer: ReturnType<typeof setTimeout> | undefined;
  #half: { text: string; since: number } | undefined;

  static async open(place: FilePlace, { editor, Uri }: CodeEditor): Promise<TextDocument> {
    const read = async () => (await readFile(place.path, place.root)).content;
    const disk = await read()
      .catch(async () => {
        // A definition may lead into a folder that the service doesn't know yet.
        await registerRoot(place.root);
        return read();
      })
      .catch((error) => {
        // What was typed into a file outlives it.
        if (isNotFound(error) && findUnsavedText(place)) return null;
        throw error;
      });
    const model = editor.createModel(disk ?? "", languageForPath(place.path), uriOfFile(Uri, place));
    return new TextDocument(place, model, disk, editor);
  }

  private constructor(
    place: FilePlace,
    model: editor.ITextModel,
    disk: string | null,
    codeEditor: CodeEditor["editor"],
  ) {
    this.place = place;
    this.#codeEditor = codeEditor;
    this.model = model;
    this.#common = disk ?? "";
    this.#lineEnds = new LineEnds(model, this.#common);
    this.#savedVersion = model.getAlternativeVersionId();
    this.#restoreUnsaved(disk);
    this.history = new TextHistory(model, () =>
      showToast("Others have changed the same lines since, so this step is left out."),
    );
    model.onDidChangeContent(({ isUndoing, isRedoing }) => this.#textChanged(isUndoing || isRedoing));
    window.addEventListener("pagehide", this.#keep);
    this.#saveSoon();
  }

  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);
  readonly getState = (): DocumentState => this.state;

  get text(): string {
    return this.#lineEnds.text;
  }

  /** Opens the same file as part of another folder, by whose programs it is checked from now on. */
  async openFrom(place: FilePlace): Promise<this> {
    if (place.root === this.place.root) return this;
    // Where the service can't be asked just now, the text stays open as it is.
    const isKnown = await registerRoot(place.root).then(
      () => true,
      () => false,
    );
    if (isKnown) this.place = place;
    return this;
  }

  /**
   * Writes the text, unless the file has changed meanwhile and `overwrite` isn't given: then the user can go back to that.
   * `formatted`: what the file is to hold, where the editor keeps the blanks behind which the user types on.
   */
  save({ overwrite = false, formatted = "" } = {}): Promise<void> {
    clearTimeout(this.#saveTimer);
    const version = this.model.getAlternativeVersionId();
    // Of several kinds of line ends each stays where it is, as do an old Mac's, and the mark with which some texts begin.
    const isUniform =
      !/^\ufeff|\r(?!\n)/.test(this.text) && !(/\r\n/.test(this.text) && /(?:^|[^\r])\n/.test(this.text));
    const isOther = isUniform && formatted !== "" && formatted !== this.text;
    return this.#inTurn(() => this.#save(overwrite, isOther ? { text: formatted, version } : null));
  }

  /** Looks at the file: takes over what is new, or tells that it differs where the user's changes meet it. */
  checkDisk(): Promise<void> {
    return this.#inTurn(async () => {
      const { path, root } = this.place;
      const disk = await readFileIfExists(path, root).catch(() => undefined);
      if (disk === undefined || this.#isDisposed || this.#isBeingWritten(disk)) return;
      if (this.#isKnown(disk)) {
        const isBack = this.state.onDisk !== "as-known";
        this.#update({ onDisk: "as-known" });
        if (isBack) this.#saveSoon();
      } else if (disk === this.text) this.#markSaved(disk);
      else await this.#takeOver(disk);
    });
  }

  async #takeOver(disk: string | null): Promise<void> {
    const from = await this.#formattedFrom(disk);
    if (this.#isDisposed) return;
    if (this.#goOnBeside(disk, from)) this.#saveSoon();
    else if (disk === null || this.state.dirty || this.#isAsked) this.#update(this.#differenceTo(disk));
    else if (!this.isHeld) this.#take(disk, from !== undefined);
  }

  /** For a question about the text as it stands: takes over no other one until the answered function is called. */
  hold(): () => Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#holds.add(promise);
    return async () => {
      if (!this.#holds.delete(promise)) return;
      resolve();
      await this.checkDisk();
    };
  }

  get isHeld(): boolean {
    return this.#holds.size > 0;
  }

  /** For whoever changes a text that the user may be asked about. Ends when all such questions are over. */
  async untilFree(): Promise<void> {
    while (this.isHeld) await Promise.all(this.#holds);
  }

  /** Gives up the user's changes. */
  reload(): Promise<void> {
    return this.#inTurn(async () => {
      const { path, root } = this.place;
      const disk = await readFileIfExists(path, root);
      if (this.#isDisposed) return;
      this.#choose(disk ?? this.#common);
      if (disk === null) this.#update({ onDisk: "deleted" });
    });
  }

  /** Saves the user's changes together with those that came into the file meanwhile. Rejects where they meet. */
  join(): Promise<void> {
    return this.#inTurn(async () => {
      const { path, root } = this.place;
      const { content } = await readFile(path, root);
      if (this.#isDisposed) return;
      const text = mergeAsked(this.#common, content, this.text);
      if (text === null) throw new Error("Both have changed the same lines. Choose one of the two.");
      this.#takeBeside(content, text);
      await this.#save(false);
    });
  }

  /** Puts in what a formatter has made of the text, as a step that the user can take back. */
  format(text: string): void {
    const { model, history } = this;
    const next = text.replace(/\r?\n/g, model.getEOL());
    keepPlaces(this.#codeEditor, model, () => history.format(next));
    if (next !== text) this.#lineEnds.takeEnds(text);
  }

  dispose(): void {
    this.#keep();
    this.#end();
  }

  /** The file has moved or gone. What was typed and isn't saved waits at its next place. */
  leaveFile(next: FilePlace | null): void {
    const unsaved = this.state.dirty && { text: this.text, saved: this.#common, written: this.#written };
    forgetUnsavedText(this.place);
    if (unsaved && next) keepUnsavedText({ ...next, ...unsaved });
    this.#end();
  }

  #end(): void {
    this.#isDisposed = true;
    for (const timer of [this.#saveTimer, this.#keepTimer, this.#halfTimer]) clearTimeout(timer);
    window.removeEventListener("pagehide", this.#keep);
    this.model.dispose();
  }

  /** Whatever reads or writes the file waits for what does so already. */
  #inTurn(step: () => Promise<void>): Promise<void> {
    const turn = this.#steps.then(() => (this.#isDisposed ? undefined : step()));
    this.#steps = turn.catch(() => {});
    return turn;
  }

  /** A program whose output goes into a file empties it as it starts, and may write it in parts. */
  #isBeingWritten(disk: string | null): boolean {
    clearTimeout(this.#halfTimer);
    const isHalf = disk === "" ? this.text !== "" : this.state.dirty && lacksEnd(this.#common, disk ?? "");
    if (disk === null || !isHalf) {
      this.#half = undefined;
      return false;
    }
    if (this.#half?.text !== disk) this.#half = { text: disk, since: Date.now() };
    const longest = disk === "" ? EMPTY_MS : HALF_MS;
    const isNew = Date.now() - this.#half.since < longest;
    if (isNew) this.#halfTimer = setTimeout(() => void this.checkDisk(), longest);
    return isNew;
  }

  /** What has come into the file since then may be a formatter's. */
  get #recentSaves() {
    return this.#saves.filter(({ at }) => Date.now() - at < FORMATTER_MS);
  }

  #isKnown(disk: string | null): boolean {
    if (disk === null) return false;
    if (disk === this.#written) this.#common = disk;
    return disk === this.#common;
  }

  #update(change: Partial<DocumentState>): void {
    this.state = { ...this.state, ...change };
    this.#listeners.notify();
  }

  #differenceTo(disk: string | null): Pick<DocumentState, "onDisk" | "canJoin"> {
    if (disk === null) return { onDisk: "deleted", canJoin: false };
    return { onDisk: "changed", canJoin: mergeAsked(this.#common, disk, this.text) !== null };
  }

  #restoreUnsaved(disk: string | null): void {
    const unsaved = findUnsavedText(this.place);
    if (unsaved?.text === disk) forgetUnsavedText(this.place);
    if (!unsaved || unsaved.text === disk) return;
    this.model.setValue(unsaved.text);
    this.#lineEnds.take(unsaved.text);
    this.#written = unsaved.written;
    const isKnown = disk !== null && [unsaved.saved, unsaved.written].includes(disk);
    this.#common = isKnown ? disk : unsaved.saved;
    this.#savedVersion = NONE;
    this.state = { ...this.state, dirty: true, ...(!isKnown && this.#differenceTo(disk)) };
  }

  #textChanged(hasGoneBack: boolean): void {
    // What is on its way into the file has to be saved over again.
    if (hasGoneBack && this.text === this.#common && this.#written === undefined)
      this.#savedVersion = this.model.getAlternativeVersionId();
    const dirty = this.model.getAlternativeVersionId() !== this.#savedVersion;
    const isFirst = dirty && !this.state.dirty;
    if (dirty !== this.state.dirty) this.#update({ dirty });
    clearTimeout(this.#keepTimer);
    this.#saveSoon();
    if (!dirty) {
      this.#unkeptSince = undefined;
      forgetUnsavedText(this.place);
      return;
    }
    const isLong = this.model.getValueLength() > MAX_QUICKLY_KEPT;
    // Whoever closes the window at once has to be told when there is no room for it.
    if (isFirst && isLong) {
      this.#keep();
      return;
    }
    const { pauseMs, longestMs } = isLong ? KEEP_LONG : KEEP;
    const now = Date.now();
    this.#unkeptSince ??= now;
    this.#keepTimer = setTimeout(this.#keep, Math.min(pauseMs, this.#unkeptSince + longestMs - now));
  }

  /** Where the user has it saved by itself. */
  #saveSoon(): void {
    clearTimeout(this.#saveTimer);
    const { autoSave, autoSaveDelay } = loadEditorSettings();
    if (!this.state.dirty || autoSave !== "afterDelay") return;
    this.#saveTimer = setTimeout(() => void this.save(), autoSaveDelay || DEFAULT_SAVE_DELAY_MS);
  }

  readonly #keep = (): void => {
    this.#unkeptSince = undefined;
    if (!this.state.dirty) return;
    const isKept = keepUnsavedText({
      ...this.place,
      text: this.text,
      saved: this.#common,
      written: this.#written,
    });
    const isTooLarge = !isKept && loadEditorSettings().autoSave === "off";
    if (isTooLarge !== this.state.isTooLarge) this.#update({ isTooLarge });
  };

  #markSaved(text: string, version = this.model.getAlternativeVersionId()): void {
    this.#common = text;
    this.#written = undefined;
    this.#savedVersion = version;
    const dirty = this.model.getAlternativeVersionId() !== version;
    if (!dirty) forgetUnsavedText(this.place);
    this.#update({ dirty, error: null, onDisk: "as-known", isTooLarge: false });
  }

  #write(text: string, write: (next: string) => void): void {
    const next = withLineFeeds(text).replaceAll("\n", this.model.getEOL());
    keepPlaces(this.#codeEditor, this.model, () => write(next));
    this.#lineEnds.take(text);
  }

  /** While "Redo" leads back to an open question about the file, others' text must not come into the user's. */
  get #isAsked(): boolean {
    return this.state.onDisk === "changed" && lastStep(this.model, "redo") !== undefined;
  }

  /** Takes over the file's text: the user has nothing of their own but blanks where they type on. */
  #take(disk: string, isPart: boolean): void {
    const text = merge(this.#common, disk, this.text) ?? disk;
    this.#write(text, (next) => this.history.write(next, { isPart }));
    this.#taken(disk);
  }

  #taken(disk: string): void {
    void applyIndentation(this.model, this.place);
    this.#markSaved(disk);
    clearTimeout(this.#saveTimer);
  }

  /**
   * Puts the text of the file in place of the user's, as a step whose undoing brings the user's own lines back, over others'.
   * Answers the text with these own lines. Earlier steps can't be taken back: they were made for other lines.
   */
  #choose(theirs: string): string {
    const own = mergeOver(this.#common, theirs, this.text);
    if (this.state.dirty || this.state.onDisk === "changed") {
      this.#write(own, (next) => this.history.write(next));
      this.history.begin();
    }
    this.#write(theirs, (next) => replaceText(this.model, next));
    this.#taken(theirs);
    return own;
  }

  /**
   * Answers false where the user has to choose. A formatter that runs after each save has nothing of its own to say: it will be
   * there again after the next one, so what the user has typed since it began comes first.
   */
  #goOnBeside(disk: string | null, from: string | undefined): boolean {
    if (disk === null || this.#isDisposed || this.isHeld || this.#isAsked) return false;
    const isOld = from !== undefined && from !== this.#common;
    if (!isOld && !this.state.dirty) return false;
    const merged = isOld ? null : merge(this.#common, disk, this.text);
    if (merged === null && from === undefined) return false;
    this.#takeBeside(disk, merged ?? this.text, from !== undefined);
    return true;
  }

  /** What was saved a moment ago, if a formatter has made this of it. It may have been overtaken by the next save. */
  async #formattedFrom(disk: string | null): Promise<string | undefined> {
    if (disk === null) return;
    for (const { text } of this.#recentSaves.toReversed())
      if (
        text !== disk &&
        wordsOf(text) === wordsOf(disk) &&
        (await areFormattedAlike(this.model, text, disk))
      )
        return text;
  }

  /** `text` joins what is on disk with what the user has typed since it was last read. */
  #takeBeside(disk: string, text: string, isPart = false): void {
    this.#write(text, (next) => this.history.write(next, { isPart }));
    this.#common = disk;
    this.#written = undefined;
    // The user's text counts as unsaved even if it has stayed as it is: what was saved of it has gone from the file.
    this.#savedVersion = NONE;
    this.#update({ dirty: true, onDisk: "as-known" });
  }

  /** The user can go back to them. Answers false where the file holds nothing of others. */
  async #refuseTheirs(): Promise<boolean> {
    const { path, root } = this.place;
    const theirs = await readFileIfExists(path, root).catch(() => null);
    if (theirs === null || this.#isDisposed || this.#isKnown(theirs)) return false;
    if (withLineFeeds(theirs) === withLineFeeds(this.text)) return false;
    this.#write(this.#choose(theirs), (next) => replaceText(this.model, next));
    return true;
  }

  async #save(overwrite: boolean, formatted: { text: string; version: number } | null = null): Promise<void> {
    const { path, root } = this.place;
    const isTidy = formatted === null || formatted.text === this.#common;
    if (!this.state.dirty && !overwrite && isTidy) return;
    if (overwrite && (await this.#refuseTheirs())) return this.#save(false);
    this.#update({ saving: true });
    try {
      const disk = overwrite ? null : await readFileIfExists(path, root);
      if (this.#isDisposed) return;
      const isKnown = overwrite || disk === this.text || this.#isKnown(disk);
      if (!isKnown && this.#isBeingWritten(disk)) {
        this.#saveTimer = setTimeout(() => void this.save(), HALF_MS);
        return;
      }
      const mayWrite = isKnown || this.#goOnBeside(disk, await this.#formattedFrom(disk));
      const version = this.model.getAlternativeVersionId();
      const text = formatted?.version === version ? formatted.text : this.text;
      if (!mayWrite) {
        this.#update({ error: null, ...this.#differenceTo(disk) });
        return;
      }
      // Whoever has gone back to what a file holds that can't be written has nothing unsaved.
      const isThereAlready = (error: unknown) => {
        if (disk === text) return true;
        throw error;
      };
      this.#written = text;
      // Until then, whoever goes back to what was saved before has something to save again.
      this.#savedVersion = NONE;
      if (overwrite) await writeFile(path, text, root, this.#common);
      else if (!(await writeFileOver(disk, path, text, root).catch(isThereAlready))) {
        this.#written = undefined;
        const dirty = this.text !== this.#common;
        // Somebody else was quicker.
        if (dirty) return await this.#save(false);
        forgetUnsavedText(this.place);
        this.#savedVersion = this.model.getAlternativeVersionId();
        this.#update({ dirty, error: null, onDisk: "changed" });
        return;
      }
      if (!this.#isDisposed) {
        this.#saves = [...this.#recentSaves, { text, at: Date.now() }];
        this.#markSaved(text, version);
      }
      notifyFileSaved(this.place);
    } catch (error) {
      this.#update({ error: plainFailure(error) });
      clearTimeout(this.#saveTimer);
      const pause = error instanceof UnreachableError ? RETRY_MS : REFUSED_MS;
      this.#saveTimer = setTimeout(() => void this.save({ overwrite }), pause);
    } finally {
      this.#update({ saving: false });
    }
  }
}

/** A text without what the code editor doesn't keep of it. */
const withLineFeeds = (text: string) => text.replace(/^\ufeff/, "").replace(/\r\n|\r/g, "\n");

/** Whether a file is no longer whole, as one that is still being written. */
function lacksEnd(before: string, theirs: string): boolean {
  const [lines, theirLines] = [before.split("\n"), theirs.split("\n")];
  const [, sameBelow] = sameEnds(lines, theirLines);
  // The last line is empty in most texts.
  return theirLines.length < lines.length && sameBelow <= 1;
}
