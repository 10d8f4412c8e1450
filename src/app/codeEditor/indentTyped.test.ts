// @vitest-environment jsdom
import { expect, test } from "vitest";
import { loadTestCodeEditor } from "./testing/codeEditor.ts";

/** What stands in the file after its lines were typed without a blank before them. */
async function written(language: string, text: string, name = "a"): Promise<string> {
  const { editor, Uri } = await loadTestCodeEditor();
  const model = editor.createModel("", language, Uri.file(`/work/${name}`));
  const widget = editor.create(document.createElement("div"), { model });
  model.updateOptions({ tabSize: 2, insertSpaces: name !== "Makefile" });
  // Blanks at line starts are dropped, so the indentation in the result comes from the editor.
  // Letters go in one at a time because followTyping looks at the line after each of them.
  for (const letter of text.replace(/^\s+/gm, "")) widget.trigger("keyboard", "type", { text: letter });
  const value = model.getValue();
  widget.dispose();
  // Polling runs this again with the same path, and the editor refuses a second model for a Uri
  // still in use.
  model.dispose();
  return value;
}

/** What was written, without the brackets that have closed by themselves. */
const typed = async (language: string, text: string, name?: string) =>
  (await written(language, text, name)).slice(0, text.length);

/**
 * The last "default:" must stay where it is typed: the line above ends in an open bracket, so
 * isInside stops the search before it reaches the outer labels.
 */
const SWITCH = `switch (x) {
  case 1:
    light();
    break;
  case 2:
  default: // dark
    return {
      default:`;

// Names such as file, done=1 and end_date begin with a word that ends a block. At "fi" the line
// goes back from two blanks to none; at "fil" GOES_ON matches and the two blanks return. In the
// YAML text the last "- off" stays, because isInside matches "run: |" above it.
test.each([
  ["typescript", SWITCH],
  ["java", SWITCH],
  ["go", "switch x {\ncase 1:\n  light()\ndefault:\n  dark()"],
  [
    "shell",
    `if a; then
  file=b
  for x in a b; do
    done=1
    light
  done
elif b
then
  c
else
  d
fi
case $x in
  a)
    light
    ;;
  *)
    if b; then
      light
    fi
    ;;
esac
light`,
  ],
  [
    "python",
    `def dark(
  x,
) -> None:
  pass
def light(x):
  if x > 1:
    return on(x)
  elif x: # dim
    dim()
  else:
    raise Dark
  try:
    on(x)
  except Dark:
    pass
  finally:
    return [
      x`,
  ],
  [
    "ruby",
    `def light(x)
  if x
    end_date = 1
    x.each do |y|
      on y
    end
  else
    off
  end
  return if x
  case x
  when 1
    on
  when 2
    off
  end
end`,
  ],
  [
    "lua",
    `function light(x)
  if x then
    on()
  elseif y then
    repeat
      dim()
    until x
  else
    off()
  end
end`,
  ],
  [
    "html",
    `<form action="/light">
  <a href="/lamp">
    <img src="lamp.png">
    <br>
    Lamp`,
  ],
  [
    "yaml",
    `jobs:
  - with:
      power: 3
  - off
  - name: Light
    run: |
      on
      - off`,
  ],
])("indents %s as it is typed", async (language, text) => {
  // The language's own rules come a moment later.
  await expect.poll(() => typed(language, text)).toBe(text);
});

test.each(["typescript", "java", "c", "php"])("goes on with the comments of %s", async (language) => {
  const comment = "/**\n * Lights.\n * Brightly.\n */";
  const start = language === "php" ? "<?php\n" : "";
  await expect.poll(() => written(language, `${start}/**\nLights.\nBrightly.`)).toBe(start + comment);
});

test("puts a tab before the commands of a Makefile", async () => {
  // Only "all: lamp" counts as a target here: MAKE_TARGET leaves out a dot followed by a capital,
  // and ":=" assigns. followTyping adds the tab before "light", and the editor carries it on to
  // the next line.
  const text = ".PHONY: all\nPOWER := 3\nall: lamp\n\tlight\n\toff";
  await expect.poll(() => typed("shell", text, "Makefile")).toBe(text);
});

test("leaves a line where somebody has put it", async () => {
  const { editor } = await loadTestCodeEditor();
  const model = editor.createModel("if a; then\n  if b; then\n    c\n  ", "shell");
  const widget = editor.create(document.createElement("div"), { model });
  widget.setPosition({ lineNumber: 4, column: 3 });
  for (const letter of "fi") widget.trigger("keyboard", "type", { text: letter });
  // The line above begins at column 5 and this one at column 3, so indentationOfBeginning returns
  // undefined and the two blanks stay.
  expect(model.getLineContent(4)).toBe("  fi");
});

test.each(["typescript", "python"])("splits brackets of %s over lines", async (language) => {
  const { editor } = await loadTestCodeEditor();
  const split = () => {
    const model = editor.createModel("  light([on, off])", language);
    const widget = editor.create(document.createElement("div"), { model });
    model.updateOptions({ tabSize: 2 });
    // Each place counts on the indentation made by the Enter before it: [3, 14] is just before
    // "]", after six blanks and "on, off".
    for (const [lineNumber, column] of [
      [1, 9],
      [2, 6],
      [3, 14],
      [4, 6],
    ] as const) {
      widget.setPosition({ lineNumber, column });
      widget.trigger("keyboard", "type", { text: "\n" });
    }
    return model.getValue();
  };
  await expect.poll(split).toBe("  light(\n    [\n      on, off\n    ]\n  )");
});

test("ends blocks that are typed above others, at each cursor", async () => {
  const { editor, Selection } = await loadTestCodeEditor();
  const write = () => {
    const model = editor.createModel("  for (const x of y) {\n  }\n  on({});", "typescript");
    const widget = editor.create(document.createElement("div"), { model });
    model.updateOptions({ tabSize: 2 });
    // Both cursors have a statement after them, and closing brackets have to be moved at each, not
    // just at the first.
    widget.setSelections([new Selection(1, 3, 1, 3), new Selection(3, 3, 3, 3)]);
    for (const text of "if (a) {\nb([\n1,\n]);\n}\n") widget.trigger("keyboard", "type", { text });
    return model.getValue();
  };
  const typed = "  if (a) {\n    b([\n      1,\n    ]);\n  }\n";
  await expect.poll(write).toBe(`${typed}  for (const x of y) {\n  }\n${typed}  on({});`);
});

// In the last row "#b" is a private field, not a comment, so the bracket before it must not push
// "c" further in.
test.each([
  ["typescript", "if (a) { // on\n  b([ // all\n    1,\n  ]);\n}\nc"],
  ["go", "if a { // on\n  b()\n}\nc"],
  ["python", "a = [  # all\n  1,\n]\nb"],
  ["shell", "a() { # on\n  b\n}\nc"],
  ["javascript", "class A { #b = 1;\nc"],
])("indents %s after a bracket with a comment", async (language, text) => {
  await expect.poll(() => written(language, text)).toBe(text);
});
