/** The page that shows a canvas: a piece of code that an answer wants seen rather than read. */
import { escapeHtmlText } from "../escapeHtml.ts";
import { WITHOUT_CALLS } from "./canvasRules.ts";
import { markdownToSimpleHtml } from "./simpleHtml.ts";

export type CanvasKind = "html" | "svg" | "mermaid" | "markdown" | "react";

const KINDS: Record<string, CanvasKind> = {
  html: "html",
  htm: "html",
  svg: "svg",
  mermaid: "mermaid",
  mmd: "mermaid",
  md: "markdown",
  markdown: "markdown",
  jsx: "react",
  tsx: "react",
  react: "react",
};

export function canvasKindOf(language: string): CanvasKind | undefined {
  const name = language.toLowerCase();
  return Object.hasOwn(KINDS, name) ? KINDS[name] : undefined;
}

/** Part of the bundle (see `scripts/canvasLibraries.ts`), so that canvases work without a network. */
const CANVAS_LIBRARY_URLS = {
  react: "/canvas/react.js",
  reactDom: "/canvas/react-dom.js",
  transpiler: "/canvas/babel.js",
  mermaid: "/canvas/mermaid.js",
};

const CANVAS_BASE_STYLE = `<style>
html, body { margin: 0; padding: 0; background: #fff; color: #111; font-family: system-ui, sans-serif; }
* { box-sizing: border-box; }
#root { padding: 12px; }
</style>`;
/** Before a page of its own too, whose head then goes on from here. */
const START = `<!doctype html><meta charset="utf-8"><script>${WITHOUT_CALLS}</script>`;
const PREFIX = START + CANVAS_BASE_STYLE;

const script = (url: string) => `<script src="${url}"></script>`;

const MARKDOWN_STYLE = `<style>
body { padding: 16px; line-height: 1.55; }
h1, h2, h3 { margin: .6em 0 .3em; }
code { padding: 1px 5px; border-radius: 4px; background: #f0f0f0; }
a { color: #0a66c2; }
</style>`;

export function buildCanvasDocument(kind: CanvasKind, code: string): string {
  switch (kind) {
    case "html":
      return /<html[\s>]/i.test(code) ? START + code : `${PREFIX}<body>${code}</body>`;
    case "svg":
      return `${PREFIX}<body style="display:flex;align-items:center;justify-content:center;min-height:100vh">${code}</body>`;
    case "markdown":
      return `${PREFIX}${MARKDOWN_STYLE}<body>${markdownToSimpleHtml(code)}</body>`;
    case "mermaid":
      return mermaidDocument(code);
    case "react":
      return reactDocument(code);
  }
}

const mermaidDocument = (code: string) => `${PREFIX}
<body>
<div class="mermaid">${escapeHtmlText(code)}</div>
${script(CANVAS_LIBRARY_URLS.mermaid)}
<script>
try {
  mermaid.initialize({ startOnLoad: true, theme: "default" });
} catch {
  document.body.innerHTML = '<pre style="color:#b00;padding:12px">Mermaid failed to load (offline?)</pre>';
}
</script>
</body>`;

/** Added to the component's code: what is to be shown, by the names that people give it. */
const SHOWN_COMPONENT = `
;return typeof App !== "undefined" ? App
  : typeof Component !== "undefined" ? Component
  : typeof Main !== "undefined" ? Main
  : exports.default;`;

/**
 * Components are mostly written as modules. There are no files here to import from, so the module becomes
 * the body of a function, with a `require` that knows the two libraries.
 */
const reactDocument = (code: string) => `${PREFIX}
<body>
<div id="root"></div>
${script(CANVAS_LIBRARY_URLS.react)}
${script(CANVAS_LIBRARY_URLS.reactDom)}
${script(CANVAS_LIBRARY_URLS.transpiler)}
<script>
const root = document.getElementById("root");
const libraries = { react: window.React, "react-dom": window.ReactDOM, "react-dom/client": window.ReactDOM };
function load(name) {
  if (!libraries[name]) throw new Error('"' + name + '" is not available in a canvas.');
  return libraries[name];
}
function showError(error, padding) {
  const text = document.createElement("pre");
  text.style.cssText = "margin:0;color:#b00;white-space:pre-wrap;padding:" + padding;
  text.textContent = (error && error.message) || String(error || "Error");
  root.replaceChildren(text);
}
addEventListener("error", (event) => {
  if (!root.hasChildNodes()) showError(event.error || event.message, "8px");
});
try {
  const { code } = Babel.transform(${jsonForScript(code)}, {
    filename: "canvas.tsx",
    presets: ["react", "typescript"],
    plugins: ["transform-modules-commonjs"],
  });
  const run = new Function("require", "exports", "React", "ReactDOM", code + ${jsonForScript(SHOWN_COMPONENT)});
  const Shown = run(load, {}, React, ReactDOM);
  if (Shown) ReactDOM.createRoot(root).render(React.createElement(Shown));
} catch (error) {
  showError(error, "0");
}
</script>
</body>`;

/** No text in it can end the script. */
function jsonForScript(text: string): string {
  return JSON.stringify(text).replaceAll("<", "\\u003c");
}
