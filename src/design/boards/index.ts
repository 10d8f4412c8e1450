export { BoardEditor } from "./editor/BoardEditor.tsx";
export { BoardList } from "./list/BoardList.tsx";
