/** What agents can use beyond the workspace: MCP servers, skills, subagents, rules and hooks. */
export { ConnectPage } from "./ConnectPage.tsx";
export { openConnect } from "./openConnect.ts";
export { installMcpFromLink } from "./server/installLink.ts";
