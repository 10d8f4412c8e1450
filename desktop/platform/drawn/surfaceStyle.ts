/** Colours follow the page's palette; the second value of each is for pages without one. */
export const SURFACE_STYLE = `
:host {
  all: initial;
  color-scheme: light dark;
  --s-raised: var(--panel, light-dark(#f6f6f7, #1a1a1d));
  --s-field: var(--bg, light-dark(#ffffff, #101012));
  --s-border: var(--border, light-dark(#d9d9de, #303035));
  --s-edge: var(--border-strong, light-dark(#c8c8cf, #3a3a41));
  --s-text: var(--text, light-dark(#1c1c1f, #ececf0));
  --s-muted: var(--muted, light-dark(#6a6a73, #9a9aa5));
  --s-accent: var(--accent, light-dark(#2f62d8, #7aa2ff));
  --s-on-accent: var(--on-accent, light-dark(#ffffff, #0b1020));
  --s-hover: var(--accent-soft, light-dark(#e6ecfb, #2a3144));
  font: 13px/1.4 system-ui, sans-serif;
  color: var(--s-text);
}
* { box-sizing: border-box; }
.bar {
  position: fixed; inset: 0 0 auto; height: 30px; z-index: 2147483646;
  display: flex; align-items: center; padding: 0 6px; gap: 1px;
  background: var(--s-raised); border-bottom: 1px solid var(--s-border);
  user-select: none; cursor: default;
}
.title { padding: 3px 9px; border-radius: 5px; color: var(--s-muted); outline: none; }
.title:hover, .title:focus, .title[aria-expanded=true] { background: var(--s-hover); color: var(--s-text); }
.title:focus-visible { box-shadow: inset 0 0 0 1px var(--s-accent); }
.menu {
  position: fixed; z-index: 2147483647; min-width: 220px; max-width: 420px; max-height: calc(100% - 8px); overflow: auto;
  padding: 4px; border: 1px solid var(--s-edge); border-radius: 8px;
  background: var(--s-raised); box-shadow: 0 8px 28px rgb(0 0 0 / 28%);
  user-select: none; cursor: default;
}
.place { position: fixed; }
.item { display: flex; align-items: center; padding: 4px 10px 4px 4px; border-radius: 5px; outline: none; }
.item:focus { background: var(--s-hover); }
.item[aria-disabled=true] { opacity: 0.45; }
.mark { width: 20px; flex: none; text-align: center; font-size: 8px; color: var(--s-accent); }
.label { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.keys { margin-left: 28px; color: var(--s-muted); font-size: 12px; }
.separator { height: 1px; margin: 4px 8px; background: var(--s-border); }

dialog {
  width: min(440px, calc(100% - 32px)); max-height: calc(100% - 32px); padding: 20px; margin: auto;
  border: 1px solid var(--s-edge); border-radius: 12px;
  background: var(--s-raised); color: inherit; font: inherit; box-shadow: 0 16px 48px rgb(0 0 0 / 35%);
}
dialog:not(:modal) { position: fixed; inset: auto 16px 16px auto; z-index: 2147483647; }
dialog.files { width: min(640px, calc(100% - 32px)); }
dialog::backdrop { background: rgb(0 0 0 / 35%); }
h1 { margin: 0 0 8px; font-size: 15px; font-weight: 600; overflow-wrap: anywhere; }
p { margin: 0; color: var(--s-muted); white-space: pre-wrap; overflow-wrap: anywhere; }
footer { display: flex; align-items: center; justify-content: flex-end; flex-wrap: wrap; gap: 8px; margin-top: 16px; }
footer > .apart { order: -1; margin-right: auto; }
button {
  min-height: 30px; padding: 0 14px; border: 1px solid var(--s-border); border-radius: 7px;
  background: var(--s-field); color: inherit; font: inherit;
}
button:hover { background: var(--s-hover); }
button:disabled { opacity: 0.5; }
button.primary { border-color: transparent; background: var(--s-accent); color: var(--s-on-accent); }
:is(button, input, .list):focus-visible { outline: 2px solid var(--s-accent); outline-offset: 1px; }
input[type=text] {
  flex: 1; min-width: 0; height: 30px; padding: 0 9px; border: 1px solid var(--s-border); border-radius: 7px;
  background: var(--s-field); color: inherit; font: inherit;
}
.row { display: flex; align-items: center; gap: 8px; margin-top: 8px; }
.row[hidden] { display: none; }
.list {
  height: min(340px, 45vh); margin-top: 8px; padding: 4px; overflow: auto;
  border: 1px solid var(--s-border); border-radius: 8px; background: var(--s-field); user-select: none; cursor: default;
}
.list[data-empty]::before { content: attr(data-empty); display: block; padding: 8px; color: var(--s-muted); }
.list > div { padding: 4px 8px; border-radius: 5px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.list > div:hover { background: color-mix(in srgb, var(--s-hover) 50%, transparent); }
.list > [aria-selected=true] { background: var(--s-hover); }
.folder::before, .file::before {
  content: ""; display: inline-block; width: 14px; height: 11px; margin-right: 9px; border-radius: 2px; vertical-align: -1px;
}
.folder::before { background: var(--s-accent); clip-path: polygon(0 0, 42% 0, 52% 18%, 100% 18%, 100% 100%, 0 100%); }
.file::before { width: 10px; height: 13px; margin: 0 11px 0 2px; border: 1px solid var(--s-muted); vertical-align: -2px; }
.notice { min-height: 18px; margin-top: 8px; }
.hidden { display: flex; align-items: center; gap: 6px; color: var(--s-muted); }
.filter { flex: 1; color: var(--s-muted); }
`;
