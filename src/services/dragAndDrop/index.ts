/** Files and folders dragged onto parts of the window. */
export {
  clearDropHover,
  type DropHandler,
  findDropZone,
  getDropHandler,
  installFileDropHandling,
  registerDropZone,
} from "./dropZones.ts";
export { startPathDrag } from "./pathDrag.ts";
export * from "./payload.ts";
