/** Message boxes and the file chooser. Sent to the browser as text, so each function stands alone. */
import type { Layer } from "./layer.ts";
import type { FilesSpec, FolderListing, MessageSpec } from "./protocol.ts";

/**
 * Returns the box without opening it; showing it is up to the caller. One "pressed" message
 * carries the answer: the index of the button, 0 for Enter in the text field, -1 when the box is
 * cancelled.
 */
export function createMessageDialog(
  { element, post }: Layer,
  id: number,
  spec: MessageSpec,
): HTMLDialogElement {
  // `field` exists even when the box shows none, so the text is then simply empty. `dialog` is
  // declared further down, which works because nothing calls this before the function has
  // finished.
  const press = (button: number) => {
    dialog.close();
    post({ type: "pressed", id, button, text: field.value });
  };
  const field = element("input", { type: "text", ariaLabel: spec.message, value: spec.field ?? "" });
  // Compared with undefined because an empty string still asks for a field, just one that starts
  // blank.
  const hasField = spec.field !== undefined;
  // With three buttons and `isLastApart` the classes are "primary", "" and "apart". A single
  // button is first and last at once and stays "primary", since the first case wins.
  const buttons = spec.buttons.map((label, index) =>
    element(
      "button",
      {
        type: "button",
        className:
          index === 0 ? "primary" : spec.isLastApart && index === spec.buttons.length - 1 ? "apart" : "",
        autofocus: index === 0 && !hasField,
        onclick: () => press(index),
      },
      label,
    ),
  );
  field.autofocus = hasField;
  // The proposed text is selected so that typing replaces it.
  field.onfocus = () => field.select();
  // The buttons stand outside this form, so Enter in its one field submits it and counts as the
  // first button. Without `preventDefault` the browser would submit the form and navigate.
  const onsubmit = (event: Event) => {
    event.preventDefault();
    press(0);
  };
  const form = element("form", { className: "row", onsubmit }, field);
  const dialog = element(
    "dialog",
    { className: "message", role: spec.isError ? "alertdialog" : "dialog", ariaLabel: spec.title },
    element("h1", {}, spec.message),
    element("p", {}, spec.detail),
    ...(hasField ? [form] : []),
    element("footer", {}, ...buttons),
  );
  // Escape arrives here. The browser's own closing is stopped so that `press` both closes the box
  // and sends the answer; `close()` raises no further "cancel", so there is one answer.
  dialog.addEventListener("cancel", (event) => {
    event.preventDefault();
    press(-1);
  });
  return dialog;
}

export interface FilesDialog {
  dialog: HTMLDialogElement;
  show(listing: FolderListing): void;
  exists(name: string): void;
  onKey(event: KeyboardEvent): void;
}

/**
 * The dialog reads no folder itself: `go` asks for one and the listing comes back through `show`,
 * which also has to deliver the first. Choices are sent by `finish`, and `exists` may follow when
 * a file is to be saved.
 */
export function createFilesDialog({ root, element, post }: Layer, id: number, spec: FilesSpec): FilesDialog {
  const isSave = spec.choose === "save";
  // An empty path means that no folder has been shown yet; `show` depends on this to recognise the
  // first listing.
  let listing: FolderListing = { path: "", parent: null, entries: [], error: "" };
  // Indexes into `listing.entries`, valid for the current listing only. A Set keeps the order of
  // insertion, so the last one is the latest choice and serves as the keyboard's position.
  let chosen = new Set<number>();
  let replace = "";
  /** The button was pressed with a folder typed that isn't shown yet. */
  let acceptsNext = false;

  const go = (path: string) => post({ type: "folder", id, path, hidden: hidden.checked });
  // Leaves the dialog open, so that `exists` can still ask about the name. Just `cancel` closes it
  // from in here, and an empty list of paths is its answer.
  const finish = (paths: string[], again = false) => post({ type: "chosen", id, paths, replace: again });
  const cancel = () => {
    dialog.close();
    finish([]);
  };

  const up = element("button", { type: "button", ariaLabel: "Parent folder", title: "Parent folder" }, "↑");
  up.onclick = () => listing.parent !== null && go(listing.parent);
  const home = element("button", { type: "button", onclick: () => go("~") }, "Home");
  const newName = element("input", {
    type: "text",
    ariaLabel: "Name of the new folder",
    placeholder: "Name of the new folder",
    spellcheck: false,
  });
  const makeFolder = () => {
    if (newName.value.trim())
      post({ type: "makeFolder", id, name: newName.value.trim(), hidden: hidden.checked });
    newName.value = "";
    newFolder.hidden = true;
  };
  const make = element("button", { type: "button", onclick: makeFolder }, "Create");
  const newFolder = element("div", { className: "row", hidden: true }, newName, make);
  const askName = () => {
    newFolder.hidden = !newFolder.hidden;
    if (!newFolder.hidden) newName.focus();
  };
  const address = element("input", { type: "text", ariaLabel: "Folder", spellcheck: false });
  // Asks for the same folder again, so `show` sees no move and leaves the focus where it is.
  const hidden = element("input", { type: "checkbox", onchange: () => go(listing.path) });
  const list = element("div", {
    className: "list",
    role: "listbox",
    tabIndex: 0,
    ariaLabel: "Files and folders",
    ariaMultiSelectable: String(spec.multiple),
  });
  const name = element("input", {
    type: "text",
    value: spec.name,
    ariaLabel: "File name",
    spellcheck: false,
  });
  const notice = element("p", { className: "notice", role: "status" });
  const submitLabel = isSave ? "Save" : "Open";
  const submit = element("button", { type: "submit", className: "primary" }, submitLabel);
  const options = () => [...list.children] as HTMLElement[];

  // Index -1 chooses nothing. With `multiple` and {2} chosen, toggling 5 gives {2, 5}, toggling 2
  // then gives {5}, and a plain choice of 1 gives {1}.
  function mark(index: number, toggle: boolean) {
    const had = chosen.has(index);
    // The latest choice counts, not what was typed before.
    if (index >= 0) address.value = listing.path;
    // `had` was read before this reset, so in a single-choice list toggling the chosen entry still
    // unchooses it.
    if (!toggle || !spec.multiple) chosen = new Set();
    if (toggle && had) chosen.delete(index);
    else if (index >= 0) chosen.add(index);
    options().forEach((option, at) => {
      option.setAttribute("aria-selected", String(chosen.has(at)));
    });
    const current = options()[index];
    list.setAttribute("aria-activedescendant", current?.id ?? "");
    current?.scrollIntoView({ block: "nearest" });
    const entry = listing.entries[index];
    if (isSave && entry && !entry.isFolder) name.value = entry.name;
    // Only opening files needs an entry: a folder choice falls back to the folder shown, and
    // saving uses the name field.
    submit.disabled = spec.choose === "file" && chosen.size === 0;
  }
  function enter(index: number) {
    const entry = listing.entries[index];
    if (entry?.isFolder) go(entry.path);
    else if (entry) accept();
  }
  // A typed address goes before any choice in the list. With "/home" shown and "/tmp" typed,
  // choosing a folder first asks for "/tmp"; `show` then calls this again, and "/tmp" is the
  // answer. For files the folder is merely opened, as one of its files must still be chosen.
  function accept() {
    if (address.value !== listing.path) {
      acceptsNext = spec.choose !== "file";
      go(address.value);
      return;
    }
    const entries = [...chosen].flatMap((index) => listing.entries[index] ?? []);
    if (isSave) {
      // Saving sends the bare name. The flag is true while the name equals the one that `exists`
      // stored, so another name goes out without it.
      if (name.value.trim()) finish([name.value.trim()], replace === name.value);
    } else if (spec.choose === "folder") {
      finish(entries.length > 0 ? entries.map(({ path }) => path) : [listing.path]);
    } else if (entries[0]?.isFolder) {
      go(entries[0].path);
    } else if (entries.length > 0) {
      finish(entries.map(({ path }) => path));
    }
  }
  function onListKey(event: KeyboardEvent) {
    const last = [...chosen].at(-1) ?? -1;
    const end = listing.entries.length - 1;
    // The ends hold instead of wrapping: with 25 entries, PageDown from 20 gives min(30, 24) = 24.
    // With nothing chosen `last` is -1, so ArrowDown starts at 0.
    const moves: Record<string, number> = {
      ArrowDown: Math.min(last + 1, end),
      ArrowUp: Math.max(last - 1, 0),
      Home: 0,
      End: end,
      PageDown: Math.min(last + 10, end),
      PageUp: Math.max(last - 10, 0),
    };
    const next = moves[event.key];
    if (next !== undefined) mark(next, event.shiftKey);
    else if (event.key === "Enter" && last >= 0) enter(last);
    else if (event.key === "Backspace" && listing.parent !== null) go(listing.parent);
    else if (event.key.length === 1 && event.key !== " " && !event.ctrlKey && !event.metaKey) {
      // The search begins behind the latest choice and then starts over at the top: among "bar",
      // "box" and "cat", pressing "b" repeatedly goes to "bar", "box" and "bar" again.
      const letter = event.key.toLowerCase();
      const starts = ({ name }: { name: string }) => name.toLowerCase().startsWith(letter);
      const after = listing.entries.findIndex((entry, index) => index > last && starts(entry));
      const found = after >= 0 ? after : listing.entries.findIndex(starts);
      if (found >= 0) mark(found, false);
    } else return;
    event.preventDefault();
  }

  const form = element(
    "form",
    {
      onsubmit: (event: Event) => {
        event.preventDefault();
        accept();
      },
    },
    element("h1", {}, spec.title),
    element(
      "div",
      { className: "row" },
      up,
      home,
      address,
      ...(spec.choose === "file"
        ? []
        : [element("button", { type: "button", onclick: askName }, "New Folder")]),
    ),
    newFolder,
    list,
    ...(isSave ? [element("label", { className: "row" }, "Name", name)] : []),
    notice,
    element(
      "footer",
      {},
      element("label", { className: "hidden" }, hidden, "Hidden files"),
      element("span", { className: "filter" }, spec.filter),
      element("button", { type: "button", onclick: cancel }, "Cancel"),
      submit,
    ),
  );
  const dialog = element("dialog", { className: "files", ariaLabel: spec.title }, form);
  dialog.addEventListener("cancel", (event) => {
    event.preventDefault();
    cancel();
  });

  return {
    dialog,
    // Enter in these two fields would otherwise submit the form and so accept the dialog, instead
    // of opening the typed folder or making the new one.
    onKey(event) {
      if (root.activeElement === list) onListKey(event);
      else if (root.activeElement === address && event.key === "Enter") {
        event.preventDefault();
        go(address.value);
      } else if (root.activeElement === newName && event.key === "Enter") {
        event.preventDefault();
        makeFolder();
      }
    },
    show(next) {
      // Good for a single listing: the flag is cleared at once, and an error cancels the pending
      // acceptance.
      const isAccepted = acceptsNext && !next.error;
      acceptsNext = false;
      notice.textContent = next.error;
      // A failed move keeps the old listing usable beneath the notice. If the very first folder
      // fails there is nothing to keep, so its path and parent are taken over.
      if (next.error && listing.path) return;
      const isFirst = listing.path === "";
      const moved = next.path !== listing.path;
      listing = next;
      // Somebody may have typed before the first folder was read.
      if (!isFirst || !address.value) address.value = next.path;
      up.disabled = next.parent === null;
      list.replaceChildren(
        ...next.entries.map((entry, index) => {
          const option = element(
            "div",
            { className: entry.isFolder ? "folder" : "file", role: "option", id: `entry-${index}` },
            entry.name,
          );
          option.addEventListener("click", (event) => mark(index, event.ctrlKey || event.metaKey));
          option.addEventListener("dblclick", () => enter(index));
          return option;
        }),
      );
      if (next.entries.length === 0) list.dataset.empty = "Nothing to choose here.";
      else delete list.dataset.empty;
      // The old indexes would now point at other entries. With -1 the address stays as it is.
      mark(-1, false);
      if (isAccepted) accept();
      else if (isFirst && isSave) name.select();
      else if (moved && root.activeElement !== name) list.focus();
    },
    exists(taken) {
      // Stored untrimmed, as `accept` compares it with the raw field. Pressing the button again
      // with the same name then sends `replace` as true.
      replace = name.value;
      notice.textContent = `“${taken}” exists already. Press Replace to overwrite it.`;
      submit.textContent = "Replace";
      const restore = () => {
        replace = "";
        notice.textContent = "";
        submit.textContent = submitLabel;
      };
      name.addEventListener("input", restore, { once: true });
    },
  };
}
