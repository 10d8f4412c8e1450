import path from "node:path";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { canvasLibraries } from "./scripts/canvasLibraries.ts";
import { connectorMarks } from "./scripts/connectorMarks.ts";
import { fileIcons } from "./scripts/fileIcons.ts";
import { startChunk } from "./scripts/startChunk.ts";

// Whoever starts the application reads the build's output.
const checks = { bundlerTimings: false, ineffectiveDynamicImport: false };

export default defineConfig({
  root: "src",
  publicDir: "../public",
  // Served from the root of the bundle's own origin.
  base: "/",
  plugins: [react(), fileIcons(), canvasLibraries(), connectorMarks()],
  resolve: {
    alias: [
      // Its build for browsers brings an old code editor along, and the other one asks for files by their old names.
      { find: /^monaco-vim$/, replacement: path.resolve("node_modules/monaco-vim/dist/index.mjs") },
      // The language servers know whole projects, and the editor's own service for TypeScript single files only.
      {
        find: /^\.{1,2}\/(languages\/)?features\/typescript\/register\.js$/,
        replacement: path.resolve("src/app/codeEditor/noOwnTypeScript.ts"),
      },
      { find: /^monaco-editor\/esm\/vs\/(.+?)(\.js)?$/, replacement: "monaco-editor/$1.js" },
    ],
  },
  worker: { format: "es", rolldownOptions: { checks } },
  server: { port: 5180, strictPort: true },
  build: {
    outDir: "../dist",
    emptyOutDir: true,
    target: "chrome120",
    chunkSizeWarningLimit: 4096,
    rolldownOptions: {
      output: { codeSplitting: { groups: [{ name: startChunk() }] } },
      checks,
    },
  },
});
