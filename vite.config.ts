import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { canvasLibraries } from "./scripts/canvasLibraries.ts";
import { connectorMarks } from "./scripts/connectorMarks.ts";
import { fileIcons } from "./scripts/fileIcons.ts";

export default defineConfig({
  root: "src",
  publicDir: "../public",
  // Served from the root of the bundle's own origin.
  base: "/",
  plugins: [react(), fileIcons(), canvasLibraries(), connectorMarks()],
  worker: { format: "es" },
  server: { port: 5180, strictPort: true },
  build: {
    outDir: "../dist",
    emptyOutDir: true,
    target: "chrome120",
    chunkSizeWarningLimit: 4096,
  },
});
