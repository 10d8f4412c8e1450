/** Chats with models. */
export { ChatPage } from "./ChatPage.tsx";
