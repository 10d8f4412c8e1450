/** What others have written into a file stands among the steps of its text, but isn't the user's to take back. */
import type { editor } from "monaco-editor";
import {
  besideSteps,
  followStep,
  keepNextSteps,
  putBeforeSteps,
  type StepPlace,
} from "../codeEditor/undoOrder.ts";
import { type FileChange, withoutChanges } from "./commonText.ts";
import { applyEdits, editsBetween, fromLineAbove, replaceText, type TextEdit } from "./textEdits.ts";

interface OthersStep extends StepPlace {
  changes: FileChange[];
  /**
   * - `writes`: what others have written comes with it.
   * - `chosen`: likewise, but the user took it over his own text, and may think better of it.
   * - `replaces`: it is the user's, and stands in place of what others have written.
   * - `refuses`: it is the user's, and puts his text back over theirs.
   */
  kind: "writes" | "chosen" | "replaces" | "refuses";
}

const ANY = () => true;
const isTheirs = ({ kind }: OthersStep) => kind === "writes" || kind === "chosen";

interface Listeners {
  read(): string;
  /** The user's carets stay where they are while `write` brings what others have written, or takes it away. */
  keepPlaces<T>(write: () => T): T;
  /** The text lacks these changes from now on. `gone`: what that has done to it, if it was nothing else. */
  onGone(changes: readonly FileChange[], gone?: FileChange): void;
  /** `back`: likewise. */
  onBack(changes: readonly FileChange[], back?: FileChange): void;
  /** Something has come back that the file has no more. `without`: the text as others have it. */
  onStale(without: string): void;
}

export class OthersSteps {
  readonly #model: editor.ITextModel;
  /** Down there, the user has done nothing. */
  readonly #ground: StepPlace;
  #steps: OthersStep[] = [];
  /** What the user has put his text over, as it stands now. */
  #refused: ReadonlySet<FileChange[]> = new Set();
  /** The same in the file: it lacks these changes as well. */
  #refusedInFile = this.#refused;
  /** What others have taken back themselves while the user had gone back past it. */
  readonly #dropped = new Set<readonly FileChange[]>();

  constructor(model: editor.ITextModel, { read, keepPlaces, onGone, onBack, onStale }: Listeners) {
    this.#model = model;
    this.#ground = followStep(model, { before: Number.NaN, after: model.getAlternativeVersionId() });
    const undo = model.undo.bind(model);
    // Whatever takes a step back comes here: keys, menus, and changes that concern several files.
    model.undo = () => {
      const version = model.getAlternativeVersionId();
      if (version === this.#ground.after) return;
      const ending = this.#steps.filter(({ after }) => after === version);
      const theirs = ending.find(isTheirs);
      const from = theirs?.kind === "writes" ? read() : null;
      const undoTheirs = ({ before }: StepPlace) => {
        const undone = undo();
        while (model.getAlternativeVersionId() !== before && model.canUndo()) void undo();
        return undone;
      };
      const undone = theirs ? keepPlaces(() => undoTheirs(theirs)) : undo();
      const gone = from === null ? undefined : { from, to: read() };
      for (const { kind, changes } of ending)
        if (kind === "refuses") this.#refuse(changes, false);
        else if (this.#refusedInFile.has(changes)) continue;
        else if (kind !== "replaces") onGone(changes, gone);
        else if (this.#dropped.delete(changes)) onStale(withoutChanges(changes, read()));
        else onBack(changes);
      return theirs?.kind === "writes" ? model.undo() : undone;
    };
    const redo = model.redo.bind(model);
    // What others have written comes back with the user's step that it builds on.
    model.redo = () => {
      const redone = redo();
      const version = model.getAlternativeVersionId();
      for (const { kind, after, changes } of this.#steps) {
        if (after !== version || kind === "writes") continue;
        if (kind === "refuses") this.#refuse(changes, true);
        else if (!this.#refusedInFile.has(changes)) (kind === "replaces" ? onGone : onBack)(changes);
      }
      const theirs = this.#steps.find(({ before, kind }) => before === version && kind === "writes");
      if (!theirs) return redone;
      const from = read();
      keepPlaces(() => {
        while (model.getAlternativeVersionId() !== theirs.after && model.canRedo()) void redo();
      });
      if (this.#dropped.delete(theirs.changes)) onStale(from);
      else onBack(theirs.changes, { from, to: read() });
      return redone;
    };
  }

  /**
   * Others have made this text of the present one. What they have done goes before the user's steps; only where he has
   * changed the same words, it builds on his.
   */
  add(text: string, change: FileChange): StepPlace[] {
    const model = this.#model;
    const before = model.getValue();
    const relationOf = besideSteps(model, this.#mayPass);
    const relation = ({ offset, old, text }: TextEdit) =>
      relationOf({ oldPosition: offset, oldText: old, newPosition: offset, newText: text });
    const apart = editsBetween(before, text).flatMap((edit) => {
      const other = fromLineAbove(edit, before, model.getEOL());
      const ways = [edit, ...(other ? [other] : [])];
      const relations = ways.map(relation);
      // What comes back where it had been deleted would stand there twice.
      const way = relations.includes("instead") ? undefined : ways[relations.indexOf("apart")];
      return way ? [way] : [];
    });
    const places = [
      this.#addStep(() => applyEdits(model, apart), change),
      this.#addStep(() => replaceText(model, text), change),
    ];
    return places.filter((place) => place !== null);
  }

  #addStep(write: () => void, change: FileChange): StepPlace | null {
    if (!this.#write(write, change)) return null;
    const place = putBeforeSteps(this.#model, this.#mayPass);
    const { before, after } = place;
    const below = this.#steps.find((other) => other.kind === "writes" && other.after === before);
    const around = this.#steps.find(
      (other) => isTheirs(other) && other.before < before && after <= other.after,
    );
    if (before === this.#ground.after) this.#ground.after = after;
    else if (below) below.after = after;
    else if (!around) this.#follow(place, change, "writes");
    (below ?? around)?.changes.push(change);
    return place;
  }

  /**
   * The file lacks all of these as well: they don't come back with the user's steps. Answers false where he has chosen some of
   * them himself, as then the file may only lack others that had changed the same.
   */
  drop(all: (readonly FileChange[])[]): boolean {
    const isChosen = this.#steps.some((step) => step.kind === "chosen" && all.includes(step.changes));
    if (!isChosen) for (const changes of all) this.#dropped.add(changes);
    return !isChosen;
  }

  readonly #mayPass = ({ after }: StepPlace) => after > this.#ground.after && !this.#hasTheirs(after);

  /** The user took a whole text, or put one back. */
  readonly #isChosen = ({ after }: StepPlace) =>
    this.#steps.some((step) => step.after === after && (step.kind === "chosen" || step.kind === "refuses"));

  /** Whether the text had what others have written until this step of the user took it out. */
  #hasTheirs(after: number): boolean {
    return this.#steps.some((step) => step.kind === "replaces" && step.after === after);
  }

  /** For what the user has asked for. */
  addChosen(write: () => void, change: FileChange): void {
    const before = this.#model.getAlternativeVersionId();
    if (this.#write(write, change, ANY))
      this.#follow({ before, after: this.#model.getAlternativeVersionId() }, change, "chosen");
  }

  /** For what the user refused: `putBack` makes a step of his own text again, so that he can go back to theirs. They differ. */
  addRefused(write: () => void, change: FileChange, putBack: () => void): void {
    const steps = [...this.#steps];
    this.addChosen(write, change);
    const before = this.#model.getAlternativeVersionId();
    keepNextSteps(this.#model, putBack, ANY);
    // What can be done again goes on from his own text, and takes nothing of theirs out.
    this.#steps = this.#steps.filter((step) => step.kind !== "replaces" || steps.includes(step));
    const { changes } = this.#steps.at(-1) as OthersStep;
    this.#steps.push(
      followStep(this.#model, {
        before,
        after: this.#model.getAlternativeVersionId(),
        changes,
        kind: "refuses",
      }),
    );
    this.#refuse(changes, true);
  }

  /** Call it as the text is read that goes into the file, and the answer once it is there. */
  startSaving(): () => void {
    const refused = this.#refused;
    return () => {
      this.#refusedInFile = refused;
    };
  }

  #refuse(changes: FileChange[], isRefused: boolean): void {
    const others = [...this.#refused].filter((other) => other !== changes);
    this.#refused = new Set(isRefused ? [...others, changes] : others);
  }

  /** Answers whether that is a step. */
  #write(write: () => void, change: FileChange, isWhole = this.#isChosen): boolean {
    const version = this.#model.getVersionId();
    const replacing = keepNextSteps(this.#model, write, isWhole);
    if (replacing) this.#follow(replacing, change, "replaces");
    return this.#model.getVersionId() !== version;
  }

  #follow(place: StepPlace, change: FileChange, kind: OthersStep["kind"]): void {
    this.#steps.push(followStep(this.#model, { ...place, changes: [change], kind }));
  }
}
